import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { WorkspaceSubAgent } from '@/common/channels/workspace';
import { isRecord } from '@/common/daemon/json.pure';
import { readJsonFile } from '@/system/json-file';
import { below, workspaceProjectFolder } from './agent-files';

const agentsFolder = (projectId: string) => join(workspaceProjectFolder(projectId), 'agents');

export const subAgentFolder = (projectId: string, agentId: string) => below(agentsFolder(projectId), agentId);

/** The specialists of a project, the newest first. A folder without a readable record is none. */
export async function listSubAgents(projectId: string): Promise<WorkspaceSubAgent[]> {
  const folder = agentsFolder(projectId);
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const records = await Promise.all(
    entries
      .filter((entry) => entry.isDirectory())
      .map(({ name }) => readJsonFile<WorkspaceSubAgent>(join(folder, name, 'config.json'))),
  );
  return records
    .filter((record) => isRecord(record))
    .map(applySubAgentDefaults)
    .sort((a, b) => String(b.createdAt).localeCompare(String(a.createdAt)));
}

/** Records of early versions lack some fields. */
const applySubAgentDefaults = (record: WorkspaceSubAgent): WorkspaceSubAgent => ({
  ...{ systemPrompt: '', model: '', provider: 'openrouter', localDirectory: '', imageUrl: null },
  ...record,
});
