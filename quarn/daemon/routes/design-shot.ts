/*
 * Answers the request to photograph pages of a project. The named files are sorted into accepted
 * absolute paths and refused names, and only paths that resolved inside the project's folder go on
 * to the capture. One window size holds for the whole request. The answer turns absolute paths
 * back into ones relative to the root, next to the names that were refused.
 */
import { relative, resolve } from 'node:path';
import { toSlashes } from '@/common/files/path-text.pure';
import { isEditablePage } from '@/quarn/daemon/design/design-edits.pure';
import { captureDesignFiles } from '@/quarn/daemon/design/design-shots';
import { readFields } from '@/quarn/daemon/server/read-body';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { resolveInside } from '@/system/safe-path';
import { folderFor, namedProject } from './design-files';

/** More would hold the hidden window for minutes. */
const MAX_FILES = 24;
const DEFAULT_SHOT_WIDTH = 1440;
const DEFAULT_SHOT_HEIGHT = 900;
const MIN_DIMENSION = 200;
const MAX_DIMENSION = 4000;

/**
 * Number.isFinite converts nothing, so a missing width or the text "800" gives the fallback. A
 * number is rounded first and then held within the range: 9 becomes 200, and 5000 becomes 4000.
 */
const clampDimension = (value: unknown, fallback: number): number =>
  Number.isFinite(value)
    ? Math.min(Math.max(Math.round(value as number), MIN_DIMENSION), MAX_DIMENSION)
    : fallback;

/** Photographs pages of a project; each picture lands beside its page. */
export const designShotRoutes = routes({
  'POST /design-shot': photograph,
});

async function photograph({ request, response, daemon }: Call<'POST /design-shot'>): Promise<void> {
  const { projectId: named, files, width, height } = await readFields(request);
  const projectId = namedProject(named);
  if (!Array.isArray(files) || files.length === 0) {
    throw new Refusal('Pass the files to photograph.');
  }
  const root = resolve(folderFor(projectId));
  const accepted: string[] = [];
  const refused: string[] = [];
  for (const file of files.slice(0, MAX_FILES)) {
    // Blank names and values that aren't text are passed over without a word; they don't show up
    // among the refused.
    if (typeof file !== 'string' || !file.trim()) continue;
    // The answer shows whatever was opened, so nothing outside the project is.
    const path = isEditablePage(file.trim()) ? await resolveInside(root, file.trim()) : undefined;
    if (path) accepted.push(path);
    else refused.push(file);
  }
  // A mixed request still goes through with the pages that were accepted. Only one without a
  // single usable page fails as a whole.
  if (accepted.length === 0) {
    throw new Refusal('None of those are pages inside this project.');
  }
  const fromRoot = (path: string) => toSlashes(relative(root, path));
  const shots = await captureDesignFiles(daemon.desktop, accepted, {
    width: clampDimension(width, DEFAULT_SHOT_WIDTH),
    height: clampDimension(height, DEFAULT_SHOT_HEIGHT),
  });
  sendData(response, {
    root,
    shots: shots.map(({ file, out, ...shot }) => ({
      file: fromRoot(file),
      ...(out && { out: fromRoot(out) }),
      ...shot,
    })),
    refused,
  });
}
