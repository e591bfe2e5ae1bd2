/*
 * Turns texts and local files into records whose address holds the content itself, so previews
 * need no stored file behind them. Text is encoded here, while files are fetched through the
 * desktop app as data addresses. An HTML page from a recorded file first has what it refers to
 * read and put inside it, and falls back to its bare content if that fails. The builders that read
 * from a path answer null instead of throwing when there is nothing to show.
 */
import { fileAddressOf, fileNameOf } from '@/common/files/path-text.pure';
import type { TaskArtifact } from '@/common/records/ai-agent-task';
import type { ConversationArtifact } from '@/common/records/conversation';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { readPreviewText } from './preview-content';
import { inlineReferences, MOST_INLINED, referencesOf, resolveReference } from './self-contained-page.pure';

/** Files that exist only here, in the shape that the previews of stored files take: the content is in the address. */

const EPOCH = new Date(0).toISOString();

const record = (
  id: string,
  name: string,
  url: string,
  more: Pick<TaskArtifact, 'type' | 'mime_type' | 'file_size'>,
  at = EPOCH,
): TaskArtifact => ({
  id,
  ai_agent_task_id: '',
  name,
  url,
  kind: more.type,
  size: more.file_size,
  file_hosted_type: 'local',
  description: null,
  metadata: null,
  created_at: at,
  updated_at: at,
  ...more,
});

const MIME: readonly [ending: RegExp, type: string][] = [
  [/\.(?:md|markdown)$/i, 'text/markdown'],
  [/\.html?$/i, 'text/html'],
  [/\.csv$/i, 'text/csv'],
  [/\.json$/i, 'application/json'],
];

export function buildPreviewFromText(name: string, text: string, id: string): TaskArtifact {
  // The first matching ending wins and anything else is plain text: "Notes.MD" becomes
  // text/markdown, "run.sh" text/plain.
  const mime_type = MIME.find(([ending]) => ending.test(name))?.[1] ?? 'text/plain';
  const type = mime_type === 'text/csv' ? 'sheet' : 'code';
  const url = `data:${mime_type};base64,${toBase64(text)}`;
  return record(id, name, url, { type, mime_type, file_size: text.length });
}

/**
 * Undefined without the desktop app, null when the read fails. Callers treat both alike.
 */
const contentOf = async (path: string, most?: number): Promise<string | null | undefined> =>
  desktopApi()
    ?.collabReadFileAsDataUrl(path, most)
    .catch(() => null);

/** Null when the file can't be read. */
export async function buildPreviewFromPath(path: string, id: string): Promise<TaskArtifact | null> {
  const url = await contentOf(path);
  if (!url) return null;
  return record(id, fileNameOf(path) || 'file', url, { type: 'other', mime_type: null, file_size: null });
}

const PREVIEWABLE = (
  'png jpg jpeg gif webp bmp svg avif pdf md markdown htm html csv xls xlsx mp4 webm mov m4v mp3 wav ogg flac m4a aac ' +
  'ts tsx js jsx mjs cjs json yml yaml toml css scss sql sh bash py rb go rs java kt swift c cc cpp h hpp php txt'
).split(' ');
const PREVIEWABLE_KINDS = ['sheet', 'pdf', 'markdown', 'html', 'image', 'video', 'audio', 'code'];

type LocalFile = Pick<ConversationArtifact, 'kind' | 'local_path'>;

/** Whether a recorded file can be looked at here. Its kind counts only where its name says nothing. */
export function isPreviewableArtifact({ kind, local_path }: LocalFile): boolean {
  if (!local_path) return false;
  // Looks at the last part of the path only, split at either kind of slash. "shots/a.PNG" gives
  // "PNG" and passes; "a.tar.gz" gives "gz" and doesn't, whatever its kind; "Makefile" has no
  // ending, so its kind decides.
  const ending = /\.([a-z\d]+)$/i.exec(local_path.split(/[\\/]/).at(-1)!)?.[1];
  return ending ? PREVIEWABLE.includes(ending.toLowerCase()) : PREVIEWABLE_KINDS.includes(kind);
}

const TYPES = 'sheet pdf pptx code image video audio document url directory archive other'.split(' ');

/** Null when the file can't be read. */
export async function buildPreviewArtifact(artifact: ConversationArtifact): Promise<TaskArtifact | null> {
  const { id, kind, title, local_path: path, mime_type = null, size_bytes = null, created_at } = artifact;
  if (!path) return null;
  const page = /\.html?$/i.test(path) ? await selfContainedPage(path).catch(() => null) : null;
  // Compared with null, since an empty page is still a page that was read.
  const url = page === null ? await contentOf(path) : `data:text/html;base64,${toBase64(page)}`;
  if (!url) return null;
  const type = TYPES.includes(kind) ? kind : 'other';
  const name = title?.trim() || fileNameOf(path) || 'file';
  return record(id, name, url, { type, mime_type, file_size: size_bytes }, created_at ?? EPOCH);
}

/**
 * A page of this computer with its styles, scripts and pictures inside, none of them longer than `most`. Fails when the
 * page itself can't be read.
 */
export async function selfContainedPage(path: string, most = MOST_INLINED): Promise<string> {
  // Comes first because the references stand in its text. A failure here rejects the whole call.
  const page = await textOf(path, most);
  const contents = new Map<string, string>();
  const read = async (reference: string, role: string) => {
    const place = resolveReference(path, reference);
    // Pictures and other media stay data addresses, as they aren't text; the rest is read as text.
    // One that can't be read is left out of `contents` and doesn't fail the page.
    const content =
      role === 'media' ? await contentOf(place, most) : await textOf(place, most).catch(() => null);
    // For media this measures the encoded address: in base64, 900,000 bytes take 1,200,000
    // characters, which is over a limit of 1 MB.
    if (content && content.length <= most) contents.set(reference, content);
  };
  await Promise.all([...referencesOf(page)].map(([reference, role]) => read(reference, role)));
  return inlineReferences(page, contents);
}

async function textOf(path: string, most: number): Promise<string> {
  const read = await readPreviewText({ name: '', url: fileAddressOf(path) }, most);
  // A text cut short is refused, since half a script or style could break the page. Exactly `most`
  // bytes still count as whole.
  if (!read?.whole) throw new Error('This page is too large to show here. Open it in your browser instead.');
  return read.text;
}

/**
 * Each byte becomes an argument of its own below, and engines limit how many a call may take.
 */
const SLICE = 32_768;

function toBase64(text: string): string {
  // btoa accepts only characters up to 255, so the text becomes UTF-8 bytes first: "€" turns into
  // three.
  const bytes = new TextEncoder().encode(text);
  let binary = '';
  for (let at = 0; at < bytes.length; at += SLICE) {
    binary += String.fromCharCode(...bytes.subarray(at, at + SLICE));
  }
  return btoa(binary);
}
