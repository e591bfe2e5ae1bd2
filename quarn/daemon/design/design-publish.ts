import { createHash } from 'node:crypto';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { isRecord, textOf } from '@/common/daemon/json.pure';
import type {
  CanvasBoard,
  DesignCanvasManifest,
  DesignPage,
  PublishResult,
} from '@/common/design/design-records';
import { extensionOf } from '@/common/files/extensions.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { whyRefused } from '@/quarn/daemon/cloud/upstream';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { Refusal } from '@/quarn/daemon/server/respond';
import type { DaemonParts, Desktop } from '@/quarn/daemon/server/types';
import { readCanvas } from './design-canvas-file';
import { isEditablePage } from './design-edits.pure';
import { readPages } from './design-pages';
import { captureDesignFiles, type ShotResult } from './design-shots';

/**
 * Shows the design board to people who haven't its folders: a picture of each page and where it stands, never the pages. A
 * picture is known by its digest, so only what changed is sent.
 */

/** The cloud takes no more on one board. */
const MAX_BOARDS = 120;
/** Not every computer draws a longer window. What stands below is left out. */
const MAX_LENGTH = 8000;
/** The cloud takes no larger picture. */
const MAX_BYTES = 12_000_000;
/** Sent as they are. */
const PICTURE_TYPES: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  webp: 'image/webp',
};

interface Picture {
  bytes: Buffer;
  contentType: string;
  /** The first page that shows it. */
  page: DesignPage;
}

export const canvasPath = (projectId: string, ...rest: string[]) =>
  upstreamPath('v1', 'projects', projectId, 'design-canvas', ...rest);

export async function publishDesignCanvas(
  { upstream, desktop }: Pick<DaemonParts, 'upstream' | 'desktop'>,
  project: string,
  projectId: string,
  { deviceLabel = hostname() }: { deviceLabel?: string } = {},
): Promise<PublishResult> {
  const { pages } = readPages(project);
  const annotations = readCanvas(project, new Set(pages.map(({ id }) => id)));
  const present = pages.filter(({ missing }) => !missing).slice(0, MAX_BOARDS);
  // Publishing is no edit: the project stays as it is.
  const folder = await mkdtemp(join(tmpdir(), 'brimlet-design-shot-'));
  try {
    const pictures = new Map<string, Picture>();
    const skipped: PublishResult['skipped'] = [];
    const sources = await picturesOf(desktop, present, folder);
    const boards: CanvasBoard[] = [];
    for (const [i, page] of present.entries()) {
      const { id, title, file, kind, x, y, width, height } = page;
      const board = { id, title, file, kind, x, y, width, height };
      try {
        const { path, contentType } = sources[i]!();
        const bytes = await readFile(path);
        const shot = createHash('sha256').update(bytes).digest('hex');
        if (!pictures.has(shot)) pictures.set(shot, { bytes, contentType, page });
        boards.push({ ...board, shot });
      } catch (error) {
        const reason = messageOf(error) || 'its picture could not be read';
        boards.push({ ...board, shotError: reason });
        skipped.push({ title, reason });
      }
    }

    const uploaded = await uploadMissing(projectId, upstream, pictures);
    // Last: until it is there, people see the board as it was.
    const manifest: DesignCanvasManifest = {
      version: 1,
      publishedAt: new Date().toISOString(),
      pages: boards,
      annotations,
    };
    const body = { manifest, deviceLabel };
    const answer = await upstream.callAbsolute(canvasPath(projectId), { method: 'PUT', body, changes: [] });
    if (!answer.ok) throw new Refusal(whyRefused(answer, 'Could not publish the canvas.'));
    const shareId = isRecord(answer.data) ? textOf(answer.data.shareId) : undefined;
    const { links, notes, ink } = annotations;
    return {
      projectId,
      ...(shareId && { shareId }),
      boards: boards.length,
      uploaded,
      reused: pictures.size - uploaded,
      links: links.length,
      notes: notes.length,
      marks: ink.length,
      skipped,
    };
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

type PictureSource = () => { path: string; contentType: string };

/** Where each page's picture lies; asking for one that couldn't be made gives the reason. */
async function picturesOf(
  desktop: Desktop,
  pages: readonly DesignPage[],
  outDir: string,
): Promise<PictureSource[]> {
  const shots = await photograph(
    desktop,
    pages.filter(({ kind, path }) => kind === 'page' && isEditablePage(path)),
    outDir,
  );
  return pages.map((page) => () => {
    const own = PICTURE_TYPES[extensionOf(page.path)];
    if (own) return { path: page.path, contentType: own };
    const shot = shots.get(page);
    if (!shot?.out) throw new Error(shot?.error ?? 'this screen could not be rendered');
    return { path: shot.out, contentType: 'image/png' };
  });
}

/** Each page as large as it stands on the board: its layout follows from that, and so does how much of it is seen. */
async function photograph(
  desktop: Desktop,
  pages: readonly DesignPage[],
  outDir: string,
): Promise<Map<DesignPage, ShotResult>> {
  const shots = new Map<DesignPage, ShotResult>();
  const sizeOf = ({ width, height }: DesignPage) => `${width}x${height}`;
  const within = (length: number) => Math.min(Math.round(length), MAX_LENGTH);
  for (const size of new Set(pages.map(sizeOf))) {
    const alike = pages.filter((page) => sizeOf(page) === size);
    const taken = await captureDesignFiles(
      desktop,
      alike.map(({ path }) => path),
      {
        width: within(alike[0]!.width),
        height: within(alike[0]!.height),
        maxBytes: MAX_BYTES,
        outDir: join(outDir, size),
      },
    );
    for (const [i, page] of alike.entries()) shots.set(page, taken[i]!);
  }
  return shots;
}

async function uploadMissing(
  projectId: string,
  upstream: DaemonParts['upstream'],
  pictures: ReadonlyMap<string, Picture>,
): Promise<number> {
  const digests = [...pictures.keys()];
  if (digests.length === 0) return 0;
  const post = (what: string, body: object) =>
    upstream.callAbsolute(canvasPath(projectId, what), { method: 'POST', body, changes: [] });
  const known = await post('diff', { sha256: digests });
  const missing = known.ok && isRecord(known.data) ? known.data.missing : undefined;
  // Sending all of them is slower, and right as well.
  const wanted = new Set<string>(Array.isArray(missing) ? missing : digests);
  let uploaded = 0;
  for (const sha256 of wanted) {
    const picture = pictures.get(sha256);
    if (!picture) continue;
    const { bytes, contentType, page } = picture;
    const body = { path: page.file, sha256, contentType, dataBase64: bytes.toString('base64') };
    const sent = await post('files', body);
    if (!sent.ok) throw new Refusal(whyRefused(sent, `Could not upload the picture for ${page.title}.`));
    uploaded += 1;
  }
  return uploaded;
}
