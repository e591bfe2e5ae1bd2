import type { SavedRequestsAnswer } from '@/common/apps/api-calls';
import { appRoute } from '@/common/apps/app-route.pure';
import { getLiveDevServer } from '@/quarn/daemon/apps/dev-servers';
import { readAppEnv } from '@/quarn/daemon/apps/env-file';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { REQUESTS_FILE, readRequests } from '@/quarn/daemon/workbench/api-requests';
import { sendApiCall } from '@/quarn/daemon/workbench/api-send';
import { readAppFile } from '@/quarn/daemon/workbench/app-file';
import { environmentsFor } from '@/quarn/daemon/workbench/deployment-environments';
import { passAppHere } from './apps';
import { textField } from './record-fields';

const DOORS: ReadonlySet<string> = new Set(['GET requests', 'POST call']);
const NOT_HERE = "We do not have this app's code on this computer, so we cannot see its saved requests.";

/** The calls that a service's team keeps, and a way to send one and see what comes back. */
export const handleApiConsole: RouteHandler = async (request, response, context) => {
  const { method, segments, upstream } = context;
  const [family, appId = '', part, ...more] = segments;
  const door = [method, ...more].join(' ');
  if (family !== 'apps' || part !== 'api' || !DOORS.has(door)) return false;
  if (!(await passAppHere(response, context, appId))) return true;
  const folder = await resolveAppFolder(context, appId);

  if (method === 'GET') {
    const saved = readRequests(folder && (await readAppFile(folder, REQUESTS_FILE)));
    const environments = await environmentsFor(upstream, appId);
    const answer: SavedRequestsAnswer = { appId, folder: folder ?? null, environments, ...saved };
    sendData(response, folder ? answer : { ...answer, notes: [NOT_HERE] });
    return true;
  }

  if (await refuseUnreadableBody(request, response)) return true;
  const fields = await readFields(request);
  const refuse = (message: string, status?: number) => {
    sendError(response, 'bad_request', message, status);
    return true;
  };
  const path = appRoute(fields.path);
  if (!path) return refuse('A request needs a path, relative to the service — like "/orders".');
  const { environment: wanted, projectId } = fields;
  const environment = wanted === 'preview' || wanted === 'production' ? wanted : 'local';
  // What runs here is called also while the cloud is away.
  const base =
    environment === 'local'
      ? (await getLiveDevServer(appId))?.url
      : (await environmentsFor(upstream, appId, textField(projectId)))[environment];
  if (!base)
    return refuse(
      environment === 'local'
        ? 'This service is not running on this computer. Open its preview to start it, or call preview or production instead.'
        : `This service has no ${environment} deployment yet.`,
      409,
    );
  const env = Object.fromEntries((folder ? readAppEnv(folder) : []).map(({ key, value }) => [key, value]));
  const { method: verb, headers, body, form, envCredentials } = fields;
  sendData(
    response,
    await sendApiCall({ base, path, method: verb, headers, body, form, envCredentials, env }),
  );
  return true;
};
