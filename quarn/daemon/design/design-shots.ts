import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { basename, dirname, join, relative } from 'node:path';
import { messageOf } from '@/common/text/error-message.pure';
import type { Desktop, PageWindow } from '@/quarn/daemon/server/types';
import { photographPages } from '@/quarn/daemon/workbench/page-check';
import { writeWholeFile } from '@/system/whole-file';
import { refusedByPreview } from './preview-files.pure';
import { previewAddressOf, previewRootFor } from './preview-server';
import { isShot, shotPathFor, signShot } from './shot-signature';

/**
 * Pictures of design pages, for where a page itself can't be shown. Agents wrote these pages: they are opened as a preview, so
 * that their links work, the brand's stylesheet among them, and a picture never shows a file from elsewhere.
 */

export interface ShotResult {
  file: string;
  width: number;
  height: number;
  /** Where the picture is. */
  out?: string;
  error?: string;
}

interface ShotOptions {
  width: number;
  height: number;
  /** A picture that takes more is made smaller. */
  maxBytes?: number;
  /** Each picture stands beside its page when absent. */
  outDir?: string;
}

/** The top of each page, in the order of the files. Never fails: a page that can't be had comes with its reason. */
export async function captureDesignFiles(
  desktop: Desktop,
  files: readonly string[],
  { width, height, maxBytes = Number.POSITIVE_INFINITY, outDir }: ShotOptions,
): Promise<ShotResult[]> {
  const capture = async (page: PageWindow) => {
    const png = await page.capture();
    if (png.length <= maxBytes) return png;
    // No pixel takes more than four bytes.
    return page.capture(Math.floor(Math.sqrt((maxBytes / 4) * (width / height))));
  };
  const shots = await photographPages(
    desktop,
    files.map((file) => () => addressOf(file)),
    { width, height },
    capture,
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
      const out = outDir ? freeName(outDir, file, taken) : ownPicture(file);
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
