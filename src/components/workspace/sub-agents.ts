/**
 * The sub-agents of a project. Their records lie in the workspace on this computer; the account's cloud has a copy of
 * each, for the pages that show who worked on a task. The copy follows in the background and never holds up a change.
 */
import type { WorkspaceSubAgent } from '@/common/records/workspace-agent';
import { messageOf } from '@/common/text/error-message.pure';
import { createCoreApiSubAgent, deleteCoreApiSubAgent, updateCoreApiSubAgent } from '@/src/actions/agents';
import { uploadFileMultipart } from '@/src/actions/storage';
import { fileAsDataUrl } from '@/src/components/common/file-upload';
import { forgetEdits } from '@/src/components/common/use-entered';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useBrimletOrganizationStore } from '@/src/stores/organization';
import { useSubAgentStore } from '@/src/stores/sub-agents';
import { domainIcon } from './domains.pure';

/**
 * What a person fills in; `createSubAgent` adds the rest of the record.
 */
export type SubAgentDraft = Pick<
  WorkspaceSubAgent,
  'name' | 'domain' | 'description' | 'systemPrompt' | 'model'
>;

/**
 * Throws where there is no desktop bridge. The callers run it inside async functions or a queued
 * write, so they see a rejected promise.
 */
function workspace() {
  const desktop = desktopApi();
  if (!desktop) throw new Error('Agents are kept on your computer. Open this page in the Brimlet app.');
  return desktop;
}

const now = () => new Date().toISOString();

export const readWorkspaceAgents = async (projectId: string) => workspace().workspaceListSubAgents(projectId);

/**
 * The tail of one queue for the whole module: writes to different agents and projects wait for
 * each other as well.
 */
let lastWrite: Promise<unknown> = Promise.resolve();

/** Writes go one after another, each on what the last one left: a late answer of the cloud undoes no edit. */
function inTurn<T>(write: () => Promise<T>): Promise<T> {
  const turn = lastWrite.then(write);
  // The tail swallows a failure so that the next write still runs; the caller gets the rejection
  // through `turn`.
  lastWrite = turn.catch(() => {});
  return turn;
}

/** Null for an agent that is gone: writing its record would bring half of it back. */
function change(
  { projectId, id }: Pick<WorkspaceSubAgent, 'projectId' | 'id'>,
  changes: Partial<WorkspaceSubAgent>,
): Promise<WorkspaceSubAgent | null> {
  // Reading and saving share one turn. If only the save were queued, two changes could start from
  // the same record and the second would wipe out the first.
  return inTurn(async () => {
    const stored = await workspace().workspaceGetSubAgent(projectId, id);
    if (!stored) return null;
    // Only the named fields are replaced. With a stored name "Ranger" and changes of
    // `coreApiAgentId: 'copy-1'`, the record keeps the name and gains the id.
    const record = { ...stored, ...changes };
    await workspace().workspaceSaveSubAgent(projectId, record);
    return record;
  });
}

/** Saves what a person changed. The cloud hears of it when its copy has one of those fields. */
export async function saveWorkspaceAgent(
  agent: WorkspaceSubAgent,
  changes: Partial<WorkspaceSubAgent>,
): Promise<void> {
  // The changes go onto the stored record, not onto `agent`, which may be older than what is on
  // disk.
  const record = await change(agent, { ...changes, provider: 'openrouter', updatedAt: now() });
  if (!record) throw new Error(`${agent.name} was deleted. Create a new agent to go on.`);
  // `{ enabled: false }` alone stays on this computer, as `copyOf` has no such field; `{ name }`
  // or `{ imageUrl }` is sent on. While there is no copy yet, `updateCopy` does nothing and
  // `createCopy` catches up later.
  if (Object.keys(changes).some((field) => field !== 'enabled')) void updateCopy(record);
}

