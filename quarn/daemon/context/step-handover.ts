import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type DocKind, docKindLabel, SHAPE_KINDS } from '@/common/memory/doc-kinds';
import { DocumentRow } from '@/common/records/project-memory';
import { listOf, record, text } from '@/common/records/schema';
import { inOneLine } from '@/common/text/text-clamp.pure';
import { projectRootOf } from '@/quarn/daemon/apps/app-workspace';
import type { UpstreamLike, UpstreamRequest } from '@/quarn/daemon/cloud/upstream';
import { markdownOf } from '@/quarn/daemon/memory/docs-store';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { resolveInside } from '@/system/safe-path';

/**
 * What earlier work left for a step that starts: the project's design documents, whole, and the files that other steps
 * handed over, by path. A step that had to go and look for them would skip it. An unreachable cloud makes a thinner
 * prompt, never a step that doesn't start.
 */
export interface HandoverOptions {
  upstream: UpstreamLike;
  /** Absent: the one this computer is linked to. */
  projectId?: string;
  taskId: string;
  /** The folder the step runs in. */
  cwd: string;
  /** The app it is about. */
  webAppId?: string;
}

/** What a step made, and where. */
const HandedOver = record({ path: text(), kind: text(), description: text(), subtask_title: text() });

const MAX_DOC_CHARS = 6_000;
const MAX_DOCS = 3;
/** Half a design reads as complete: with less room than this a document is only named. */
const MIN_EXCERPT = 400;
const MAX_ARTIFACTS = 12;
const DOCUMENTS_ASKED = 40;

export async function handoverBlock(options: HandoverOptions): Promise<string> {
  const parts = await Promise.all([documentsPart(options), artifactsPart(options)]);
  return parts.filter(Boolean).join('\n\n');
}

async function documentsPart({ upstream, projectId, cwd, webAppId }: HandoverOptions): Promise<string> {
  // By kind: among the notes of many cards an early design is never one of the latest documents.
  const ofKind = async (kind: DocKind) => {
    const query = { project: projectId || undefined, kind, limit: DOCUMENTS_ASKED };
    const found = await readRows(upstream, { path: '/documents', query, reads: listOf(DocumentRow) });
    return found.filter(({ docKind }) => docKind === kind);
  };
  const designs = (await Promise.all(SHAPE_KINDS.map(ofKind))).flat();
  const isOwn = (row: DocumentRow) => Boolean(webAppId) && row.webAppId === webAppId;
  const rows = designs
    .filter((row) => !webAppId || !row.webAppId || isOwn(row))
    .sort((a, b) => Number(isOwn(b)) - Number(isOwn(a)) || compare(b.updatedAt, a.updatedAt));

  const sections: string[] = [];
  let room = MAX_DOC_CHARS;
  for (const row of rows.slice(0, MAX_DOCS)) {
    const text = await readDesign(cwd, row);
    const { id, docKind, title } = row;
    const heading = `--- ${docKind && docKindLabel(docKind)}: ${inOneLine(title) || 'Untitled'} (brimlet doc show ${id}) ---`;
    const left = room - heading.length - 2;
    if (!text || left < MIN_EXCERPT) continue;
    const shown =
      text.length <= left
        ? text
        : `${text.slice(0, left)}\n… (truncated — run \`brimlet doc show ${id} --markdown\` for the rest)`;
    sections.push(`${heading}\n${shown}`);
    room = left - shown.length;
  }
  if (sections.length === 0) return '';

  const more = rows.length - sections.length;
  const others = more === 1 ? 'is 1 more design document' : `are ${more} more design documents`;
  return [
    'HOW THIS IS MEANT TO WORK — the design already written for this project. You did not have to ask for it and you are not expected to rediscover it:',
    ...sections,
    `${more > 0 ? `There ${others} — \`brimlet doc list --kind architecture\` to see them. ` : ''}BUILD WHAT THESE DESCRIBE. When the design is wrong, or does not cover what you were asked to do, say so in your summary and record the change with \`brimlet decision create\`. Never quietly build something else.`,
  ].join('\n\n');
}

/** What the document says now. The file may be missing, or old, where it was written on another computer. */
async function readDesign(cwd: string, row: DocumentRow): Promise<string> {
  if (row.contentJson === '[]') return readMirror(cwd, row);
  return (await markdownOf(row, projectRootOf(cwd)).catch(() => '')).trim();
}

/**
 * A document lies in the folder it was written from: the step's own, or that of the whole project. A row is data from
 * outside and never makes this computer open a file beyond these.
 */
async function readMirror(cwd: string, { id, filePath }: DocumentRow): Promise<string> {
  const path = filePath ?? join('.brimlet', 'docs', `${id}.md`);
  for (const folder of new Set([cwd, projectRootOf(cwd)])) {
    try {
      const file = await resolveInside(folder, path);
      const text = file && (await readFile(file, 'utf8')).trim();
      if (text) return text;
    } catch {
      // Not there.
    }
  }
  return '';
}

async function artifactsPart({ upstream, taskId }: HandoverOptions): Promise<string> {
  const handed = await readRows(upstream, {
    path: upstreamPath('project-tasks', taskId, 'artifacts'),
    reads: listOf(HandedOver),
  });
  // What has no place on this computer can't be opened.
  const placed = handed.filter(({ path }) => path);
  // A file that was written and then handed over with words of its own is one file.
  const byPath = new Map<string | null, (typeof placed)[number]>();
  for (const row of placed) {
    const known = byPath.get(row.path);
    if (!known || (!known.description && row.description)) byPath.set(row.path, row);
  }
  const rows = [...byPath.values()];
  if (rows.length === 0) return '';
  const lines = rows.slice(0, MAX_ARTIFACTS).map(({ path, kind, description, subtask_title: from }) => {
    const what = [path, kind, description].filter(Boolean).join(' — ');
    return `  ${inOneLine(from ? `${what} (from "${from}")` : what)}`;
  });
  const more = rows.length - lines.length;
  return [
    'WHAT THE TEAM HAS ALREADY PRODUCED — real files, in the folder you are standing in. Open the ones your step builds on instead of writing them again:',
    ...lines,
    ...(more > 0 ? [`  …and ${more} more — \`brimlet artifact list\` for the rest.`] : []),
  ].join('\n');
}

async function readRows<T>(upstream: UpstreamLike, request: UpstreamRequest<T[]>): Promise<T[]> {
  try {
    return (await upstream.call(request)).data ?? [];
  } catch {
    return [];
  }
}

const compare = (a: string, b: string) => (a < b ? -1 : Number(a > b));
