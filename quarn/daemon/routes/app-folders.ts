/*
 * Ties apps, projects and agents to folders on this computer. The handlers read ids and paths from
 * the query or the sent body, throw a Refusal when a required one is missing, and leave the work
 * on disk to the modules under apps. For an app, prepare makes the folder, links it in the cloud
 * and writes the agents' docs; seed then fills it with code and install fetches its packages. Seed
 * and install refuse a folder for which appFolderOwner names no owner. A folder that can't be
 * made, or isn't marked, is answered with 409 and the code folder_unavailable.
 */
import type { ServerResponse } from 'node:http';
import { isAbsolute, resolve } from 'node:path';
import { firstText } from '@/common/daemon/json.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { linkAppFolder, linkedAppFolder, listAppFolders } from '@/quarn/daemon/apps/app-folder-links';
import { appFolderOwner, releaseAppFolder, workspaceIsEmpty } from '@/quarn/daemon/apps/app-workspace';
import { ensureDependencies, type InstallResult, missingProgram } from '@/quarn/daemon/apps/dev-installs';
import { endedSince, getBegunDevServer, stopDevServer } from '@/quarn/daemon/apps/dev-servers';
import {
  makeAgentFolder,
  makeAppFolder,
  proposeAppFolder,
  whyTaken,
} from '@/quarn/daemon/apps/new-app-folder';
import { ensureProjectFolder } from '@/quarn/daemon/apps/project-folder';
import { ensureAgentDocs } from '@/quarn/daemon/context/agent-docs';
import { ownProject, passFolder } from '@/quarn/daemon/server/record-scope';
import { pickQuery, relay, relayed, sentFields } from '@/quarn/daemon/server/relay';
import { Refusal, relayUpstream, sendData, sendError } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { fillAppFolder } from '@/quarn/daemon/shipping/tracked-sync';

/** Where projects, apps and agents lie on this computer, and how a new app's folder is made ready. */
export const appFolderRoutes = routes({
  'GET /app-folders': list,
  'PUT /app-folders': link,
  // Only forgets where the code lies; nothing on this computer is touched.
  'DELETE /app-folders': relayed('id', 'webAppId'),
  'GET /app-folders/project': projectFolder,
  'GET /app-folders/agent': agentFolder,
  'GET /app-folders/default': defaultFolder,
  'POST /app-folders/prepare': prepare,
  'POST /app-folders/seed': seed,
  'POST /app-folders/install': install,
});

async function projectFolder(call: Call<'GET /app-folders/project'>): Promise<void> {
  const { response } = call;
  // Just the id is required; a missing name goes on as undefined.
  const [projectId, projectName] = ask(call, 'projectId', 'projectName');
  if (!projectId) throw new Refusal('projectId is required.');
  const folder = await ensureProjectFolder(call.daemon, projectId, projectName);
  if (!folder.ok) return refuse(response, folder);
  sendData(response, { path: folder.path, created: folder.created });
}

async function agentFolder(call: Call<'GET /app-folders/agent'>): Promise<void> {
  const { response } = call;
  const [projectId, agentId, agentName, projectName] = ask(
    call,
    'projectId',
    'agentId',
    'agentName',
    'projectName',
  );
  if (!projectId || !agentId) {
    throw new Refusal('projectId and agentId are required.');
  }
  const folder = await makeAgentFolder(call.daemon, { projectId, projectName, agentId, agentName });
  if (!folder.ok) return refuse(response, folder);
  const { path, created } = folder;
  // Read each time: a workspace whose files could not be fetched is still to be filled.
  sendData(response, { path, created, empty: workspaceIsEmpty(path) });
}

