/*
 * Adds apps to a project, removes them, and moves the role of primary app between them. Adding
 * waits for the database address first, then writes the app, its variables and its conversation in
 * one atomic step; filling the repository is started there but not awaited. Removing takes down
 * the deployments first, then the rows, and the repository last.
 */
import { findAppType, MANIFESTS } from './catalog/app-types';
import { starterFiles } from './catalog/starters';
import type { Cloud } from './cloud';
import { badRequest } from './failure';
import type { AppRow, ProjectRow } from './rows';
import { writeDefaults } from './variables';

interface NewApp {
  type: string;
  framework: string | null;
  manifest_id: string | null;
  name: string;
  description: string | null;
  is_primary: boolean | null;
  uses_local_agent: boolean;
  /** Whether it gets the variables that every app starts with. */
  is_setup_default_env: boolean;
}

/** Fills the repository in the background; a start that failed is taken up again by the next reader. */
export function prepareRepository(cloud: Cloud, app: AppRow): void {
  cloud.repositories
    .prepare(app.id, starterFiles(app.manifest.id, app.name))
    .catch((error) => console.error(`[cloud] The repository of "${app.name}" could not be made:`, error));
}

export async function addApp(
  cloud: Cloud,
  project: ProjectRow,
  user: string,
  wanted: NewApp,
): Promise<AppRow> {
  // Asked for beforehand because the atomic step runs a synchronous function, which can't wait for
  // anything.
  const database = await cloud.databases.address(project.id);
  return cloud.store.atomically(() => insertApp(cloud, project, user, wanted, database));
}

function insertApp(
  cloud: Cloud,
  project: ProjectRow,
  user: string,
  wanted: NewApp,
  database: string | null,
): AppRow {
  const { store } = cloud;
  // A manifest id that is known wins; a missing or unknown one falls back to the type.
  const stack =
    (wanted.manifest_id && findAppType(wanted.manifest_id, wanted.framework)) ||
    findAppType(wanted.type, wanted.framework);
  if (!stack) throw badRequest(`There is no kind of app named "${wanted.type}".`);
  // Counted before the insert, since afterwards the count would include the new app. With no app
  // yet, even a wanted `false` gives a primary app.
  const isPrimary = wanted.is_primary || store.count('app', { under: project.id }) === 0;
  const app = store.insert('app', project.id, {
    project_id: project.id,
    organization_id: project.organization_id,
    name: wanted.name,
    description: wanted.description,
    type: stack.type,
    framework: stack.framework || wanted.framework,
    is_primary: false,
    deployable: stack.deployable,
    uses_local_agent: wanted.uses_local_agent,
    status: 'active',
    deployment_status: 'not_deployed',
    preview_url: null,
    production_url: null,
    preview_deployment_url: null,
    production_deployment_url: null,
    screenshot_url: null,
    builder_url: null,
    preview: null,
    config: {},
    manifest: MANIFESTS.find(({ id }) => id === stack.id)!,
  });
  if (wanted.is_setup_default_env) writeDefaults(store, app.id, cloud.url, database);
  store.insert('conversation', project.id, {
    project_id: project.id,
    web_app_id: app.id,
    project_task_id: null,
    title: app.name,
    scope_type: 'app',
    scope_label: app.name,
    scope_path: null,
    status: 'open',
    archived: false,
    agent_type: null,
    metadata: {},
    user_id: user,
    last_message_at: null,
  });
  prepareRepository(cloud, app);
  // `app` was inserted with `is_primary: false`, so the changed row is returned in its place.
  // `makePrimary` clears the others before it sets this one.
  return isPrimary ? makePrimary(cloud, app) : app;
}

/** A project has one primary app: the one that is meant when a request names none. */
export function makePrimary({ store }: Cloud, app: AppRow): AppRow {
  for (const other of store.list('app', { under: app.project_id, where: { is_primary: true } }))
    store.change('app', other.id, { is_primary: false });
  return store.change('app', app.id, { is_primary: true });
}

/** Deletes the app with everything that belongs to it, and names what could not be removed. */
export async function removeApp({ store, repositories, deployer }: Cloud, app: AppRow): Promise<string[]> {
  // Comes first so that a failure here leaves the rows as they were.
  await deployer.remove(app);
  for (const folder of store.list('app_folder', { where: { web_app_id: app.id } })) store.remove(folder.id);
  store.remove(app.id);
  // Read after the removal, so the deleted app can't be its own successor. If none is left, the
  // next app added becomes primary.
  const next = store.first('app', { under: app.project_id });
  if (app.is_primary && next) store.change('app', next.id, { is_primary: true });
  // The rows are gone by now, so a failure is reported as a leftover instead of rejecting.
  return repositories.remove(app.id).then(
    () => [],
    () => ['repository'],
  );
}
