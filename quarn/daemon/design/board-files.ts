import { mkdirSync, readFileSync, renameSync, rmSync, type Stats, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { parseJson } from '@/common/daemon/json.pure';
import { Refusal } from '@/quarn/daemon/server/respond';
import { resolveInsideSync } from '@/system/safe-path';
import { writeWholeFileSync } from '@/system/whole-file';

/**
 * The small files in which the design board keeps what stands where. Pages, agents and people change them and the pages
 * beside them at any time; each is read, changed and written in one step, so that no two requests get in between.
 */

/** The path if it lies in the project, its links followed: a project's file may name anything. */
export function placeInside(project: string, path: string): string {
  const place = resolveInsideSync(project, path);
  if (!place) throw new Refusal('That file cannot be written there.');
  return place;
}

/** Nothing for what is gone or can't be looked at. */
export function examine(path: string): Stats | undefined {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}

export function readBoardFile(path: string): string | undefined {
  try {
    // Reading a pipe would wait for whoever writes into it.
    return statSync(path).isFile() ? readFileSync(path, 'utf8') : undefined;
  } catch {
    return undefined;
  }
}

/** Writes only what changed: others watch these folders. A file that somebody broke by hand is set aside first. */
export function writeBoardFile(project: string, path: string, value: object): void {
  const place = placeInside(project, path);
  const text = `${JSON.stringify(value, null, 2)}\n`;
  const before = readBoardFile(place);
  if (before === text) return;
  if (before?.trim() && !isJson(before)) renameSync(place, `${place}.unreadable-${Date.now()}`);
  mkdirSync(dirname(place), { recursive: true });
  writeWholeFileSync(place, text);
}

/** What can't be removed is left: it then speaks of pages that are on no board. */
export function removeBoardFile(project: string, path: string): void {
  const place = resolveInsideSync(project, path);
  if (!place || !isJson(readBoardFile(place) ?? '')) return;
  try {
    rmSync(place);
  } catch {}
}

const isJson = (text: string) => parseJson(text) !== undefined;
