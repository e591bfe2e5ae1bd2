import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { parseSkillFrontmatter } from '@/common/workspace/front-matter.pure';
import type { SkillIndexEntry } from '@/quarn/cli/prompt-blocks/tools';
import { projectRootOf } from '@/quarn/daemon/apps/app-workspace';

/**
 * What a prompt says of a teammate's skills: their names, and the line in which each author says when to use theirs. An
 * agent opens the skill itself only when that line fits its work.
 */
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
