import { mkdir, readFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { SkillCommandResult, WorkspaceSkill } from '@/common/channels/workspace';
import { parseSkillFrontmatter } from '@/common/workspace/front-matter.pure';
import { forgetLoginShellPath } from '@/quarn/cli/agent-path';
import { installSkillHere as fetchSkill, hasNpx, removeSkill } from '@/quarn/daemon/memory/skills-command';
import { agentFilesIn } from './agent-files';

/**
 * The skills of one agent, by its folder: a project's own or a sub-agent's. They lie in `skills`, where people add theirs
 * by hand. The `skills` command puts them there, or into `.agents/skills` with a link to each.
 */
export const listLocalSkills = (agentFolder: string) => skillsIn(join(agentFolder, 'skills'));

/** All that can be removed again, each once. */
export async function listInstalledSkills(agentFolder: string): Promise<WorkspaceSkill[]> {
  const fetched = await skillsIn(join(agentFolder, '.agents', 'skills'));
  const known = new Set(fetched.map(({ path }) => basename(path)));
  return [
    ...fetched,
    ...(await listLocalSkills(agentFolder)).filter(({ path }) => !known.has(basename(path))),
  ];
}

/** One for each folder there, linked ones included. */
async function skillsIn(folder: string): Promise<WorkspaceSkill[]> {
  const entries = await agentFilesIn(folder);
  const skills = entries.map(async ({ name }): Promise<WorkspaceSkill[]> => {
    const path = join(folder, name);
    const entry = await stat(path).catch(() => undefined);
    if (!entry?.isDirectory()) return [];
    const head = parseSkillFrontmatter(await readFile(join(path, 'SKILL.md'), 'utf8').catch(() => ''));
    return [
      {
        name: head.name ?? name,
        category: '',
        version: '',
        description: head.description ?? '',
        emoji: '',
        enabled: true,
        installedAt: entry.birthtime.toISOString(),
        configRequired: false,
        configComplete: true,
        path,
        dependencies: [],
      },
    ];
  });
  return (await Promise.all(skills)).flat();
}

const NO_NODE =
  'Node.js is not installed. Please install Node.js (https://nodejs.org) and restart Brimlet to install skills.';

let nodeAvailable: Promise<boolean> | undefined;

/** Whether skills can be installed here. Asked once, until `clearNodeAvailableCache`. */
export function checkNodeAvailable(): Promise<boolean> {
  nodeAvailable ??= hasNpx();
  return nodeAvailable;
}

export function clearNodeAvailableCache(): void {
  nodeAvailable = undefined;
  forgetLoginShellPath();
}

/** Installs one skill of a repository, or all of them when none is named. */
export async function installSkill(
  agentFolder: string,
  repo: string,
  skill: string,
): Promise<SkillCommandResult> {
  if (!(await hasNpx())) return withoutNode();
  console.log('[Workspace] Installing skill:', repo, skill, 'in', agentFolder);
  await mkdir(agentFolder, { recursive: true });
  return fetchSkill({ repo, skill, cwd: agentFolder, agent: 'openclaw' });
}

export async function uninstallSkill(agentFolder: string, skill: string): Promise<SkillCommandResult> {
  if (!(await hasNpx())) return withoutNode();
  console.log('[Workspace] Uninstalling skill:', skill, 'in', agentFolder);
  return removeSkill(skill, agentFolder);
}

const withoutNode = () => ({ success: false, output: '', error: NO_NODE });
