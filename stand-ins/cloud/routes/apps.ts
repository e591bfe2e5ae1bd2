/*
 * Answers the requests about apps: listing, creating, changing and deleting them, finding the
 * pages in their source, running their job and linking them to folders on a device. Handlers that
 * work on one app get its row through appOf, which settles which app the path means before
 * anything is read or changed. Rows live in the call's store, while pages and job settings are
 * read from the app's git repository at a branch or commit. App rows leave through view, which
 * keeps the manifest out of them.
 */
import { AppRecord } from '@/common/records/app';
import { AppFolder } from '@/common/records/app-folder';
import { flag, text } from '@/common/records/schema';
import { addApp, makePrimary, removeApp } from '@/stand-ins/cloud/apps';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { APP_TYPES, firstBuildPrompt, MANIFESTS } from '@/stand-ins/cloud/catalog/app-types';
import { badRequest, notFound } from '@/stand-ins/cloud/failure';
import { type FieldsSentTo, fieldsOf, initially, only, readChanges, readNew } from '@/stand-ins/cloud/fields';
import { created } from '@/stand-ins/cloud/reply';
import { gitIn, LIVE_BRANCH, WORKING_BRANCH } from '@/stand-ins/cloud/repositories';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { AppRow, AppSetupStep } from '@/stand-ins/cloud/rows';
import { findVariable } from '@/stand-ins/cloud/variables';

const APP = only(
  fieldsOf(AppRecord, { type: { required: true, from: 'app_type' }, name: { required: true } }),
  'type',
  'framework',
  'name',
  'description',
);
/**
 * Type and framework are left out, so they are set at creation and not by the PATCH route. The
 * satisfies clause stops the build if this set no longer fits what that route is declared to
 * receive.
 */
const CHANGES = only(APP, 'name', 'description') satisfies FieldsSentTo<'PATCH /apps/:appId'>;
const NEW_APP = {
  ...APP,
  manifest_id: text(),
  is_primary: flag(),
  uses_local_agent: initially(flag(), true),
  is_setup_default_env: initially(flag(), true),
};

/**
 * Drops the manifest from the row; clients ask for it at GET /apps/:app/manifest.
 */
const view = ({ manifest: _, ...app }: AppRow) => app;

/** The app that the path names; where a project stands before it, it must be that project's. */
export function appOf(call: CloudCall): AppRow {
  // The nested paths carry a project and need the stricter lookup, since the app's id alone would
  // also find an app of another project.
  const id = call.param('app');
  return call.params.project ? call.needBelow('app', call.project, id) : call.need('app', id);
}

function list(call: CloudCall) {
  // The project may come under either of two query names. With neither, the list spans the
  // projects of all the caller's organizations.
  const projects = call.asked('project', 'projectId')
    ? [call.project]
    : call.organizations.flatMap((under) => call.store.list('project', { under }).map(({ id }) => id));
  return projects
    .flatMap((under) => call.store.list('app', { under }))
    .sort((a, b) => a.created_at.localeCompare(b.created_at))
    .map(view);
}

async function create(call: CloudCall) {
  const project = call.need('project', call.project);
  const wanted = readNew(NEW_APP, call.body);
  return created(view(await addApp(call.cloud, project, call.user.id, wanted)));
}

async function remove(call: CloudCall) {
  const app = appOf(call);
  return { deleted: true, id: app.id, leaked: await removeApp(call.cloud, app) };
}

function manifest(call: CloudCall) {
  // The prompt route goes through this lookup too, so an unknown id fails the same way on both.
  const found = MANIFESTS.find(({ id }) => id === call.param('manifest'));
  if (!found) throw notFound('manifest');
  return found;
}

/** The addresses that the app's source serves as pages. */
async function pages(call: CloudCall) {
  const app = appOf(call);
  const ref = call.asked('ref') ?? WORKING_BRANCH;
  // Without a ready repository there is nothing to ask git, so the answer is an empty list rather
  // than a failure.
  if (!call.cloud.repositories.isReady(app.id)) return { pages: [], ref };
  const folder = call.cloud.repositories.path(app.id);
  // Resolves the ref to a commit once, and the listing below uses that result. --end-of-options
  // keeps a ref that starts with a dash from being read as an option, and ^{commit} follows a tag
  // to its commit and refuses a ref that leads to none.
  const commit = await gitIn(folder, 'rev-parse', '--verify', '--end-of-options', `${ref}^{commit}`).catch(
    () => null,
  );
  if (!commit) throw notFound('version');
  // With -z git ends names with a NUL and does not quote unusual characters. The empty piece after
  // the last NUL matches no pattern in pageOf and drops out.
  const files = (await gitIn(folder, 'ls-tree', '-r', '-z', '--name-only', commit)).split('\0');
  return { pages: files.flatMap(pageOf).sort((a, b) => a.path.localeCompare(b.path)), ref };
}

