/*
 * Wraps a text or a local file as a TaskArtifact, and reads the text behind such a record again.
 * Both builders end in record, which fills the fields that a stored file would have; they differ
 * in whether the address is encoded here or comes from the desktop app.
 */
import { fileNameOf } from '@/common/files/path-text.pure';
import type { TaskArtifact } from '@/src/actions/task-records';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/** Files that exist only here, in the shape that the previews of stored files take: the content is in the address. */

const EPOCH = new Date(0).toISOString();

const record = (
  id: string,
  name: string,
  url: string,
  more: Pick<TaskArtifact, 'type' | 'mime_type' | 'file_size'>,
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
  created_at: EPOCH,
  updated_at: EPOCH,
  ...more,
});

const MIME: readonly [ending: RegExp, type: string][] = [
  [/\.(?:md|markdown)$/i, 'text/markdown'],
  [/\.html?$/i, 'text/html'],
  [/\.csv$/i, 'text/csv'],
  [/\.json$/i, 'application/json'],
];

/**
 * The ending decides the rest: 'a.csv' becomes a 'sheet', 'a.json' is 'code', and an unlisted
 * ending is 'code' with text/plain.
 */
export function buildPreviewFromText(name: string, text: string, id: string): TaskArtifact {
  const mime_type = MIME.find(([ending]) => ending.test(name))?.[1] ?? 'text/plain';
  const type = mime_type === 'text/csv' ? 'sheet' : 'code';
  const url = `data:${mime_type};base64,${toBase64(text)}`;
  return record(id, name, url, { type, mime_type, file_size: text.length });
}

/** Null when the file can't be read. */
export async function buildPreviewFromPath(path: string, id: string): Promise<TaskArtifact | null> {
  const url = await desktopApi()
    ?.collabReadFileAsDataUrl(path)
    .catch(() => null);
  if (!url) return null;
  return record(id, fileNameOf(path) || 'file', url, { type: 'other', mime_type: null, file_size: null });
}

/**
 * Each byte of a slice becomes one argument of fromCharCode, and engines limit how many a call may
 * take. 70,000 bytes go in three calls: 32,768, 32,768 and 4,464.
 */
const SLICE = 32_768;

/**
 * btoa throws on characters above 255, so the text is first turned into UTF-8 bytes, one character
 * for each byte.
 */
export function toBase64(text: string): string {
  const bytes = new TextEncoder().encode(text);
  let binary = '';
  for (let at = 0; at < bytes.length; at += SLICE) {
    binary += String.fromCharCode(...bytes.subarray(at, at + SLICE));
  }
  return btoa(binary);
}

/** The text behind a preview. */
export const readPreviewText = async (preview: Pick<TaskArtifact, 'url'>): Promise<string> =>
  (await fetch(preview.url)).text();