export async function createSubAgent(
  projectId: string,
  draft: SubAgentDraft,
  image: File | null,
): Promise<{ agent: WorkspaceSubAgent; imageFailed: boolean }> {
  const id = crypto.randomUUID();
  const createdAt = now();
  await workspace().workspaceInitializeSubAgent(projectId, id, draft.name, draft.domain);
  // A failed upload costs only the picture: the agent is still made, and `imageFailed` tells the
  // caller.
  const imageUrl = image
    ? await uploadImage(image).catch((failure) => {
        console.error('Failed to upload agent image:', failure);
        return null;
      })
    : null;
  // `updatedAt` starts equal to `createdAt`. `createCopy` later compares against this value to see
  // whether the agent was edited in the meantime.
  const agent: WorkspaceSubAgent = {
    ...draft,
    id,
    projectId,
    enabled: true,
    icon: domainIcon(draft.domain),
    color: draft.domain,
    category: draft.domain === 'coding' ? 'computer' : 'general',
    coreApiAgentId: null,
    createdAt,
    updatedAt: createdAt,
    syncedAt: null,
    provider: 'openrouter',
    localDirectory: `~/Brimlet/projects/${projectId}/agents/${id}`,
    imageUrl,
  };
  await inTurn(() => workspace().workspaceSaveSubAgent(projectId, agent));
  // Must come after the save: `createCopy` takes a missing record for a deleted agent and would
  // remove the new copy.
  void createCopy(agent);
  return { agent, imageFailed: image !== null && imageUrl === null };
}

export async function changeSubAgentImage(agent: WorkspaceSubAgent, image: File): Promise<void> {
  // Here a failed upload rejects before anything is saved, so the old picture stays.
  await saveWorkspaceAgent(agent, { imageUrl: await uploadImage(image) });
}

/** Removes the agent's whole folder, then its copy in the cloud. */
export async function deleteWorkspaceAgent({ projectId, id }: WorkspaceSubAgent): Promise<void> {
  // The record is read in the same turn as the deletion, so a copy id written by an earlier turn
  // is not missed.
  const stored = await inTurn(async () => {
    const record = await workspace().workspaceGetSubAgent(projectId, id);
    await workspace().workspaceDeleteSubAgent(projectId, id);
    return record;
  });
  forgetEdits(id);
  // Without an id there is no copy, or its creation is still under way; in that case `createCopy`
  // finds the record gone and deletes the copy itself.
  if (stored?.coreApiAgentId) void deleteCopy(stored.coreApiAgentId);
}

async function uploadImage(image: File): Promise<string> {
  const { url } = await uploadFileMultipart({
    file: await fileAsDataUrl(image),
    file_name: image.name,
    file_type: image.type,
    prefix: 'sub-agents',
    organization_id: useBrimletOrganizationStore.getState().id || undefined,
  });
  return url;
}

/**
 * The fields the cloud gets, for creating and updating alike. `image_url` is left out when there
 * is no picture, not sent as null.
 */
const copyOf = (agent: WorkspaceSubAgent) => ({
  name: agent.name,
  description: agent.description,
  system_prompt: agent.systemPrompt,
  model: agent.model,
  provider: 'openrouter',
  local_directory: agent.localDirectory,
  ...(agent.imageUrl ? { image_url: agent.imageUrl } : {}),
});

/**
 * Gives a rejected call the same shape as a refusal, so callers check `success` once for both.
 */
const unreachable = (failure: unknown) => ({ success: false as const, error: messageOf(failure) });

async function createCopy(agent: WorkspaceSubAgent): Promise<void> {
  const body = { project_id: agent.projectId, ...copyOf(agent) };
  const answer = await createCoreApiSubAgent(body).catch(unreachable);
  if (!answer.success) {
    console.warn('Core API sync failed for new agent:', answer.error);
    return;
  }
  // Leaves `updatedAt` alone, so a difference from `agent.updatedAt` means that the agent was
  // saved while the request ran. That newer record is then sent as an update.
  const kept = await change(agent, { coreApiAgentId: answer.data.id, syncedAt: now() });
  if (!kept) await deleteCopy(answer.data.id);
  else if (kept.updatedAt !== agent.updatedAt) await updateCopy(kept);
  else useSubAgentStore.getState().clearAgents();
}

async function updateCopy(agent: WorkspaceSubAgent): Promise<void> {
  if (!agent.coreApiAgentId) return;
  const answer = await updateCoreApiSubAgent(agent.coreApiAgentId, copyOf(agent)).catch(unreachable);
  if (!answer.success) {
    console.warn('Core API update sync failed:', answer.error);
    return;
  }
  // Marks only the time of the sync. Edits made while the request ran stay, because `change`
  // starts from the stored record.
  await change(agent, { syncedAt: now() });
  useSubAgentStore.getState().clearAgents();
}

async function deleteCopy(copyId: string): Promise<void> {
  // A failure is only logged and not tried again; the local record is already gone by then.
  const answer = await deleteCoreApiSubAgent(copyId).catch(unreachable);
  if (answer.success) useSubAgentStore.getState().clearAgents();
  else console.warn('Core API delete sync failed:', answer.error);
}