/**
 * Gives a list of one or none, so that flatMap in pages both maps and filters.
 */
function pageOf(file: string): { path: string; file: string }[] {
  const routed = /^(?:src\/)?app\/(?:(.*)\/)?page\.(?:tsx|ts|jsx|js|mdx)$/.exec(file);
  const named = /^(?:src\/)?pages\/(?!api\/|_)(.*?)(?:\/?index)?\.(?:tsx|ts|jsx|js|mdx)$/.exec(file);
  const plain = /^(?:public\/)?(.*?)(?:index)?\.html$/.exec(file);
  const found = routed ?? named ?? plain;
  if (!found) return [];
  // Folders that start with ( or @ group routes or name slots in Next.js and are not part of the
  // address. Dynamic parts stay as written: app/blog/[id]/page.tsx gives /blog/[id]. With no
  // segments left the path is /.
  const segments = (found[1] ?? '').split('/').filter((segment) => segment && !/^[(@]/.test(segment));
  return [{ path: `/${segments.join('/')}`, file }];
}

/** Calls the app's job with the job's own secret, which never leaves the server. */
async function runJob(call: CloudCall) {
  const app = appOf(call);
  const result = await callJob(call, app);
  // A job that is unreachable or answers with an error comes back as a result too, so the record
  // shows failed runs as well as good ones.
  const lastTriggeredByBrimlet = {
    at: call.store.now(),
    ok: result.ok,
    status: result.status ?? null,
    error: result.error ?? null,
  };
  // The job may have taken up to a minute, so the config is read again here. Spreading the one
  // from before the call would undo changes made meanwhile.
  const { config } = call.store.get('app', app.id) ?? app;
  call.store.change('app', app.id, { config: { ...config, lastTriggeredByBrimlet } });
  return result;
}

interface JobResult {
  ok: boolean;
  status?: number;
  error?: string;
}

async function callJob(call: CloudCall, app: AppRow): Promise<JobResult> {
  // Production wins over preview. The branch and the secret below follow the same choice, so
  // address, settings and secret belong to one environment.
  const address = app.production_url ?? app.preview_url;
  if (!address)
    return { ok: false, error: 'This app is not published yet. Publish it and run the job again.' };
  const folder = call.cloud.repositories.path(app.id);
  const branch = app.production_url ? LIVE_BRANCH : WORKING_BRANCH;
  // Reads the file as committed on the branch. If git cannot show it, the empty object leads to
  // the answer that no job is named.
  const settings = await gitIn(folder, 'show', `${branch}:vercel.json`).catch(() => '{}');
  // Only the first cron entry is run; further ones are ignored.
  const path = (JSON.parse(settings) as { crons?: { path?: string }[] }).crons?.[0]?.path;
  if (!path) return { ok: false, error: 'The file vercel.json names no job.' };
  const secret = findVariable(call.store, app.id, 'CRON_SECRET')?.values;
  const target = app.production_url ? 'production' : 'preview';
  try {
    const answer = await fetch(new URL(path, address), {
      headers: { authorization: `Bearer ${secret?.[target] ?? ''}` },
      signal: AbortSignal.timeout(60_000),
    });
    const { ok, status } = answer;
    // fetch does not reject on an error status, so ok has to be looked at: a 500 gives ok false,
    // status 500 and a message with that number.
    return ok ? { ok, status } : { ok, status, error: `The job answered ${status}.` };
  } catch {
    return { ok: false, error: 'The job could not be reached.' };
  }
}

/**
 * The steps are worked out from the row at each request and not stored, so a step turns to done as
 * soon as deployment_status is live. An app that is not deployable has none.
 */
function setupSteps(app: AppRow): AppSetupStep[] {
  if (!app.deployable) return [];
  return [
    {
      id: 'publish',
      title: 'Publish the app',
      description: 'People can use it once it is online.',
      status: app.deployment_status === 'live' ? 'done' : 'todo',
      verifiable: true,
      ...(app.production_url && { url: app.production_url }),
    },
  ];
}

/**
 * Verifying means working the steps out again and returning the one named. For an app that is not
 * deployable, any step is therefore not found.
 */
function verifySetup(call: CloudCall) {
  const step = setupSteps(appOf(call)).find(({ id }) => id === call.param('step'));
  if (!step) throw notFound('step');
  return step;
}

function folders(call: CloudCall) {
  const { device } = call.who;
  // Folder links belong to a device, so a caller without one gets an empty list.
  if (!device) return [];
  const project = call.asked('project', 'projectId') ? call.project : undefined;
  const where = { project_id: project, web_app_id: call.asked('webAppId') };
  return call.store.list('app_folder', { under: device.id, where });
}

const FOLDER = fieldsOf(AppFolder, {
  local_path: { required: true },
  exists: 'ours',
  has_source: 'ours',
});

function linkFolder(call: CloudCall) {
  const { id: device_id } = call.device;
  const project_id = call.project;
  const { web_app_id, local_path } = readNew(FOLDER, call.body);
  // The app has to belong to the same project, or the link would join two unrelated records.
  if (web_app_id) call.needBelow('app', project_id, web_app_id);
  // A device has one link for an app, or one for a project as a whole. The explicit null keeps the
  // two apart: linking the project must not overwrite the link of an app inside it.
  const where = web_app_id ? { web_app_id } : { web_app_id: null, project_id };
  const known = call.store.first('app_folder', { under: device_id, where });
  const row = { project_id, web_app_id, device_id, local_path };
  // Linking again moves the existing link to the new local_path instead of adding a second one.
  return known
    ? call.store.change('app_folder', known.id, row)
    : created(call.store.insert('app_folder', device_id, row));
}

function unlinkFolder(call: CloudCall) {
  const [id, web_app_id] = [call.asked('id'), call.asked('webAppId')];
  // Without this check the filter below would name neither a folder nor an app. The search also
  // stays within the calling device, and finding nothing is no failure: deleted is then 0.
  if (!id && !web_app_id) throw badRequest('Name the folder or the app to unlink.');
  const found = call.store.list('app_folder', { under: call.device.id, where: { id, web_app_id } });
  for (const folder of found) call.store.remove(folder.id);
  return { deleted: found.length };
}

export const cloudAppRoutes: CloudRoutes = {
  'GET /apps': list,
  'POST /apps': create,
  'POST /projects/:project/web-apps': create,
  'GET /apps/:app': (call) => view(appOf(call)),
  'GET /projects/:project/web-apps/:app': (call) => view(appOf(call)),
  'PATCH /apps/:app': (call) => {
    // The body is read before the app is looked up, so an unreadable change fails first.
    const changes = readChanges(CHANGES, call.body);
    return view(call.store.change('app', appOf(call).id, changes));
  },
  'DELETE /apps/:app': remove,
  'POST /apps/:app/primary': (call) => view(makePrimary(call.cloud, appOf(call))),
  'GET /projects/:project/web-apps/:app/pages': pages,
  'GET /app-types': () => ({ appTypes: APP_TYPES }),
  'GET /manifests': () => ({ manifests: MANIFESTS }),
  'GET /manifests/:manifest': manifest,
  'GET /manifests/:manifest/prompt': (call) => ({
    prompt: firstBuildPrompt(manifest(call), call.asked('userPrompt')),
  }),
  'GET /apps/:app/manifest': (call) => ({ manifest: appOf(call).manifest }),
  'POST /apps/:app/run': runJob,
  'POST /apps/:app/config': (call) => {
    const app = appOf(call);
    // The merge is shallow: {a: 1, b: 2} with a body of {b: 3} gives {a: 1, b: 3}. A nested object
    // is replaced whole, and a key that the body leaves out stays.
    return view(call.store.change('app', app.id, { config: { ...app.config, ...call.body } }));
  },
  'GET /apps/:app/setup': (call) => ({ steps: setupSteps(appOf(call)) }),
  'POST /apps/:app/setup/:step/verify': verifySetup,
  'GET /app-folders': folders,
  'PUT /app-folders': linkFolder,
  'DELETE /app-folders': unlinkFolder,
};
