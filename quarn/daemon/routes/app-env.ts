import type { IncomingMessage, ServerResponse } from 'node:http';
import { isEnvKey } from '@/common/apps/env-lines.pure';
import { isRecord, textOf } from '@/common/daemon/json.pure';
import { planFor } from '@/quarn/daemon/apps/dev-server-plan';
import { getBegunDevServer, startDevServer, stopDevServer } from '@/quarn/daemon/apps/dev-servers';
import {
  deleteAppEnv,
  ENV_WRITE_FILE,
  type EnvUpdate,
  readAppEnv,
  writeAppEnv,
} from '@/quarn/daemon/apps/env-file';
import { protectSecrets, syncCloudEnvToLocal } from '@/quarn/daemon/apps/local-env-sync';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { passGate } from '@/quarn/daemon/server/approvals';
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import { passAppHere } from './apps';
import { readApp, refuseWithoutFolder } from './dev-server';
import { placeOf } from './question-place';

/** An app's settings on this computer. The app is started again after a change: until then it wouldn't know of it. */
export const handleAppEnv: RouteHandler = async (request, response, context) => {
  const { method, segments, query } = context;
  if (segments[0] !== 'app-env') return false;
  const webAppId = query.get('webAppId')?.trim() ?? '';
  if (segments[1]) {
    if (method !== 'POST' || segments[1] !== 'pull' || segments[2]) return false;
    await pull(request, response, context);
  } else if (method === 'GET') await list(response, context, webAppId);
  else if (method === 'POST') await set(request, response, context);
  else if (method === 'DELETE') await remove(response, context, webAppId, query.get('key') ?? '');
  else sendError(response, 'bad_request', 'Unsupported method.', 405);
  return true;
};

async function list(response: ServerResponse, context: RouteContext, webAppId: string): Promise<void> {
  if (!webAppId) return sendError(response, 'bad_request', 'webAppId is required.');
  const dir = await folderOf(response, context, webAppId);
  if (!dir) return;
  const vars = readAppEnv(dir);
  // What an agent wrote into the file itself is as secret as what was typed here.
  protectSecrets(vars);
  sendData(response, { file: ENV_WRITE_FILE, dir, vars });
}

async function set(request: IncomingMessage, response: ServerResponse, context: RouteContext): Promise<void> {
  if (await refuseUnreadableBody(request, response)) return;
  const body = await readFields(request);
  const webAppId = typeof body.webAppId === 'string' ? body.webAppId.trim() : '';
  const vars = readVars(body.vars);
  if (!webAppId || vars.length === 0) {
    return sendError(response, 'bad_request', 'webAppId and vars are required.');
  }
  const wrong = vars.find(({ key }) => !isEnvKey(key));
  if (wrong) {
    const message = `"${wrong.key}" can't be the name of a variable. Use letters, digits and "_", and no digit in front.`;
    return sendError(response, 'bad_request', message);
  }
  const dir = await folderOf(response, context, webAppId);
  if (!dir) return;
  protectSecrets(vars);
  const written = writeAppEnv(dir, vars);
  const restarted = body.restart !== false && (await restartDevServer(webAppId, dir));
  sendData(response, { ...written, restarted });
}

/** Takes over what is set online, also in place of what was set here. */
async function pull(
  request: IncomingMessage,
  response: ServerResponse,
  context: RouteContext,
): Promise<void> {
  if (await refuseUnreadableBody(request, response)) return;
  const { webAppId, projectId } = await readFields(request);
  const [app, project] = [textOf(webAppId), textOf(projectId)];
  if (!app || !project) return sendError(response, 'bad_request', 'webAppId and projectId are required.');
  const localPath = await folderOf(response, context, app);
  if (!localPath) return;
  const allowed = await passGate(response, context, {
    action: 'env.get',
    projectId: project,
    summary: `Copy the values of all variables that the app has online into "${localPath}"`,
    where: placeOf(context, project, app),
  });
  if (!allowed) return;
  const target = { upstream: context.upstream, projectId: project, webAppId: app, localPath };
  const { framework } = (await readApp(context, app)) ?? {};
  const result = await syncCloudEnvToLocal({ ...target, framework, overwrite: true });
  if (!result.ok) {
    return sendError(response, 'upstream_error', "The app's variables couldn't be read. Try again.", 502);
  }
  const restarted = result.pulled > 0 && (await restartDevServer(app, localPath));
  sendData(response, { pulled: result.pulled, unread: result.unread.length, restarted });
}

async function remove(
  response: ServerResponse,
  context: RouteContext,
  webAppId: string,
  key: string,
): Promise<void> {
  if (!webAppId || !key) return sendError(response, 'bad_request', 'webAppId and key are required.');
  const dir = await folderOf(response, context, webAppId);
  if (!dir) return;
  const { removedFrom } = deleteAppEnv(dir, key);
  const restarted = removedFrom.length > 0 && (await restartDevServer(webAppId, dir));
  sendData(response, { removedFrom, restarted });
}

function readVars(vars: unknown): EnvUpdate[] {
  return (Array.isArray(vars) ? vars : []).filter(isRecord).flatMap(({ key, value }) => {
    const name = String(key ?? '').trim();
    const isText = ['string', 'number', 'boolean'].includes(typeof value);
    return name ? [{ key: name, value: isText ? String(value) : '' }] : [];
  });
}

/** When it gives nothing, the request has been answered. */
async function folderOf(
  response: ServerResponse,
  context: RouteContext,
  webAppId: string,
): Promise<string | undefined> {
  if (!(await passAppHere(response, context, webAppId))) return undefined;
  const folder = await resolveAppFolder(context, webAppId);
  if (!folder) refuseWithoutFolder(response);
  return folder;
}

/** An app that doesn't run is not started by a new setting. */
async function restartDevServer(webAppId: string, cwd: string): Promise<boolean> {
  const running = getBegunDevServer(webAppId);
  // One that an agent started in its own way would stay down.
  if (!running || !planFor(cwd, running.kind, running.port)) return false;
  await stopDevServer(webAppId);
  return (await startDevServer({ webAppId, cwd, kind: running.kind, tunnel: running.tunnel })).ok;
}