async function defaultFolder(call: Call<'GET /app-folders/default'>): Promise<void> {
  const { response } = call;
  const [projectId, webAppId, appName, projectName] = ask(
    call,
    'projectId',
    'webAppId',
    'appName',
    'projectName',
  );
  if (!projectId || !webAppId) throw unnamed();
  const proposal = await proposeAppFolder(call.daemon, { projectId, projectName, webAppId, appName });
  if (!proposal.ok) return refuse(response, proposal);
  const { path, state } = proposal.target;
  // The state is read again through proposal.target because the check on that property is what
  // narrows the type to the variant that has a reason.
  const reason = proposal.target.state === 'occupied' ? proposal.target.reason : undefined;
  // States other than 'occupied' count as usable. The reason is left out of the answer, not sent
  // empty, when there is none.
  sendData(response, { path, state, usable: state !== 'occupied', ...(reason && { reason }) });
}

async function prepare(call: Call<'POST /app-folders/prepare'>): Promise<void> {
  const { response, upstream } = call;
  const body = await sentFields(call);
  const [projectId, webAppId] = [firstText(body.projectId), firstText(body.webAppId)];
  if (!projectId || !webAppId) throw unnamed();
  const chosen = firstText(body.localPath);
  // A false here ends the request before anything is made or linked.
  if (!(await passFolder(call, chosen))) return;
  // Whoever only wants it to be there leaves it where its owner has put it.
  const before = await linkedAppFolder(upstream, projectId, webAppId);
  // A folder named in the request wins over the linked one. With neither, localPath stays
  // undefined and makeAppFolder has to find the place.
  const localPath = chosen ?? before;
  const app = {
    projectId,
    projectName: firstText(body.projectName),
    webAppId,
    appName: firstText(body.appName),
  };
  // Adopting a folder that exists needs a literal true; a string "true" or a 1 counts as no.
  const made = await makeAppFolder(call.daemon, app, { localPath, adopt: body.adoptExisting === true });
  if (!made.ok) return refuse(response, made);

  const { path, created, projectName } = made;
  const link = { projectId, webAppId, localPath: path };
  // The link is written once the folder is there. If the cloud refuses it, its answer is passed on
  // and the steps below are skipped, so the earlier folder stays marked and its server keeps
  // running.
  const linked = await linkAppFolder(upstream, link);
  if (!linked.ok) return relayUpstream(response, linked);
  // Both paths are resolved first, so that another spelling of the same place, such as /a/shop/
  // for /a/shop, doesn't release the folder that was just linked.
  if (before && resolve(before) !== resolve(path)) releaseAppFolder(before);
  // What runs is the code of the folder that it had before, and how that ended says nothing of the new one.
  const server = getBegunDevServer(webAppId) ?? endedSince(webAppId, 0);
  // A server that already runs in the new folder is left alone.
  if (server && server.cwd !== path) await stopDevServer(webAppId);
  const docs = await ensureAgentDocs(upstream, { ...link, projectName });
  // isDefault says that the request named no folder; it is also true when the path came from an
  // earlier link.
  sendData(response, { localPath: path, created, isDefault: !chosen, folder: linked.data, docs });
}

async function seed(call: Call<'POST /app-folders/seed'>): Promise<void> {
  const { response, upstream } = call;
  const body = await sentFields(call);
  const [projectId, webAppId] = [firstText(body.projectId), firstText(body.webAppId)];
  if (!projectId || !webAppId) throw unnamed();
  const cwd = firstText(body.localPath);
  if (!cwd || !isAbsolute(cwd)) throw new Refusal('localPath is required.');
  // The mark must name this very app, which is stricter than in install, where a mark of some app
  // is enough: code of one app must not be written over that of another.
  if (appFolderOwner(cwd) !== webAppId) throw unmarked();
  if (!(await passFolder(call, cwd))) return;
  try {
    const app = { projectId, webAppId, cwd };
    // Not awaited yet, so that the docs step can be hung on its end, whether that is good or bad.
    const filling = fillAppFolder(call, app, body.requireSource === true);
    // What came with the code may be of an older version.
    const teach = () => ensureAgentDocs(upstream, { projectId, webAppId, localPath: cwd });
    // The answer is what the filling gave; the result of teach is dropped. Teach runs after a
    // failed filling too, and an error of its own would take the place of the filling's outcome
    // and end in the catch below.
    sendData(response, await filling.finally(teach));
  } catch (error) {
    sendError(response, 'folder_unavailable', messageOf(error), 409);
  }
}

