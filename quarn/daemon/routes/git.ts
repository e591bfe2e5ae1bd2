/*
 * Moves the source of apps between this computer and the cloud, and tells how the two stand. The
 * four POST routes share `sync` and differ in their verb; the two GET routes only report. A folder
 * named in a request goes through `passFolder` before it is used, and when that says no, the
 * handler returns without sending anything more.
 */
import { firstText } from '@/common/daemon/json.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { agentFolderOwner } from '@/quarn/daemon/apps/app-workspace';
import { resolveAppForFolder } from '@/quarn/daemon/apps/resolve-app';
import { whyUnsent } from '@/quarn/daemon/runs/unsent-work';
import { passFolder } from '@/quarn/daemon/server/record-scope';
import { sentFields } from '@/quarn/daemon/server/relay';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { localStatus, type RepoTarget } from '@/quarn/daemon/shipping/git-sync';
import { shipStatus } from '@/quarn/daemon/shipping/ship-status';
import {
  folderOfApp,
  runTrackedSync,
  type SyncVerb,
  syncAllApps,
} from '@/quarn/daemon/shipping/tracked-sync';
import { withoutFolder } from './dev-server';

/** The code of apps between this computer and the cloud, and whether it is online. */
export const gitRoutes = routes({
  'POST /projects/:projectId/git/push': (call) => sync(call, 'push'),
  'POST /projects/:projectId/git/pull': (call) => sync(call, 'pull'),
  'POST /projects/:projectId/git/sync': (call) => sync(call, 'sync'),
  'POST /projects/:projectId/git/switch': (call) => sync(call, 'switch'),
  async 'GET /projects/:projectId/git/status'(call) {
    const cwd = call.query.get('cwd')?.trim() ?? '';
    if (await passFolder(call, cwd)) sendData(call.response, await localStatus(cwd));
  },
  'GET /projects/:projectId/git/ship-status': answerShipStatus,
});

async function answerShipStatus(call: Call<'GET /projects/:projectId/git/ship-status'>): Promise<void> {
  const { response, upstream, query, projectId } = call;
  const webAppId = query.get('webAppId')?.trim();
  if (!webAppId) throw new Refusal('webAppId is required.');
  const cwd = query.get('cwd')?.trim() || undefined;
  if (!(await passFolder(call, cwd))) return;
  // Neither lookup needs the other, so they run side by side; if one fails, the whole request
  // does.
  const [ship, unsent] = await Promise.all([
    shipStatus(upstream, { projectId, webAppId, cwd }),
    whyUnsent(webAppId),
  ]);
  sendData(response, { ...ship, unsent });
}

async function sync(call: Call<`POST /projects/:projectId/git/${SyncVerb}`>, verb: SyncVerb): Promise<void> {
  const { response, upstream, projectId } = call;
  const body = await sentFields(call);
  // `standing` is where the caller is, which may lie deep inside an app or above all of them.
  const [standing, branch, agentId] = [body.cwd, body.branch, body.agentId].map((value) => firstText(value));
  if (!standing) throw new Refusal('cwd is required.');
  if (verb === 'switch' && !branch) throw new Refusal('branch is required.');
  if (!(await passFolder(call, standing))) return;

  let target: RepoTarget;
  let cwd: string | undefined;
  if (agentId) {
    target = { agentId };
    // A folder that isn't this agent's is dropped here, and the request ends at the missing-folder
    // check below.
    cwd = agentFolderOwner(standing) === agentId ? standing : undefined;
  } else {
    const asked = { webAppId: firstText(body.webAppId), cwd: standing, verb };
    const { webAppId, error } = await resolveAppForFolder(call, projectId, asked);
    if (!webAppId) {
      // From a project's folder, all of its apps are meant.
      const all = verb === 'switch' ? [] : await syncAllApps(call, projectId, verb, branch);
      // A switch lands here as well, since one branch can't be meant for all apps; the caller then
      // reads why no single app was found.
      if (all.length === 0) throw new Refusal(error ?? '');
      // Here the answer is a list with the results of several apps, not the single result sent
      // further down.
      return sendData(response, all);
    }
    target = webAppId;
    cwd = await folderOfApp(call, webAppId, standing);
  }
  if (!cwd) throw withoutFolder();
  try {
    sendData(response, await runTrackedSync(verb, { upstream, projectId, cwd, branch, target }));
  } catch (error) {
    // Whatever stops the sync is answered as a 409 with its own message.
    throw new Refusal(messageOf(error), 409);
  }
}
