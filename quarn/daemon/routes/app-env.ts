/*
 * Lists, sets, removes and pulls the variables in an app's folder, and starts its dev server again
 * when they change. The handlers check what was sent before they look up the folder, then write,
 * then call restartDevServer. That function lets changes which are still waiting share one start.
 * In the answers, restarted is false if nothing changed or if there was no server that could be
 * started again.
 */
import { isEnvKey, wrongEnvKey } from '@/common/apps/env-lines.pure';
import { isRecord, textOf } from '@/common/daemon/json.pure';
import { planFor } from '@/quarn/daemon/apps/dev-server-plan';
import { getBegunDevServer, noteChangedSettings, startAnew } from '@/quarn/daemon/apps/dev-servers';
import {
  deleteAppEnv,
  ENV_WRITE_FILE,
  type EnvUpdate,
  readAppEnv,
  writeAppEnv,
} from '@/quarn/daemon/apps/env-file';
import { syncCloudEnvToLocal, syncDatabaseLogin } from '@/quarn/daemon/apps/local-env-sync';
import { appsOnDisk } from '@/quarn/daemon/apps/resolve-app';
import { passGate } from '@/quarn/daemon/server/approvals';
import { sentFields } from '@/quarn/daemon/server/relay';
import { Refusal, sendData, sendError } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { serialQueue } from '@/system/serial-queue';
import { presentFolder, readApp } from './dev-server';
import { placeOfQuestion } from './question-place';

/** An app's settings on this computer. The app is started again after a change: until then it wouldn't know of it. */
export const appEnvRoutes = routes({
  'GET /app-env': list,
  'POST /app-env': set,
  'DELETE /app-env': remove,
  '* /app-env': refuse,
  'POST /app-env/pull': pull,
});

function refuse() {
  throw new Refusal('Unsupported method.', 405);
}

async function list(call: Call<'GET /app-env'>): Promise<void> {
  const { response, query } = call;
  const appId = query.get('webAppId')?.trim();
  if (!appId) throw new Refusal('webAppId is required.');
  const dir = await presentFolder(call, appId);
  const vars = readAppEnv(dir);
  sendData(response, { file: ENV_WRITE_FILE, dir, vars });
}

async function set(call: Call<'POST /app-env'>): Promise<void> {
  const { response } = call;
  const body = await sentFields(call);
  const appId = typeof body.webAppId === 'string' ? body.webAppId.trim() : '';
  const vars = readVars(body.vars);
  if (!appId || vars.length === 0) {
    throw new Refusal('webAppId and vars are required.');
  }
  // One wrong key refuses the whole list before any of it is written.
  const wrong = vars.find(({ key }) => !isEnvKey(key));
  if (wrong) throw new Refusal(wrongEnvKey(wrong.key));
  const dir = await presentFolder(call, appId);
  const written = writeAppEnv(dir, vars);
  // Only an explicit false prevents the restart; a missing field counts as yes.
  const restarted = body.restart !== false && (await restartDevServer(appId, dir));
  sendData(response, { ...written, restarted });
}

/** Takes over what is set online, also in place of what was set here. */
async function pull(call: Call<'POST /app-env/pull'>): Promise<void> {
  const { response, upstream } = call;
  const body = await sentFields(call);
  const [webAppId, projectId] = [textOf(body.webAppId), textOf(body.projectId)];
  if (!webAppId || !projectId) {
    throw new Refusal('webAppId and projectId are required.');
  }
  const localPath = await presentFolder(call, webAppId);
  const allowed = await passGate(call, {
    action: 'env.get',
    projectId,
    summary: `Copy the values of all variables that the app has online into "${localPath}", over those with the same names`,
    where: placeOfQuestion(call, projectId, webAppId),
  });
  // Nothing has been copied at this point, and the handler adds no answer of its own.
  if (!allowed) return;
  const { framework } = (await readApp(call, webAppId)) ?? {};
  const target = { upstream, projectId, webAppId, localPath, framework };
  const result = await syncCloudEnvToLocal({ ...target, overwrite: true });
  if (!result.ok) {
    return sendError(response, 'upstream_error', "The app's variables couldn't be read. Try again.", 502);
  }
  // If no variable was pulled, the running server is left alone.
  const restarted = result.pulled > 0 && (await restartDevServer(webAppId, localPath));
  sendData(response, { pulled: result.pulled, unread: result.unread.length, restarted });
}