async function install(call: Call<'POST /app-folders/install'>): Promise<void> {
  const { response } = call;
  const body = await sentFields(call);
  const localPath = firstText(body.localPath);
  if (!localPath || !isAbsolute(localPath)) {
    throw new Refusal('localPath is required.');
  }
  // An install runs scripts of the folder, so only in one that Brimlet marked itself.
  if (!appFolderOwner(localPath)) throw unmarked();
  if (!(await passFolder(call, localPath))) return;
  // An install that fails is still a normal answer, with ok: false and a message in it, not an
  // error status.
  sendData(response, installAnswer(await ensureDependencies(localPath)));
}

function installAnswer({ ok, ran, tool = undefined, log = '', missingRuntime }: InstallResult) {
  // Comes first because a missing program explains the failure better than the log does; this
  // answer has no ran or tool.
  if (missingRuntime) {
    const { name, site } = missingProgram(missingRuntime, tool);
    const message = `This app needs ${name}, which isn't installed on this computer. Install it from ${site} and try again.`;
    return { ok: false, message };
  }
  // The last twelve lines with text are shown. An empty log gives an empty string, which || turns
  // into the general sentence.
  const message = ok ? undefined : tailLines(log, 12) || "Couldn't fetch what this app needs.";
  // null keeps the tool key in the JSON, where undefined would drop it.
  return { ok, ran, tool: tool ?? null, ...(message && { message }) };
}

/**
 * Blank lines are dropped before the cut, so count means lines with text: "a\r\n\r\nb \n" with a
 * count of 1 gives "b", not an empty line.
 */
const tailLines = (text: string, count: number): string =>
  text
    .split(/\r?\n/)
    .map((line) => line.trimEnd())
    .filter(Boolean)
    .slice(-count)
    .join('\n');

async function list(call: Call<'GET /app-folders'>): Promise<void> {
  const { response, upstream, query } = call;
  const { project = ownProject(call), webAppId } = pickQuery(query, 'project', 'webAppId');
  // An app may be one of another project that the caller can reach.
  const isAppAlone = webAppId !== undefined && !query.has('project');
  // With ?webAppId=a alone the project is left out; with ?webAppId=a&project=p both are sent; with
  // neither, the caller's own project is the filter.
  relayUpstream(response, await listAppFolders(upstream, { webAppId, ...(!isAppAlone && { project }) }));
}

async function link(call: Call<'PUT /app-folders'>): Promise<void> {
  const body = await sentFields(call);
  const [folder, appId] = [firstText(body.localPath), firstText(body.webAppId)];
  if (!(await passFolder(call, folder))) return;
  // The check needs both the folder and the app. When one is missing the request goes to the cloud
  // as it came.
  const taken = folder && appId ? await whyTaken(call, folder, appId, true) : undefined;
  if (taken) refuse(call.response, taken);
  else await relay(call);
}

/**
 * Missing, empty and blank values all become undefined, so the callers need one test. The results
 * keep the order of the names, on which the destructuring at the callers relies.
 */
const ask = ({ query }: Call, ...names: string[]) =>
  names.map((name) => query.get(name)?.trim() || undefined);

const unnamed = () => new Refusal('projectId and webAppId are required.');
const unmarked = () => new Refusal("That folder isn't set up yet.", 409, 'folder_unavailable');

/**
 * adoptable: false is told as well; just an undefined one leaves the details out.
 */
function refuse(response: ServerResponse, { message, adoptable }: { message: string; adoptable?: boolean }) {
  const details = adoptable === undefined ? undefined : { adoptable };
  sendError(response, 'folder_unavailable', message, 409, details);
}
