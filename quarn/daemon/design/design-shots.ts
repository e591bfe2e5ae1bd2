import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { basename, dirname, join, relative } from 'node:path';
import { messageOf } from '@/common/text/error-message.pure';
import type { Desktop } from '@/quarn/daemon/server/types';
import { photographPages } from '@/quarn/daemon/workbench/page-check';
import { writeWholeFile } from '@/system/whole-file';
import { refusedByPreview } from './preview-files.pure';
import { previewAddressOf, previewRootFor } from './preview-server';
import { isShot, shotPathFor, signShot } from './shot-signature';

/**
 * Pictures of design pages, for where a page itself can't be shown. Agents wrote these pages: they are opened as a preview, so
 * that their links work, the brand's stylesheet among them, and a picture never shows a file from elsewhere.
 */

const DEFAULT_SHOT_WIDTH = 1440;
const DEFAULT_SHOT_HEIGHT = 900;
const MIN_DIMENSION = 200;
const MAX_DIMENSION = 4000;

export interface ShotResult {
  file: string;
  width: number;
  height: number;
  /** Where the picture is. */
  out?: string;
  error?: string;
}

interface ShotOptions {
  width?: unknown;
  height?: unknown;
  /** Each picture stands beside its page when absent. */
  outDir?: string;
}

const clampDimension = (value: unknown, fallback: number): number =>
  Number.isFinite(value)
    ? Math.min(Math.max(Math.round(value as number), MIN_DIMENSION), MAX_DIMENSION)
    : fallback;

/** The top of each page, in the order of the files. Never fails: a page that can't be had comes with its reason. */
export async function captureDesignFiles(
  desktop: Desktop,
  files: readonly string[],
  options: ShotOptions = {},
): Promise<ShotResult[]> {
  const width = clampDimension(options.width, DEFAULT_SHOT_WIDTH);
  const height = clampDimension(options.height, DEFAULT_SHOT_HEIGHT);
  const shots = await photographPages(
    desktop,
    files.map((file) => () => addressOf(file)),
    { width, height },
  );
  const taken = new Set<string>();
  const results: ShotResult[] = [];
  for (const [i, file] of files.entries()) {
    const shot = shots[i]!;
    const result = { file, width, height };
    if ('error' in shot) {
      results.push({ ...result, error: shot.error });
      continue;
    }
    try {
      const out = options.outDir ? freeName(options.outDir, file, taken) : ownPicture(file);
      await mkdir(dirname(out), { recursive: true });
      await writeWholeFile(out, signShot(shot.png));
      results.push({ ...result, out });
    } catch (error) {
      results.push({ ...result, error: messageOf(error) });
    }
  }
  return results;
}

async function addressOf(file: string): Promise<string> {
  if (!existsSync(file)) throw new Error('No such file.');
  if (refusedByPreview(relative(previewRootFor(file), file))) throw new Error('The page did not open.');
  return (await previewAddressOf(file)).url;
}

function freeName(folder: string, file: string, taken: Set<string>): string {
  const name = basename(shotPathFor(file), '.png');
  let free = name;
  for (let n = 2; taken.has(free.toLowerCase()); n++) free = `${name}-${n}`;
  taken.add(free.toLowerCase());
  return join(folder, `${free}.png`);
}

/** A picture of that name which somebody drew, or which the page itself shows, is never written over. */
function ownPicture(file: string): string {
  const path = shotPathFor(file);
  if (existsSync(path) && !isShot(path))
    throw new Error(
      `${basename(path)} stands beside this page already and is no picture taken of it. Rename one of them, then try again.`,
    );
  return path;
}
