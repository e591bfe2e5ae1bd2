import { isRecord } from '@/common/daemon/json.pure';
import { to } from '@/common/daemon/routes';
import { blocksToMarkdown } from '@/common/memory/blocks-markdown.pure';
import type { DocumentRow } from '@/common/records/project-memory';
import {
  AnyRow,
  listOf,
  maybe,
  type Read,
  record,
  type Schema,
  text,
  textOr,
  texts,
} from '@/common/records/schema';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { jsonOf, keepInBrowser, recall, rememberedKeys } from '@/src/quarn-client/remembered';
import { unsavedHolder } from '@/src/quarn-client/unsaved';
import { type DocumentText, isSameText, mergeTexts } from './document-text.pure';

export type DocumentSavePhase = 'idle' | 'saving' | 'saved' | 'error';

const TYPING_MS = 800;
const TYPING_ON_MS = 3_000;
const AGAIN_MS = 2_000;
const AGAIN_AT_MOST_MS = 60_000;

const Text: Schema<DocumentText> = record({
  title: textOr(''),
  kind: text(),
  labels: texts(),
  blocks: listOf(AnyRow),
});
const Draft = record({
  base: Text,
  text: Text,
  /** What was on its way when it was left. It may have arrived. */
  sent: maybe(Text),
});

const draftsOf = (id: string) => `brimlet-document:${id}:`;

/**
 * What was written here and never reached the daemon, put into the document as it is now. Each editor keeps a draft of
 * its own, so that two windows that were closed without a connection both find theirs again.
 */
export function recoverDrafts(id: string, now: DocumentText): { text: DocumentText; keys: string[] } {
  const keys = rememberedKeys(draftsOf(id));
  const text = keys.reduce((known, key) => {
    const draft = recall(key, jsonOf(maybe(Draft)));
    if (!draft || isSameText(known, draft.text)) return known;
    const { sent } = draft;
    return mergeTexts(sent && isSameText(known, sent) ? sent : draft.base, draft.text, known);
  }, now);
  return { text, keys };
}

export interface SaverPorts {
  document: DocumentRow;
  /** What the document said when it was opened. */
  opened: DocumentText;
  /** Drafts that the text in the editor already holds. */
  recovered: readonly string[];
  textOf: (row: DocumentRow) => DocumentText;
  /** What stands in the editor. */
  read: () => DocumentText;
  show: (text: DocumentText) => void;
  onStatus: (status: DocumentSavePhase, reason?: string) => void;
}

/** By their drafts, editors that were left before all was saved. Whoever opens the document again takes that over from them. */
const left = new Map<string, () => void>();

/**
 * Keeps a document saved while it is written. Until the daemon has the text, a draft of it lies in this browser; what
 * others wrote meanwhile is joined with it, never written over.
 */
