/*
 * Empties chosen sections of a project, or deletes the project whole. `SECTIONS` maps each section
 * name to a function, and `emptySections` runs the named ones in turn. `removeProject` first
 * clears what lies outside the records, then the project's own record, because the lists that lead
 * to those things are looked up through the project.
 */
import { removeApp } from './apps';
import type { Cloud } from './cloud';
import type { ProjectRow } from './rows';

/** Emptying a project section by section, and deleting it with everything that it keeps outside the records. */

type Empty = (cloud: Cloud, project: string) => unknown;

function removeAll(...kinds: string[]): Empty {
  return ({ store }, project) => {
    for (const kind of kinds) for (const { id } of store.list(kind, { project })) store.remove(id);
  };
}

/**
 * The conversations go first: their ids are known only from the task rows, which the last line
 * removes.
 */
function emptyTasks(cloud: Cloud, project: string): void {
  const { store } = cloud;
  for (const { conversation_id } of store.list('project_task', { under: project }))
    if (conversation_id) store.remove(conversation_id);
  removeAll('project_task', 'goal', 'ai_task')(cloud, project);
}

/** The conversations of apps and tasks stay, empty: the studio and the dispatcher look for them. */
function emptyConversations({ store }: Cloud, project: string): void {
  // A conversation tied to no app and no task is removed whole. The others keep their row and lose
  // their contents, metadata and date of the last message.
  for (const { id, web_app_id, project_task_id } of store.list('conversation', { under: project })) {
    if (!web_app_id && !project_task_id) {
      store.remove(id);
      continue;
    }
    for (const kind of ['message', 'step', 'artifact', 'interaction'])
      for (const row of store.list(kind, { under: id })) store.remove((row as { id: string }).id);
    store.change('conversation', id, { metadata: {}, last_message_at: null });
  }
}

function emptyChannels({ store }: Cloud, project: string): void {
  for (const { id } of store.list('channel', { under: project })) {
    for (const kind of ['channel_message', 'step'])
      for (const row of store.list(kind, { under: id })) store.remove((row as { id: string }).id);
    store.change('channel', id, { last_message_at: null });
  }
}

const SECTIONS: Record<string, Empty> = {
  tasks: emptyTasks,
  conversations: emptyConversations,
  channels: emptyChannels,
  documents: removeAll('document', 'requirement', 'decision', 'work_item', 'label'),
  memory: removeAll('memory'),
  data: ({ databases }, project) => databases.empty(project),
};

export const SECTION_NAMES = Object.keys(SECTIONS);

/**
 * Each name must be one of `SECTION_NAMES`; an unknown one throws here, after the sections before
 * it have been emptied.
 */
export async function emptySections(cloud: Cloud, project: string, names: string[]): Promise<void> {
  for (const name of names) await SECTIONS[name]!(cloud, project);
}

export async function removeProject(cloud: Cloud, project: ProjectRow): Promise<void> {
  const { store, files, databases } = cloud;
  for (const app of store.list('app', { under: project.id })) await removeApp(cloud, app);
  for (const agent of store.list('hosted_agent', { under: project.id }))
    await cloud.repositories.remove(agent.id);
  for (const file of store.list('file', { project: project.id })) await files.remove(file);
  await databases.remove(project.id);
  for (const folder of store.list('app_folder', { where: { project_id: project.id } }))
    store.remove(folder.id);
  store.remove(project.id);
  // Chosen after the removal, so the deleted project cannot be picked again. Users who had it open
  // get the newest remaining project of the organization, or null when there is none.
  const next = store.first('project', { under: project.organization_id, order: 'newest' });
  for (const { id } of store.list('user', { where: { active_project_id: project.id } }))
    store.change('user', id, { active_project_id: next?.id ?? null });
}