/** The apps on this computer reach the project's database with a new password, too. */
export async function renewDatabaseLogin(call: Call<'projectId'>): Promise<void> {
  const { upstream, projectId } = call;
  const apps = await appsOnDisk(call, projectId);
  // The apps are handled side by side. If one fails the whole call fails, but the work begun for
  // the others goes on.
  await Promise.all(
    apps.map(async ({ webAppId, folder: localPath }) => {
      const { framework } = (await readApp(call, webAppId)) ?? {};
      const isNew = await syncDatabaseLogin({ upstream, projectId, webAppId, localPath, framework });
      // An app whose login was already up to date keeps running undisturbed.
      if (isNew) await restartDevServer(webAppId, localPath);
    }),
  );
}

async function remove(call: Call<'DELETE /app-env'>): Promise<void> {
  const { response, query } = call;
  const [appId, key] = [query.get('webAppId')?.trim(), query.get('key')];
  if (!appId || !key) throw new Refusal('webAppId and key are required.');
  const dir = await presentFolder(call, appId);
  // The result names where the key was removed from. If it was nowhere, there is nothing to
  // restart for.
  const { removedFrom } = deleteAppEnv(dir, key);
  const restarted = removedFrom.length > 0 && (await restartDevServer(appId, dir));
  sendData(response, { removedFrom, restarted });
}

/**
 * Brings the sent list into shape without refusing anything. Entries that aren't records or have
 * no name are dropped; a key " PORT " with the number 3000 becomes "PORT" with "3000". A value
 * that is no text, number or boolean, such as null, becomes an empty string.
 */
function readVars(vars: unknown): EnvUpdate[] {
  return (Array.isArray(vars) ? vars : []).filter(isRecord).flatMap(({ key, value }) => {
    const name = String(key ?? '').trim();
    const isText = ['string', 'number', 'boolean'].includes(typeof value);
    return name ? [{ key: name, value: isText ? String(value) : '' }] : [];
  });
}

const restarts = serialQueue();
/**
 * Holds, for each app, the start that is planned but hasn't begun.
 */
const next = new Map<string, Promise<boolean>>();

/** Settings that are changed while the app starts again share the start after that. */
function restartDevServer(webAppId: string, cwd: string): Promise<boolean> {
  const planned = next.get(webAppId);
  if (planned) return planned;
  const restarted = restarts(webAppId, () => {
    // The entry has to go before the restart begins, not after it. A change made during the
    // restart may come too late for it, so it must plan another. For example, change A begins a
    // restart, B arrives meanwhile and plans a second, and C, arriving while B waits, gets B's
    // promise.
    next.delete(webAppId);
    return restart(webAppId, cwd);
  });
  next.set(webAppId, restarted);
  return restarted;
}

/** An app that doesn't run is not started by a new setting, but one that lacked it is worth another try. */
async function restart(webAppId: string, cwd: string): Promise<boolean> {
  // Looked up only when its turn comes, because an earlier start in the queue may have replaced
  // the server.
  const running = getBegunDevServer(webAppId);
  if (!running) noteChangedSettings(cwd);
  // One that an agent started in its own way would stay down.
  if (!running || !planFor(cwd, running.kind, running.port)) return false;
  const { kind, tunnel } = running;
  // The new server keeps the kind and tunnel of the one it replaces. The port only served to ask
  // whether there is a plan.
  return startAnew({ webAppId, cwd, kind, tunnel });
}
