/*
 * Answers the requests about a project's creative folders: finding one by name, listing them,
 * choosing one, and starting or stopping its preview. Each handler checks its input and throws a
 * `Refusal` where something is missing or unknown, then leaves the work to the workspace registry
 * or the preview servers. Handlers that take a folder from the request also put it to `passFolder`
 * before anything touches it, and end quietly when that says no.
 */
import { existsSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import { textOf } from '@/common/daemon/json.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { startPreview, stopPreview } from '@/quarn/creative/preview-servers';
import { isWorkspaceKind } from '@/quarn/creative/workspace-paths';
import {
  findWorkspace,
  getWorkspace,
  listWorkspaces,
  registerWorkspace,
  takeFolder,
} from '@/quarn/creative/workspace-registry';
import { passFolder } from '@/quarn/daemon/server/record-scope';
import { sentFields } from '@/quarn/daemon/server/relay';
import { Refusal, sendData, sendError } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';

/** The folders of a project in which videos are made, and the servers that show them. */
export const creativeRoutes = routes({
  'GET /creative/workspaces/resolve': resolveMention,
  'GET /projects/:projectId/creative/workspaces': list,
  'GET /projects/:projectId/creative/workspace': show,
  'PUT /projects/:projectId/creative/workspace': choose,
  'POST /projects/:projectId/creative/preview': preview,
  'POST /projects/:projectId/creative/preview/stop': stop,
});

/** Which folder a message means that speaks of a workspace by its name. */
async function resolveMention({
  response,
  query,
  upstream,
}: Call<'GET /creative/workspaces/resolve'>): Promise<void> {
  // Trimmed first, so a name of nothing but blanks counts as missing and isn't searched for.
  const [projectId, mention] = [query.get('project')?.trim(), query.get('mention')?.trim()];
  if (!projectId || !mention) throw new Refusal('Name a project and a workspace.');
  const workspace = await findWorkspace(upstream, projectId, mention);
  // A 404, unlike the refusal above, tells the caller that the request was sound but nothing fits.
  if (!workspace) throw new Refusal(`This project has no workspace “${mention}” on this computer.`, 404);
  sendData(response, { workspace });
}

async function list({
  response,
  query,
  upstream,
  projectId,
}: Call<'GET /projects/:projectId/creative/workspaces'>): Promise<void> {
  // An empty `kind` means the same as none: the workspaces are not narrowed to one kind.
  const found = await listWorkspaces(upstream, projectId, query.get('kind') || undefined);
  // No result means that loading failed. A project without workspaces still gets an object, with
  // an empty list inside.
  if (found) sendData(response, found);
  else sendError(response, 'upstream_error', "Couldn't load your workspaces.", 502);
}

async function show({
  response,
  query,
  projectId,
}: Call<'GET /projects/:projectId/creative/workspace'>): Promise<void> {
  const kind = query.get('kind');
  // A missing kind arrives as null and is refused here as well; there is no default.
  if (!isWorkspaceKind(kind)) throw new Refusal('Unknown workspace kind.');
  sendData(response, await getWorkspace(projectId, kind));
}

/**
 * The order matters: the input is checked, the folder is passed, then taken on disk, and only then
 * registered. A folder that can't be taken is therefore never registered.
 */
async function choose(call: Call<'PUT /projects/:projectId/creative/workspace'>): Promise<void> {
  const { response, upstream, projectId } = call;
  const fields = await sentFields(call);
  const { kind, path, name } = fields;
  const folder = textOf(path)?.trim();
  if (!isWorkspaceKind(kind)) throw new Refusal('Unknown workspace kind.');
  // A relative path such as `films` would depend on the folder the daemon happens to run in.
  if (!folder || !isAbsolute(folder)) throw new Refusal('Choose a folder.');
  if (!(await passFolder(call, folder))) return;
  try {
    await takeFolder(projectId, kind, folder);
  } catch (error) {
    // What `takeFolder` throws is meant to be read by the person choosing, so its message becomes
    // the refusal. The fixed sentence serves only when the error has no message.
    throw new Refusal(messageOf(error) || "Couldn't use that folder.");
  }
  const given = textOf(name)?.trim();
  // A blank name is left out altogether, so the registry can tell "no name" from a given one: `
  // Summer ` is passed as `Summer`, while three blanks add no `name` at all.
  const workspace = { projectId, kind, localPath: folder, ...(given && { name: given }) };
  sendData(response, await registerWorkspace(upstream, workspace));
}

async function preview(call: Call<'POST /projects/:projectId/creative/preview'>): Promise<void> {
  const { response } = call;
  const fields = await sentFields(call);
  const { kind, workspacePath: named } = fields;
  const workspacePath = textOf(named);
  if (!isWorkspaceKind(kind) || !workspacePath) throw new Refusal('A workspace is required.');
  if (!(await passFolder(call, workspacePath))) return;
  // Checked only once the folder is passed, and before a server is started in it.
  if (!existsSync(workspacePath)) throw new Refusal('That folder no longer exists.');
  // `reused` is true when a server for this kind and folder was already there or on its way.
  const result = await startPreview({ kind, workspacePath });
  // That it doesn't come up is something its page shows, and no fault of ours.
  if (result.ok) sendData(response, { url: result.server.url, reused: result.reused });
  else sendData(response, { url: null, error: result.error, detail: result.detail });
}

/**
 * Unlike `preview`, this doesn't ask whether the folder exists: a server must still be stoppable
 * after its folder was deleted.
 */
async function stop(call: Call<'POST /projects/:projectId/creative/preview/stop'>): Promise<void> {
  const fields = await sentFields(call);
  const { kind, workspacePath } = fields;
  if (!isWorkspaceKind(kind) || typeof workspacePath !== 'string') {
    throw new Refusal('A workspace is required.');
  }
  // Stopping what doesn't run is no error; it answers `stopped: false`.
  if (await passFolder(call, workspacePath))
    sendData(call.response, { stopped: await stopPreview(kind, workspacePath) });
}
