import { quoteEnvValue } from '@/common/apps/env-lines.pure';
import type { SkillCommandResult, WorkspaceSkill } from '@/common/channels/workspace';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/** The agent that skills are for: the project's own, or a sub-agent of it. */
export interface SkillTarget {
  projectId: string;
  agentId?: string;
}

const ENVIRONMENT = '.env.local';

function desktop() {
  const api = desktopApi();
  if (!api) throw new Error('Agents live on a computer: open this page in the desktop app.');
  return api;
}

export const listSkills = async ({ projectId, agentId }: SkillTarget): Promise<WorkspaceSkill[]> =>
  agentId
    ? desktop().workspaceListSubAgentInstalledSkills(projectId, agentId)
    : desktop().workspaceListInstalledSkills(projectId);

export const installTargetSkill = async (
  { projectId, agentId }: SkillTarget,
  repository: string,
  skill: string,
): Promise<SkillCommandResult> =>
  agentId
    ? desktop().workspaceInstallSubAgentSkill(projectId, agentId, repository, skill)
    : desktop().workspaceInstallSkill(projectId, repository, skill);

export const uninstallTargetSkill = async (
  { projectId, agentId }: SkillTarget,
  skill: string,
): Promise<SkillCommandResult> =>
  agentId
    ? desktop().workspaceUninstallSubAgentSkill(projectId, agentId, skill)
    : desktop().workspaceUninstallSkill(projectId, skill);

/** The text of a settings file with more variables after those it has. A later line wins over an earlier one. */
export function withVariables(text: string, values: Readonly<Record<string, string>>): string {
  const lines = Object.entries(values).map(([name, value]) => `${name}=${quoteEnvValue(value)}`);
  return [...(text ? [text.replace(/\n$/, '')] : []), ...lines].join('\n');
}

/** Keeps what a skill has to know, where only the agent reads it. */
export async function addVariables(
  { projectId, agentId }: SkillTarget,
  values: Readonly<Record<string, string>>,
): Promise<void> {
  const api = desktop();
  if (agentId) {
    const text = await api.workspaceReadSubAgentFile(projectId, agentId, ENVIRONMENT);
    await api.workspaceWriteSubAgentFile(projectId, agentId, ENVIRONMENT, withVariables(text, values));
  } else {
    const text = await api.workspaceReadAgentFile(projectId, ENVIRONMENT);
    await api.workspaceWriteAgentFile(projectId, ENVIRONMENT, withVariables(text, values));
  }
}
