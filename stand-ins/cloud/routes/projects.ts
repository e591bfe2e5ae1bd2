/*
 * Lists, creates, changes, resets and deletes projects. Reading and writing rows happens here
 * directly, whereas opening a project, emptying its sections and removing it are handed to helpers
 * that do the wider work. One table of fields, `PROJECT`, serves both creation and change.
 */
import { Project as ProjectRecord } from '@/common/records/project';
import { flag, text } from '@/common/records/schema';
import { openProject } from '@/stand-ins/cloud/accounts';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { badRequest } from '@/stand-ins/cloud/failure';
import { fieldsOf, readChanges, readNew } from '@/stand-ins/cloud/fields';
import { emptySections, removeProject, SECTION_NAMES } from '@/stand-ins/cloud/project-removal';
import { created } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { ProjectRow } from '@/stand-ins/cloud/rows';

/**
 * Both `readNew` in `create` and `readChanges` in `change` use this table, so an edit here has to
 * suit both.
 */
const PROJECT = {
  ...fieldsOf(ProjectRecord, {
    name: { required: true },
    project_type: { initial: 'web', fixed: true },
    is_enable_cloud: { initial: true, fixed: true },
    organization_id: 'ours',
    user_id: 'ours',
  }),
  is_operation_task: { ...flag(), fixed: true },
};

function allProjects(call: CloudCall): ProjectRow[] {
  const { limit, offset } = call.window(500);
  const name = call.asked('search');
  // Each organization is queried separately, so the joined list is in no overall order. It must be
  // sorted before it is cut, or a page would depend on the order of the organizations. With offset
  // 2 and limit 2, the third and fourth newest of all are returned.
  const projects = call.organizations.flatMap((organization) =>
    call.store.list('project', { under: organization, where: { name: name ? { found: name } : undefined } }),
  );
  projects.sort((a, b) => b.created_at.localeCompare(a.created_at));
  return projects.slice(offset, offset + limit);
}

function projectsOf(call: CloudCall) {
  const { id } = call.need('organization', call.param('organization'));
  const name = call.asked('search');
  // The count and the page share this query, so the total stays in step with the search filter.
  const query = { under: id, where: { name: name ? { found: name } : undefined } };
  return call.paged(50, call.store.count('project', query), (window) =>
    call.store.list('project', { ...query, ...window, order: 'newest' }),
  );
}

function create(call: CloudCall) {
  // Read on its own, ahead of the project's fields, because it decides where the project is
  // opened. If it is missing, the user's active organization is taken, and if there is none
  // either, the call is refused.
  const { organization_id } = readNew({ organization_id: text() }, call.body);
  const organization = organization_id ?? call.user.active_organization_id;
  if (!organization) throw badRequest('Choose the organization of the new project.');
  const fields = readNew(PROJECT, call.body);
  return created(openProject(call.store, call.user.id, call.need('organization', organization).id, fields));
}

function change(call: CloudCall) {
  const changes = readChanges(PROJECT, call.body);
  // The settings page clears a default with an empty text.
  if (changes.default_provider === '') changes.default_provider = null;
  if (changes.default_model === '') changes.default_model = null;
  return call.store.change('project', call.project, changes);
}

async function remove(call: CloudCall) {
  // Fetched first, since the removal needs the whole row and the reply still names its id
  // afterwards.
  const project = call.need('project', call.project);
  await removeProject(call.cloud, project);
  return { deleted: true, id: project.id };
}

/** Empties one section of the project, or all of them. Apps always stay. */
async function reset(call: CloudCall) {
  const section = call.asked('section');
  // A wrong name is refused before anything is emptied. It must not fall through to the case
  // without a name, which empties every section.
  if (section && !SECTION_NAMES.includes(section))
    throw badRequest(`There is no section "${section}" to reset.`);
  // The reply repeats this list, so a caller that named no section learns which ones were emptied.
  const chosen = section ? [section] : SECTION_NAMES;
  await emptySections(call.cloud, call.project, chosen);
  return { reset: chosen };
}

export const cloudProjectRoutes: CloudRoutes = {
  'GET /projects': allProjects,
  'GET /organizations/:organization/projects': projectsOf,
  'POST /projects': create,
  'GET /projects/:project': (call) => call.need('project', call.project),
  'PATCH /projects/:project': change,
  'DELETE /projects/:project': remove,
  'POST /projects/:project/reset': reset,
};
