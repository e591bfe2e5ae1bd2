import type { IncomingMessage, ServerResponse } from 'node:http';
import { isAbsolute } from 'node:path';
import { firstText } from '@/common/daemon/json.pure';
import { linkAppFolder, listAppFolders } from '@/quarn/daemon/apps/app-folder-links';
import { folderRowsOf } from '@/quarn/daemon/apps/app-folder-rows.pure';
import { appFolderOwner, workspaceIsEmpty } from '@/quarn/daemon/apps/app-workspace';
import { ensureDependencies, type InstallResult, missingProgram } from '@/quarn/daemon/apps/dev-installs';
import { makeAgentFolder, makeAppFolder, proposeAppFolder } from '@/quarn/daemon/apps/new-app-folder';
import { ensureProjectFolder } from '@/quarn/daemon/apps/project-folder';
import { ensureAgentDocs } from '@/quarn/daemon/context/agent-docs';
import { readFields } from '@/quarn/daemon/server/read-body';
import { pickQuery, refuseUnreadableBody, relay } from '@/quarn/daemon/server/relay';
import { relayUpstream, sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import { fillAppFolder } from '@/quarn/daemon/shipping/tracked-sync';
import { passAppHere } from './apps';
import { ownProject, passFolder, passScope } from './record-scope';

type Answer = (request: IncomingMessage, response: ServerResponse, context: RouteContext) => Promise<unknown>;

/** Where projects, apps and agents lie on this computer, and how a new app's folder is made ready. */
export const handleAppFolders: RouteHandler = async (request, response, context) => {
  const { method, segments } = context;
  const [family, ...rest] = segments;
  if (family !== 'app-folders') return false;
  const answer = OWN[[method, ...rest].join(' ')] ?? RECORDS[method];
  if (!answer) return false;
  await answer(request, response, context);
  return true;
};

async function projectFolder(_: IncomingMessage, response: ServerResponse, context: RouteContext) {
  const [projectId, projectName] = ask(context, 'projectId', 'projectName');
  if (!projectId) return sendError(response, 'bad_request', 'projectId is required.');
  if (!(await passScope(response, context, projectId))) return;
  const folder = await ensureProjectFolder(context, projectId, projectName);
  if (!folder.ok) return refuse(response, folder);
  sendData(response, { path: folder.path, created: folder.created });
}

async function agentFolder(_: IncomingMessage, response: ServerResponse, context: RouteContext) {
  const [projectId, agentId, agentName, projectName] = ask(
    context,
    'projectId',
    'agentId',
    'agentName',
    'projectName',
  );
  if (!projectId || !agentId) {
    return sendError(response, 'bad_request', 'projectId and agentId are required.');
  }
  const folder = await makeAgentFolder(context, { projectId, projectName, agentId, agentName });
  if (!folder.ok) return refuse(response, folder);
  const { path, created } = folder;
  // Read each time: a workspace whose files could not be fetched is still to be filled.
  sendData(response, { path, created, empty: workspaceIsEmpty(path) });
}

async function defaultFolder(_: IncomingMessage, response: ServerResponse, context: RouteContext) {
  const [projectId, webAppId, appName, projectName] = ask(
    context,
    'projectId',
    'webAppId',
    'appName',
    'projectName',
  );
  if (!projectId || !webAppId) return refuseUnnamed(response);
  const proposal = await proposeAppFolder(context, { projectId, projectName, webAppId, appName });
  if (!proposal.ok) return refuse(response, proposal);
  const { path, state } = proposal.target;
  const reason = proposal.target.state === 'occupied' ? proposal.target.reason : undefined;
  sendData(response, { path, state, usable: state !== 'occupied', ...(reason && { reason }) });
}

async function prepare(request: IncomingMessage, response: ServerResponse, context: RouteContext) {
  if (await refuseUnreadableBody(request, response)) return;
  const body = await readFields(request);
  const [projectId, webAppId] = [firstText(body.projectId), firstText(body.webAppId)];
  if (!projectId || !webAppId) return refuseUnnamed(response);
  const localPath = firstText(body.localPath);
  if (!(await passFolder(response, context, localPath))) return;
  const app = {
    projectId,
    projectName: firstText(body.projectName),
    webAppId,
    appName: firstText(body.appName),
  };
  const made = await makeAppFolder(context, app, { localPath, adopt: body.adoptExisting === true });
  if (!made.ok) return refuse(response, made);

  const { path, created, projectName } = made;
  const link = { projectId, webAppId, localPath: path };
  const linked = await linkAppFolder(context.upstream, link);
  if (!linked.ok) return relayUpstream(response, linked);
  const docs = await ensureAgentDocs(context.upstream, { ...link, projectName });
  sendData(response, { localPath: path, created, isDefault: !localPath, folder: linked.data, docs });
}

async function seed(request: IncomingMessage, response: ServerResponse, context: RouteContext) {
  if (await refuseUnreadableBody(request, response)) return;
  const body = await readFields(request);
  const [projectId, webAppId] = [firstText(body.projectId), firstText(body.webAppId)];
  if (!projectId || !webAppId) return refuseUnnamed(response);
  const cwd = firstText(body.localPath);
  if (!cwd || !isAbsolute(cwd)) return sendError(response, 'bad_request', 'localPath is required.');
  if (appFolderOwner(cwd) !== webAppId) return refuseUnmarked(response);
  if (!(await passFolder(response, context, cwd))) return;
  try {
    const app = { projectId, webAppId, cwd };
    const filling = fillAppFolder(context, app, body.requireSource === true);
    // What came with the code may be of an older version.
    const teach = () => ensureAgentDocs(context.upstream, { projectId, webAppId, localPath: cwd });
    sendData(response, await filling.finally(teach));
  } catch (error) {
    sendError(response, 'folder_unavailable', (error as Error).message, 409);
  }
}

async function install(request: IncomingMessage, response: ServerResponse, context: RouteContext) {
  if (await refuseUnreadableBody(request, response)) return;
  const localPath = firstText((await readFields(request)).localPath);
  if (!localPath || !isAbsolute(localPath)) {
    return sendError(response, 'bad_request', 'localPath is required.');
  }
  // An install runs scripts of the folder, so only in one that Brimlet marked itself.
  if (!appFolderOwner(localPath)) return refuseUnmarked(response);
  if (!(await passFolder(response, context, localPath))) return;
  sendData(response, installAnswer(await ensureDependencies(localPath)));
}

function installAnswer({ ok, ran, tool = undefined, log = '', missingRuntime }: InstallResult) {
  if (missingRuntime) {
    const { name, site } = missingProgram(missingRuntime, tool);
    const message = `This app needs ${name}, which isn't installed on this computer. Install it from ${site} and try again.`;
    return { ok: false, message };
  }
  const message = ok ? undefined : tailLines(log, 12) || "Couldn't fetch what this app needs.";
  return { ok, ran, tool: tool ?? null, ...(message && { message }) };
}

const tailLines = (text: string, count: number): string =>
  text
    .split(/\r?\n/)
    .map((line) => line.trimEnd())
    .filter(Boolean)
    .slice(-count)
    .join('\n');

async function list(_: IncomingMessage, response: ServerResponse, context: RouteContext) {
  const { upstream, query } = context;
  const { project = ownProject(context), webAppId } = pickQuery(query, 'project', 'webAppId');
  // An app may be one of another project that the caller can reach.
  const isAppAlone = webAppId !== undefined && !query.has('project');
  if (isAppAlone && !(await passAppHere(response, context, webAppId))) return;
  relayUpstream(response, await listAppFolders(upstream, { webAppId, ...(!isAppAlone && { project }) }));
}

async function link(request: IncomingMessage, response: ServerResponse, context: RouteContext) {
  if (await refuseUnreadableBody(request, response)) return;
  const { localPath } = await readFields(request);
  if (await passFolder(response, context, firstText(localPath)))
    await relay(request, response, context, { path: '/app-folders' });
}

/** Only forgets where the code lies; nothing on this computer is touched. */
async function unlink(request: IncomingMessage, response: ServerResponse, context: RouteContext) {
  const query = pickQuery(context.query, 'id', 'webAppId');
  if (ownProject(context)) {
    const { data } = await context.upstream.call({ path: '/app-folders' });
    const row = folderRowsOf(data).find(
      ({ id, web_app_id }) =>
        (query.id && id === query.id) || (query.webAppId && web_app_id === query.webAppId),
    );
    if (row && !(await passScope(response, context, row.project_id as string))) return;
  }
  await relay(request, response, context, { path: '/app-folders', query });
}

const OWN: Readonly<Record<string, Answer>> = {
  'GET project': projectFolder,
  'GET agent': agentFolder,
  'GET default': defaultFolder,
  'POST install': install,
  'POST prepare': prepare,
  'POST seed': seed,
};

const RECORDS: Readonly<Record<string, Answer>> = {
  GET: list,
  PUT: link,
  DELETE: unlink,
};

const ask = ({ query }: RouteContext, ...names: string[]) =>
  names.map((name) => query.get(name)?.trim() || undefined);

const refuseUnnamed = (response: ServerResponse) =>
  sendError(response, 'bad_request', 'projectId and webAppId are required.');

const refuseUnmarked = (response: ServerResponse) =>
  sendError(response, 'folder_unavailable', "That folder isn't set up yet.", 409);

function refuse(response: ServerResponse, { message, adoptable }: { message: string; adoptable?: boolean }) {
  const details = adoptable === undefined ? undefined : { adoptable };
  sendError(response, 'folder_unavailable', message, 409, details);
}
