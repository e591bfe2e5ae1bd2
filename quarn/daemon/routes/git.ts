import type { IncomingMessage, ServerResponse } from 'node:http';
import type { ShipStatus } from '@/common/apps/ship-status';
import { firstText } from '@/common/daemon/json.pure';
import { agentFolderOwner } from '@/quarn/daemon/apps/app-workspace';
import { resolveAppForFolder } from '@/quarn/daemon/apps/resolve-app';
import { whyUnsent } from '@/quarn/daemon/runs/unsent-work';
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import { localStatus, type RepoTarget } from '@/quarn/daemon/shipping/git-sync';
import { shipStatus } from '@/quarn/daemon/shipping/ship-status';
import {
  folderOfApp,
  runTrackedSync,
  type SyncVerb,
  syncAllApps,
} from '@/quarn/daemon/shipping/tracked-sync';
import { refuseWithoutFolder } from './dev-server';
import { passFolder } from './record-scope';

const VERBS: ReadonlySet<string> = new Set<SyncVerb>(['push', 'pull', 'sync', 'switch']);

/** The code of apps between this computer and the cloud, and whether it is online. */
export const handleGit: RouteHandler = async (request, response, context) => {
  const { method, segments, query, upstream } = context;
  const [family, projectId, area, verb = '', ...rest] = segments;
  if (family !== 'projects' || !projectId || area !== 'git' || rest.length > 0) return false;
  if (method === 'POST' && VERBS.has(verb)) {
    await sync(request, response, context, projectId, verb as SyncVerb);
  } else if (method === 'GET' && verb === 'status') {
    const cwd = query.get('cwd')?.trim() ?? '';
    if (await passFolder(context, cwd)) sendData(response, await localStatus(cwd));
  } else if (method === 'GET' && verb === 'ship-status') {
    const webAppId = query.get('webAppId')?.trim();
    if (!webAppId) sendError(response, 'bad_request', 'webAppId is required.');
    else {
      const cwd = query.get('cwd')?.trim() || undefined;
      if (!(await passFolder(context, cwd))) return true;
      const [ship, unsent] = await Promise.all([
        shipStatus(upstream, { projectId, webAppId, cwd }),
        whyUnsent(webAppId),
      ]);
      sendData(response, { ...ship, unsent } satisfies ShipStatus);
    }
  } else return false;
  return true;
};

async function sync(
  request: IncomingMessage,
  response: ServerResponse,
  context: RouteContext,
  projectId: string,
  verb: SyncVerb,
): Promise<void> {
  if (await refuseUnreadableBody(context)) return;
  const body = await readFields(request);
  const [standing, branch, agentId] = [body.cwd, body.branch, body.agentId].map((value) => firstText(value));
  if (!standing) return sendError(response, 'bad_request', 'cwd is required.');
  if (verb === 'switch' && !branch) return sendError(response, 'bad_request', 'branch is required.');
  if (!(await passFolder(context, standing))) return;

  let target: RepoTarget;
  let cwd: string | undefined;
  if (agentId) {
    target = { agentId };
    cwd = agentFolderOwner(standing) === agentId ? standing : undefined;
  } else {
    const asked = { webAppId: firstText(body.webAppId), cwd: standing, verb };
    const { webAppId, error } = await resolveAppForFolder(context, projectId, asked);
    if (!webAppId) {
      // From a project's folder, all of its apps are meant.
      const all = verb === 'switch' ? [] : await syncAllApps(context, projectId, verb, branch);
      return all.length > 0 ? sendData(response, all) : sendError(response, 'bad_request', error ?? '');
    }
    target = webAppId;
    cwd = await folderOfApp(context, webAppId, standing);
  }
  if (!cwd) return refuseWithoutFolder(response);
  const { upstream } = context;
  try {
    sendData(response, await runTrackedSync(verb, { upstream, projectId, cwd, branch, target }));
  } catch (error) {
    sendError(response, 'bad_request', (error as Error).message, 409);
  }
}
