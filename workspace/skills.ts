import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { WorkspaceSkill } from '@/common/channels/workspace';
import { parseSkillFrontmatter } from '@/quarn/daemon/memory/skill-index';
import { workspaceProjectFolder } from './agent-files';
import { subAgentFolder } from './sub-agents';

/** The skills that a project's own agent has on this computer. */
export const listLocalSkills = (projectId: string): Promise<WorkspaceSkill[]> =>
  skillsIn(join(workspaceProjectFolder(projectId), 'skills'));

export const listSubAgentLocalSkills = (projectId: string, agentId: string): Promise<WorkspaceSkill[]> =>
  skillsIn(join(subAgentFolder(projectId, agentId), 'skills'));

/** One for each folder there, linked ones included. */
async function skillsIn(folder: string): Promise<WorkspaceSkill[]> {
  const names = await readdir(folder).catch(() => []);
  const skills = names.map(async (name): Promise<WorkspaceSkill[]> => {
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
