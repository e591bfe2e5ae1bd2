import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { projectRootOf } from '@/quarn/daemon/apps/app-workspace';

/**
 * What a prompt says of a teammate's skills: their names, and the line in which each author says when to use theirs. An
 * agent opens the skill itself only when that line fits its work.
 */
export interface SkillIndexEntry {
  name: string;
  /** The `SKILL.md`. Absent while the skill isn't on this computer. */
  path?: string;
  description?: string;
}

const MAX_HEAD_CHARS = 4_000;

/** Where skills lie below a project's folder, and below the user's own. */
export const skillsFolder = (base: string) => join(base, '.claude', 'skills');

/** The places a skill is looked for: these folders in their order, then the user's own. Empty ones count as none. */
export function skillPlaces(...folders: (string | undefined)[]): string[] {
  const bases = folders.map((folder) => folder?.trim()).filter((folder) => folder);
  return [...new Set([...(bases as string[]), homedir()])].map((base) => skillsFolder(base));
}

/** A skill's name is one entry of a folder, never a path: agents can write the configurations it comes from. */
export const isSkillName = (name: string) => name !== '' && !/^\.|[/\\\0]/.test(name);

/** In the order of the names. A skill that isn't there yet is still named. */
export const readSkillIndex = (names: readonly unknown[], projectDir?: string): Promise<SkillIndexEntry[]> =>
  readEntries(names, skillPlaces(projectDir));

/** The same for a turn: one that works in an app's folder also has the skills of the project around it. */
export const skillsForTurn = (names: readonly string[], folder = ''): Promise<SkillIndexEntry[]> =>
  readEntries(names, skillPlaces(folder, projectRootOf(folder)));

function readEntries(names: readonly unknown[], places: string[]): Promise<SkillIndexEntry[]> {
  const wanted = names.map((name) => String(name ?? '').trim()).filter(Boolean);
  return Promise.all(wanted.map((name) => readEntry(name, places)));
}

async function readEntry(name: string, places: string[]): Promise<SkillIndexEntry> {
  for (const place of isSkillName(name) ? places : []) {
    const path = join(place, name, 'SKILL.md');
    try {
      const text = await readFile(path, 'utf8');
      return { name, path, description: parseSkillFrontmatter(text.slice(0, MAX_HEAD_CHARS)).description };
    } catch {
      // Not here.
    }
  }
  return { name };
}

/** A file's head between its lines of dashes, and what follows; a head without an end is text. */
export function splitFrontmatter(text: string): { head: string; body: string } {
  const end = text.startsWith('---') ? text.indexOf('\n---', 3) : -1;
  if (end < 0) return { head: '', body: text };
  return { head: text.slice(3, end), body: text.slice(end + 4).replace(/^[\r\n]+/, '') };
}

/** Nobody checks how these heads are written: what can't be read here is left out, never guessed. */
export function parseSkillFrontmatter(text: string): { name?: string; description?: string } {
  const found: { name?: string; description?: string } = {};
  const lines = splitFrontmatter(text).head.split(/\r?\n/);
  lines.forEach((line, at) => {
    const [, key, rest = ''] = /^(name|description) *: *(.*)$/i.exec(line) ?? [];
    if (!key) return;
    const after = lines.slice(at + 1);
    const end = after.findIndex((next) => !/^\s+\S/.test(next));
    const more = after.slice(0, end < 0 ? undefined : end).map((next) => next.trim());
    const value = [rest.replace(/^[>|]-?\s*$/, '').trim(), ...more]
      .join(' ')
      .trim()
      .replace(/^(["'])(.*)\1$/, '$2')
      .trim();
    if (value) found[key.toLowerCase() as 'name' | 'description'] = value;
  });
  return found;
}
