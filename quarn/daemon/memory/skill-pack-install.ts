import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { PackProgress } from '@/common/workspace/skill-packs';
import { unfinishedFolders } from '@/system/unfinished-folders';
import { installList, PACK_ROLES, type PackEntry } from './skill-packs';
import { installSkillHere } from './skills-command';
import { discoverSkills } from './skills-store';

/**
 * Fetches the default skills of all roles into a project's folder, in the background. A project starts without them: a
 * turn that comes before they are there is told their names and nothing more.
 */

const MAX_ERROR_CHARS = 300;
/** Where the `skills` command notes what it has fetched. */
const LOCK = 'skills-lock.json';

/** A skill that was copied by half looks like one. */
const brokenOff = unfinishedFolders('broken-off-skills');

/** By folder, as its caller wrote it. */
const progress = new Map<string, PackProgress>();

export const packProgress = (projectDir: string) => progress.get(projectDir);

/** Whether a file came with these skills, which may arrive while an agent works in the folder. */
export function isFromPack(projectDir: string, path: string): boolean {
  const { skills = [] } = progress.get(projectDir) ?? {};
  const [, name] = /^\.\w+\/skills\/([^/]+)/.exec(path) ?? [];
  return skills.length > 0 && (path === LOCK || skills.some(({ skill }) => skill === name));
}

/** Starts it, unless it runs already: two installers at once would spoil the folder. */
export async function startPackInstall(projectDir: string): Promise<PackProgress> {
  const known = progress.get(projectDir);
  if (known?.status === 'running') return known;
  const wanted = installList(PACK_ROLES);
  const skills = wanted.map(({ skill, publisher, reason }): PackProgress['skills'][0] => ({
    skill,
    publisher,
    reason,
    state: 'installing',
  }));
  const own: PackProgress = { status: 'running', projectDir, startedAt: Date.now(), skills };
  progress.set(projectDir, own);
  const present = await discoverSkills(projectDir);
  for (const entry of skills)
    if (present.includes(entry.skill) && !(await brokenOff.has(join(projectDir, entry.skill))))
      entry.state = 'present';
  void install(own, wanted);
  return own;
}

/** One after another: side by side they would wait for each other's cache, and a failure would be hard to place. */
async function install(own: PackProgress, wanted: readonly PackEntry[]): Promise<void> {
  const { projectDir: cwd, skills } = own;
  for (const [i, { repo, skill }] of wanted.entries()) {
    const entry = skills[i]!;
    if (entry.state === 'present') continue;
    await brokenOff.note(join(cwd, skill), true);
    const result = await installSkillHere({ repo, skill, cwd, global: false });
    // One that failed has copied nothing; what is there later, somebody else has brought.
    await brokenOff.note(join(cwd, skill), false);
    entry.state = result.success ? 'installed' : 'failed';
    if (!result.success) {
      entry.error = result.error || result.output.slice(0, MAX_ERROR_CHARS) || 'Install failed.';
    }
    // The next one would outlive the app that quits.
    if (result.interrupted) break;
    if (result.unreachable) {
      for (const other of skills) if (other.state === 'installing') other.state = 'failed';
      break;
    }
  }
  const hashes = await lockedHashes(cwd);
  for (const [i, { skill, hash: read }] of wanted.entries()) {
    const hash = hashes[skill]?.computedHash;
    if (hash) Object.assign(skills[i]!, { hash, ...(read && { changed: hash !== read }) });
  }
  own.endedAt = Date.now();
  own.status = skills.some(({ state }) => state === 'failed') ? 'failed' : 'done';
}

/**
 * What the `skills` command noted of the versions it fetched. It fetches the newest and no other, so a change can only be
 * told, not prevented.
 */
async function lockedHashes(projectDir: string): Promise<Record<string, { computedHash?: string }>> {
  try {
    return JSON.parse(await readFile(join(projectDir, LOCK), 'utf8')).skills ?? {};
  } catch {
    return {};
  }
}
