import type { IncomingMessage, ServerResponse } from 'node:http';
import { readAppRecord } from '@/common/apps/app-record';
import { firstText } from '@/common/daemon/json.pure';
import {
  devServerOutput,
  expectedAppPort,
  findAgentServer,
  getDevServer,
  getLiveDevServer,
  hasTunnelDependency,
  installTunnelDependency,
  lastEnd,
  startDevServer,
  stopDevServer,
  urlLive,
} from '@/quarn/daemon/apps/dev-servers';
import { lacksCloudEnv, syncCloudEnvToLocal } from '@/quarn/daemon/apps/local-env-sync';
import { readAppSoon, resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import { passAppHere } from './apps';

/**
 * An app as it runs on this computer. Which folder is started is never the caller's word: it is the one that belongs to the
 * app, or another app could be shown in its place.
 */
export const handleDevServer: RouteHandler = async (request, response, context) => {
  const { method, segments, query } = context;
  const [family, part, more] = segments;
  if (family !== 'dev-server' || more) return false;
  const isInstall = method === 'POST' && part === 'tunnel-dependency';
  if (!isInstall && (part || !['GET', 'POST', 'DELETE'].includes(method))) return false;

  if (method === 'POST' && (await refuseUnreadableBody(context))) return true;
  const webAppId = firstText(
    method === 'POST' ? (await readFields(request)).webAppId : query.get('webAppId'),
  );
  if (!webAppId && method !== 'GET') {
    sendError(response, 'bad_request', 'webAppId is required.');
    return true;
  }
  if (webAppId && !(await passAppHere({ ...context, appId: webAppId }))) return true;

  if (method === 'GET') {
    sendData(response, await look(context, webAppId, query.get('url')));
  } else if (method === 'DELETE') {
    await stopDevServer(webAppId!);
    sendData(response, { stopped: true });
  } else {
    const folder = await resolveAppFolder(context, webAppId!);
    if (!folder) refuseWithoutFolder(response);
    else if (isInstall) await installTunnel(response, folder);
    else await start(request, response, context, webAppId!, folder);
  }
  return true;
};

/** Asked every few seconds while a preview is open. */
async function look(context: RouteContext, webAppId: string | undefined, url: string | null) {
  return {
    server: webAppId ? await liveServer(context, webAppId) : null,
    output: webAppId ? devServerOutput(webAppId) : '',
    ended: webAppId ? lastEnd(webAppId) : null,
    ...(url && { urlLive: await urlLive(url) }),
    ...(webAppId && { expectedPort: expectedAppPort(webAppId) }),
  };
}

async function liveServer(context: RouteContext, webAppId: string) {
  const describe = async () => {
    const cwd = await resolveAppFolder(context, webAppId);
    return cwd ? { webAppId, cwd, kind: (await readApp(context, webAppId))?.type ?? 'web' } : undefined;
  };
  return (await getLiveDevServer(webAppId)) ?? findAgentServer(webAppId, describe);
}

async function start(
  request: IncomingMessage,
  response: ServerResponse,
  context: RouteContext,
  webAppId: string,
  cwd: string,
): Promise<void> {
  const { projectId, kind, tunnel, restart } = await readFields(request);
  const running = getDevServer(webAppId);
  if (tunnel === true && !hasTunnelDependency(cwd)) {
    const message =
      'To open this app from another network, the package @expo/ngrok has to be installed first.';
    return sendError(response, 'tunnel_dependency', message, 409);
  }
  // A running server never sees settings that are newer than itself.
  if (restart === true) await stopDevServer(webAppId);
  const needsEnv = firstText(projectId) && (await lacksCloudEnv(cwd));
  const known = firstText(kind) ?? running?.kind;
  const app = needsEnv || !known ? await readApp(context, webAppId) : undefined;
  if (needsEnv) {
    const target = { projectId: firstText(projectId)!, webAppId, localPath: cwd, framework: app?.framework };
    const synced = await syncCloudEnvToLocal({ upstream: context.upstream, ...target });
    if (running && synced.ok && synced.pulled > 0) await stopDevServer(webAppId);
  }
  const result = await startDevServer({
    webAppId,
    cwd,
    kind: known ?? app?.type ?? 'web',
    tunnel: tunnel === true,
  });
  if (result.ok) return sendData(response, { server: result.server });
  const { error, missingRuntime: runtime, missingTool: tool } = result;
  if (runtime) sendError(response, 'missing_runtime', error, 409, { runtime, ...(tool && { tool }) });
  else sendError(response, 'internal', error, 500);
}

async function installTunnel(response: ServerResponse, folder: string): Promise<void> {
  const { ok, log } = hasTunnelDependency(folder) ? { ok: true } : await installTunnelDependency(folder);
  if (ok) return sendData(response, { installed: true });
  const said = log ? ` It said:\n${log.trim()}` : '';
  sendError(response, 'internal', `Couldn't install @expo/ngrok.${said}`, 500);
}

/** Best effort: it decides which of two files is written, and which of two scripts is meant. */
export async function readApp({ upstream }: RouteContext, webAppId: string) {
  const { ok, data } = await readAppSoon(upstream, webAppId);
  return ok ? readAppRecord(data) : undefined;
}

export const refuseWithoutFolder = (response: ServerResponse) =>
  sendError(response, 'folder_unavailable', 'This app has no folder on this computer yet.', 409);