export function createDocumentSaver(ports: SaverPorts) {
  const { id, projectId } = ports.document;
  const all = to('/projects/:projectId/documents', { projectId });
  const pathOf = (documentId: string) =>
    to('/projects/:projectId/documents/:documentId', { projectId, documentId });
  let path = pathOf(id);
  const draftKey = draftsOf(id) + crypto.randomUUID();
  const { read, show } = ports;
  let base = ports.opened;
  let version = ports.document.updatedAt;
  /** All that this text was written on, one after the other. */
  const versions = new Set([version]);
  /** What was sent since the last good answer, also by those before. It may have arrived although no answer said so. */
  let sent = ports.recovered.flatMap((key) => recall(key, jsonOf(maybe(Draft)))?.sent ?? []);
  /** What another editor took over from this one while an answer was on its way. */
  let taken: DocumentText | undefined;
  let status: DocumentSavePhase = 'idle';
  let recovered = ports.recovered;
  let busy = false;
  let open = true;
  let again = AGAIN_MS;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let meanwhile: ReturnType<typeof setTimeout> | undefined;
  let flight: Promise<unknown> | undefined;
  /** Whoever quits right after writing waits for that. What can't be saved lies in the draft, so nobody is asked. */
  const tellUnsaved: (unsaved: boolean) => void = unsavedHolder('typed', async () => {
    tellUnsaved(false);
    await flight;
    await save();
  });

  const tell = (next: DocumentSavePhase, reason?: string) => {
    status = next;
    ports.onStatus(next, reason);
  };
  const soon = (ms: number) => {
    clearTimeout(timer);
    timer = setTimeout(save, ms);
  };
  const keepDraft = (text: DocumentText) =>
    void keepInBrowser(draftKey, { base, text, sent: sent.at(-1) ?? null } satisfies Read<typeof Draft>);
  const settled = () => {
    for (const key of [draftKey, ...recovered]) keepInBrowser(key, null);
    recovered = [];
    left.delete(draftKey);
    tellUnsaved(false);
  };
  const accept = (row: DocumentRow, text: DocumentText) => {
    base = text;
    version = row.updatedAt;
    versions.add(version);
    sent = [];
    taken = undefined;
  };
  const join = (row: DocumentRow) => {
    const theirs = ports.textOf(row);
    if (!sent.some((text) => isSameText(text, theirs))) show(mergeTexts(base, read(), theirs));
    accept(row, theirs);
  };

  async function save(typesOn = false): Promise<void> {
    clearTimeout(timer);
    clearTimeout(meanwhile);
    meanwhile = undefined;
    const text = read();
    // The page may go away before the answer comes.
    if (busy) return keepDraft(text);
    if (isSameText(text, base)) {
      settled();
      return tell(status === 'idle' ? 'idle' : 'saved');
    }
    busy = true;
    tell('saving');
    keepDraft(text);
    sent.push(text);
    const { title, kind, labels, blocks } = text;
    const body = {
      title: title.trim() || 'Untitled',
      kind,
      labels,
      contentJson: JSON.stringify(blocks),
      markdown: blocksToMarkdown(blocks),
    };
    const asked = askDaemon({ path, method: 'PATCH', body: { ...body, basedOn: version } });
    flight = asked;
    let reply = await asked;
    if (reply.status === 404 && open) {
      // Somebody deleted it under the writer's hands: what is written becomes a document again.
      reply = await askDaemon({ path: all, method: 'POST', body });
      if (reply.ok) path = pathOf(reply.data.id);
    }
    busy = false;
    const details = reply.error?.details;
    if (reply.ok) {
      again = AGAIN_MS;
      accept(reply.data, taken ?? text);
      // What was typed meanwhile isn't saved yet.
      if (typesOn || !isSameText(read(), base)) return soon(TYPING_MS);
      settled();
      tell('saved');
    } else if (reply.status === 409 && isRecord(details) && details.document) {
      join(details.document as DocumentRow);
      await save();
    } else {
      tell('error', reply.error.message);
      tellUnsaved(false);
      // Deleted right after it was left.
      if (reply.status === 404) return settled();
      soon(again);
      again = Math.min(again * 2, AGAIN_AT_MOST_MS);
    }
  }

  const saveMeanwhile = () => {
    meanwhile = undefined;
    // The note about a failure would come and go above the line that one writes.
    if (status === 'error') keepDraft(read());
    else void save(true);
  };

  for (const key of recovered) left.get(key)?.();

  return {
    changed(): void {
      tellUnsaved(true);
      if (status === 'saved') tell('saving');
      soon(TYPING_MS);
      // Who never pauses would lose it all with the app.
      meanwhile ??= setTimeout(saveMeanwhile, TYPING_ON_MS);
    },
    save,
    /**
     * Takes over what others wrote since, while one writes. An answer that was long on its way brings nothing new, nor
     * does one that is remembered from before the document was opened.
     */
    async take(now: DocumentRow): Promise<void> {
      if (busy || versions.has(now.updatedAt) || now.updatedAt < version) return;
      join(now);
      await save();
    },
    /** The editor goes away; what it holds is still saved, with the files that are on their way into it. */
    leave(): void {
      open = false;
      left.set(draftKey, () => {
        base = read();
        if (busy) taken = base;
      });
      const text = read();
      if (!isSameText(text, base)) keepDraft(text);
      void save();
    },
  };
}
