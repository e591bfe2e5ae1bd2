import { openProject } from '@/stand-ins/cloud/accounts';
import type { Call } from '@/stand-ins/cloud/call';
import { badRequest } from '@/stand-ins/cloud/failure';
import { type Fields, flag, pick, readChanges, readNew, text } from '@/stand-ins/cloud/fields';
import { created } from '@/stand-ins/cloud/reply';
import type { Routes } from '@/stand-ins/cloud/router';
import type { Project } from '@/stand-ins/cloud/rows';

const PROJECT: Fields = {
  name: text({ required: true }),
  description: text(),
  image_url: text(),
  default_provider: text(),
  default_model: text(),
};
const NEW_PROJECT: Fields = {
  ...PROJECT,
  project_type: text({ initial: 'web' }),
  is_operation_task: flag({ initial: false }),
  is_enable_cloud: flag({ initial: true }),
};

function allProjects(call: Call): Project[] {
  const { limit, offset } = call.window(500);
  const name = call.asked('search');
  const projects = call.organizations.flatMap((organization) =>
    call.store.list('project', { under: organization, where: { name: name ? { like: name } : undefined } }),
  );
  projects.sort((a, b) => b.created_at.localeCompare(a.created_at));
  return projects.slice(offset, offset + limit);
}

function projectsOf(call: Call) {
  const { id } = call.need('organization', call.param('organization'));
  const name = call.asked('search');
  const query = { under: id, where: { name: name ? { like: name } : undefined } };
  return call.paged(50, call.store.count('project', query), (window) =>
    call.store.list('project', { ...query, ...window, order: 'newest' }),
  );
}

function create(call: Call) {
  const organization = pick(call.body, 'organization_id') ?? call.user.active_organization_id;
  if (typeof organization !== 'string') throw badRequest('Choose the organization of the new project.');
  const fields = readNew(NEW_PROJECT, call.body) as Partial<Project> & { name: string };
  return created(openProject(call.store, call.user.id, call.need('organization', organization).id, fields));
}

function change(call: Call) {
  const changes: Partial<Project> = readChanges(PROJECT, call.body);
  // The settings page clears a default with an empty text.
  if (changes.default_provider === '') changes.default_provider = null;
  if (changes.default_model === '') changes.default_model = null;
  return call.store.change('project', call.project, changes);
}

function remove(call: Call) {
  const id = call.project;
  call.store.remove(id);
  return { deleted: true, id };
}

/** What a reset empties, by the name of its section. Apps always stay. */
const SECTIONS: Record<string, string[]> = {
  tasks: ['project_task', 'goal', 'ai_task'],
  conversations: ['conversation'],
  channels: ['channel_message', 'channel_step'],
  documents: ['document', 'requirement', 'decision', 'work_item', 'label'],
  memory: ['memory'],
  data: ['table_data'],
};

function reset(call: Call) {
  const project = call.project;
  const section = call.asked('section');
  if (section && !SECTIONS[section]) throw badRequest(`There is no section "${section}" to reset.`);
  const chosen = section ? [section] : Object.keys(SECTIONS);
  for (const kind of chosen.flatMap((name) => SECTIONS[name]!))
    for (const { id } of call.store.list(kind, { project })) call.store.remove(id);
  return { reset: chosen };
}

export const projectRoutes: Routes = {
  'GET /projects': allProjects,
  'GET /organizations/:organization/projects': projectsOf,
  'POST /projects': create,
  'GET /projects/:project': (call) => call.need('project', call.project),
  'PATCH /projects/:project': change,
  'DELETE /projects/:project': remove,
  'POST /projects/:project/reset': reset,
};
