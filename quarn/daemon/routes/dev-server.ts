import { existsSync } from 'node:fs';
import { firstText } from '@/common/daemon/json.pure';
import {
  devServerOutput,
  expectedAppPort,
  findAgentServer,
  getDevServer,
  getLiveDevServer,
  hasTunnelDependency,
  installTunnelDependency,
  lackedNetwork,
  lastEnd,
  startDevServer,
  stopDevServer,
  urlLive,
} from '@/quarn/daemon/apps/dev-servers';
import { lacksCloudEnv, syncCloudEnvToLocal } from '@/quarn/daemon/apps/local-env-sync';
import { readAppSoon, resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { sentFields } from '@/quarn/daemon/server/relay';
import { Refusal, sendData, sendError } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { notDownloaded } from '@/system/npx';
import { serialQueue } from '@/system/serial-queue';

/**
 * An app as it runs on this computer. Which folder is started is never the caller's word: it is the one that belongs to the
 * app, or another app could be shown in its place.
 */
export const devServerRoutes = routes({
  'GET /dev-server': look,
  'POST /dev-server': start,
  'DELETE /dev-server': stop,
  'POST /dev-server/tunnel-dependency': installTunnel,
});

/** Asked every few seconds while a preview is open. */
async function look(call: Call<'GET /dev-server'>): Promise<void> {
  const { response, query } = call;
  const [appId, url] = [firstText(query.get('webAppId')), query.get('url')];
  sendData(response, {
    server: appId ? await liveServer(call, appId) : null,
    output: appId ? devServerOutput(appId) : '',
    ended: appId ? lastEnd(appId) : null,
    ...(url && { urlLive: await urlLive(url) }),
    ...(appId && { expectedPort: expectedAppPort(appId) }),
  });
}

async function liveServer(call: Call, webAppId: string) {
  const describe = async () => {
    const cwd = await resolveAppFolder(call, webAppId);
    return cwd ? { webAppId, cwd, kind: (await readApp(call, webAppId))?.type ?? 'web' } : undefined;
  };
  return (await getLiveDevServer(webAppId)) ?? findAgentServer(webAppId, describe);
}

async function stop(call: Call<'DELETE /dev-server'>): Promise<void> {
  await stopDevServer(needApp(call.query.get('webAppId')));
  sendData(call.response, { stopped: true });
}

function needApp(named: unknown): string {
  const appId = firstText(named);
  if (appId) return appId;
  throw new Refusal('webAppId is required.');
}

const starts = serialQueue();

async function start(call: Call<'POST /dev-server'>): Promise<void> {
  const { response, upstream } = call;
  const fields = await sentFields(call);
  const webAppId = needApp(fields.webAppId);
  const cwd = await presentFolder(call, webAppId);
  const { projectId, kind, tunnel, restart } = fields;
  const running = getDevServer(webAppId);
  if (tunnel === true && !hasTunnelDependency(cwd)) {
    const message =
      'To open this app from another network, the package @expo/ngrok has to be installed first.';
    return sendError(response, 'tunnel_dependency', message, 409);
  }
  // A running server never sees settings that are newer than itself.
  if (restart === true) await stopDevServer(webAppId);
  // One after another: what one start couldn't read of the settings, the next one brings.
  const result = await starts(webAppId, async () => {
    const needsEnv = firstText(projectId) && (await lacksCloudEnv(cwd));
    const known = firstText(kind) ?? running?.kind;
    const app = needsEnv || !known ? await readApp(call, webAppId) : undefined;
    if (needsEnv) {
      const target = {
        projectId: firstText(projectId)!,
        webAppId,
        localPath: cwd,
        framework: app?.framework,
      };
      const synced = await syncCloudEnvToLocal({ upstream, ...target });
      // Also one that is only about to come up.
      if (synced.ok && synced.pulled > 0) await stopDevServer(webAppId);
    }
    return startDevServer({ webAppId, cwd, kind: known ?? app?.type ?? 'web', tunnel: tunnel === true });
  });
  if (result.ok) return sendData(response, { server: result.server });
  const { error, missingRuntime: runtime, missingTool: tool } = result;
  if (runtime) sendError(response, 'missing_runtime', error, 409, { runtime, ...(tool && { tool }) });
  else sendError(response, 'internal', error, 500);
}

async function installTunnel(call: Call<'POST /dev-server/tunnel-dependency'>): Promise<void> {
  const { response } = call;
  const { webAppId } = await sentFields(call);
  const cwd = await presentFolder(call, needApp(webAppId));
  if (hasTunnelDependency(cwd)) return sendData(response, { installed: true });
  const result = await installTunnelDependency(cwd);
  if (result.ok) return sendData(response, { installed: true });
  const problem = lackedNetwork(result) ? notDownloaded('@expo/ngrok') : "Couldn't install @expo/ngrok.";
  const said = result.log ? ` It said:\n${result.log.trim()}` : '';
  sendError(response, 'internal', `${problem}${said}`, 500);
}

/** Best effort: it decides which of two files is written, and which of two scripts is meant. */
export async function readApp({ upstream }: Call, webAppId: string) {
  return (await readAppSoon(upstream, webAppId)).data;
}

/** The app's folder. One that somebody has deleted by hand would look like an app without code or settings. */
export async function presentFolder(call: Call, webAppId: string): Promise<string> {
  const folder = await resolveAppFolder(call, webAppId);
  if (folder && existsSync(folder)) return folder;
  throw withoutFolder();
}

export const withoutFolder = () =>
  new Refusal('This app has no folder on this computer yet.', 409, 'folder_unavailable');
