import { mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import { basename, extname, join, resolve } from 'node:path';
import type { AttachmentRequests } from '@/common/channels/files';
import type { AttachmentDescription } from '@/common/channels/shell';
import { recordOf } from '@/common/daemon/json.pure';
import { app } from '@/desktop/runtime';
import { localWork } from '@/quarn/daemon/server/local-work';
import { answerPages } from '@/system/page-channels';
import { shortName } from '@/system/safe-path';
import { validateReadPath } from './access-roots';
import { grantFileForRead } from './read-grants';

/** The file types that get a preview. */
const MIME_BY_EXT: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.svg': 'image/svg+xml',
  '.gif': 'image/gif',
  '.bmp': 'image/bmp',
  '.avif': 'image/avif',
  '.heic': 'image/heic',
};

/** A preview travels to the page as text a third longer than the file. */
const MAX_PREVIEW_BYTES = 12 * 1024 * 1024;

/** Handing a file over is the user's leave to show it again later, so the grant comes first. */
export async function describeAttachment(filePath: string): Promise<AttachmentDescription> {
  const path = resolve(filePath);
  grantFileForRead(path);
  return { path, name: basename(path), dataUrl: await previewOf(path) };
}

async function previewOf(path: string): Promise<string | null> {
  const type = MIME_BY_EXT[extname(path).toLowerCase()];
  if (!type) return null;
  try {
    const file = await stat(path);
    if (!file.isFile() || file.size > MAX_PREVIEW_BYTES) return null;
    return `data:${type};base64,${(await readFile(path)).toString('base64')}`;
  } catch {
    return null;
  }
}

/** A pasted file's name comes from the page: only a plain name is left of it, and it is always new. */
export function safePastedName(suggested: string, index: number, now: number): string {
  const name = shortName(basename(suggested).replace(/[/\\]/g, ''));
  const dot = name.lastIndexOf('.');
  const stem = (dot < 0 ? name : name.slice(0, dot)).replace(/^\.+/, '') || 'pasted';
  const extension = dot < 0 ? '.png' : name.slice(dot);
  return `${stem}-${now}-${index}${extension}`;
}

export async function saveAttachmentBytes(items: unknown, dir: string): Promise<AttachmentDescription[]> {
  const saved: AttachmentDescription[] = [];
  if (!Array.isArray(items)) return saved;
  const now = Date.now();
  for (const item of items) {
    const { name, bytes } = recordOf(item);
    if (!(bytes instanceof Uint8Array) || bytes.length === 0) continue;
    try {
      const path = join(dir, safePastedName(typeof name === 'string' ? name : '', saved.length, now));
      await writeFile(path, bytes);
      saved.push(await describeAttachment(path));
    } catch (error) {
      console.error('[Attach] Could not save pasted attachment:', error);
    }
  }
  return saved;
}

/** A page can name any path. Only one that was handed over, or that it may read anyway, is shown to it. */
export async function attachExistingPaths(paths: unknown): Promise<AttachmentDescription[]> {
  if (!Array.isArray(paths)) return [];
  const named = paths.filter((path): path is string => typeof path === 'string' && path.trim() !== '');
  return Promise.all(
    named.map((path) =>
      validateReadPath(path).then(describeAttachment, () => ({
        path: resolve(path),
        name: basename(path),
        dataUrl: null,
      })),
    ),
  );
}

/** Conversations go on showing these files, so they don't lie where the system tidies up. */
export async function pastedAttachmentsDir(): Promise<string> {
  const folder = join(app.getPath('userData'), 'pasted-attachments');
  await mkdir(folder, { recursive: true });
  return folder;
}

export function registerAttachmentIpc(): void {
  localWork.on('made', grantFileForRead);
  answerPages<AttachmentRequests>({
    'files:handed-over': (_page, path) => grantFileForRead(path),
    'files:attach-paths': (_page, paths) => attachExistingPaths(paths),
    'files:attach-bytes': async (_page, items) => saveAttachmentBytes(items, await pastedAttachmentsDir()),
  });
}
