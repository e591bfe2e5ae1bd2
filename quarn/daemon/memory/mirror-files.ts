import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readFile, rm } from 'node:fs/promises';
import { dirname, posix } from 'node:path';
import { recordOf } from '@/common/daemon/json.pure';
import { brimletFile } from '@/system/home-paths';
import { readJsonFile, updateJsonFile } from '@/system/json-file';
import { resolveInside, safeLeafName } from '@/system/safe-path';
import { writeWholeFile } from '@/system/whole-file';

/**
 * Markdown copies of a project's records in the project's own folder, for people, git and agents. They are written after
 * the records and from them, so a missing one is no loss, and none is ever written or removed outside that folder.
 *
 * People edit them, and the record doesn't hear of it. So what they wrote is set aside before a file is written anew; the
 * hashes of our own last texts, by file, tell theirs from ours.
 */
export interface MirrorFolder {
  /** Relative to the project's folder. */
  path: string;
  /** What lies there, for the log. */
  what: string;
}

/** Gives the path to keep on the record. No file, no path: it never fails the record. */
export async function writeMirror(
  projectDir: string | undefined,
  folder: MirrorFolder,
  id: string,
  text: string,
): Promise<string | undefined> {
  if (!projectDir) return undefined;
  try {
    const path = posix.join(folder.path, `${id}.md`);
    const file = safeLeafName(id) === id ? await resolveInside(projectDir, path) : undefined;
    if (!file) throw new Error('It would lie outside the project.');
    await mkdir(dirname(file), { recursive: true });
    await setEditedAside(file, text);
    await writeWholeFile(file, text);
    await remember(file, hashOf(text));
    return path;
  } catch (error) {
    console.error(`[Brimlet Code] Failed to write ${folder.what} mirror file for ${id}:`, error);
    return undefined;
  }
}

/** Whether there is a file at a record's path, readable or not. */
export async function hasMirror(projectDir: string, path: string): Promise<boolean> {
  const file = await resolveInside(projectDir, path);
  return file !== undefined && existsSync(file);
}

/** What stands at a record's path; nothing when there is no file, or the path leads out of the project. */
export async function readMirror(projectDir: string, path: string): Promise<string | undefined> {
  const file = await resolveInside(projectDir, path);
  return file && readFile(file, 'utf8').catch(() => undefined);
}

/** Removes a record's file. A path on a record is data from outside: it can't name any other file of the project. */
export async function removeMirror(projectDir: string, path: string, id: string): Promise<void> {
  const file = posix.basename(path) === `${id}.md` ? await resolveInside(projectDir, path) : undefined;
  if (!file) return;
  await rm(file, { force: true });
  await remember(file, undefined);
}

async function setEditedAside(file: string, next: string): Promise<void> {
  if (!existsSync(file)) return;
  const present = await readFile(file, 'utf8');
  if (present.trim() === '' || present === next) return;
  const hashes = recordOf(await readJsonFile(hashFile()));
  if (hashes[file] === hashOf(present)) return;
  const time = new Date().toISOString().slice(0, 19).replaceAll(':', '-');
  await writeWholeFile(file.replace(/\.md$/, `.edited-${time}.md`), present);
}

const hashFile = () => brimletFile('mirrors.json');
const hashOf = (text: string) => createHash('sha256').update(text).digest('base64url');

/** An absent hash forgets the file. */
const remember = (file: string, hash: string | undefined) =>
  updateJsonFile(hashFile(), (hashes) => ({ ...recordOf(hashes), [file]: hash }));
