/*
 * Lists the requests saved with an app, and sends one request to the app's service. Listing works
 * without the app's folder: the answer then has a null folder and a note that explains it. Sending
 * chooses a base address, either the dev server here or a deployment known to upstream, and hands
 * it to sendApiCall together with the variables from the app's folder.
 */
import type { SavedRequestsAnswer } from '@/common/apps/api-calls';
import { appRoute } from '@/common/apps/app-route.pure';
import { anyText } from '@/common/daemon/json.pure';
import { getLiveDevServer } from '@/quarn/daemon/apps/dev-servers';
import { readAppEnv } from '@/quarn/daemon/apps/env-file';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { sentFields } from '@/quarn/daemon/server/relay';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { REQUESTS_FILE, readRequests } from '@/quarn/daemon/workbench/api-requests';
import { sendApiCall } from '@/quarn/daemon/workbench/api-send';
import { readAppFile } from '@/quarn/daemon/workbench/app-file';
import { environmentsFor } from '@/quarn/daemon/workbench/deployment-environments';

const NOT_HERE = "We do not have this app's code on this computer, so we cannot see its saved requests.";

/** The calls that a service's team keeps, and a way to send one and see what comes back. */
export const apiConsoleRoutes = routes({
  'GET /apps/:appId/api/requests': listSaved,
  'POST /apps/:appId/api/call': sendOne,
});

async function listSaved(call: Call<'GET /apps/:appId/api/requests'>): Promise<void> {
  const { response, upstream, appId } = call;
  const folder = await resolveAppFolder(call, appId);
  const saved = readRequests(folder && (await readAppFile(folder, REQUESTS_FILE)));
  const environments = await environmentsFor(upstream, appId);
  const answer: SavedRequestsAnswer = { appId, folder: folder ?? null, environments, ...saved };
  // Without a folder this note replaces whatever notes came from reading the requests.
  sendData(response, folder ? answer : { ...answer, notes: [NOT_HERE] });
}

async function sendOne(call: Call<'POST /apps/:appId/api/call'>): Promise<void> {
  const { response, upstream, appId } = call;
  const folder = await resolveAppFolder(call, appId);
  const fields = await sentFields(call);
  const path = appRoute(fields.path);
  if (!path) throw new Refusal('A request needs a path, relative to the service — like "/orders".');
  const { environment: wanted, projectId } = fields;
  // Any other value, such as "staging" or none, means the service on this computer.
  const environment = wanted === 'preview' || wanted === 'production' ? wanted : 'local';
  // What runs here is called also while the cloud is away.
  const base =
    environment === 'local'
      ? (await getLiveDevServer(appId))?.url
      : (await environmentsFor(upstream, appId, anyText(projectId)))[environment];
  // Both a stopped local service and a missing deployment end in a 409; only the explanation
  // differs.
  if (!base) {
    const why =
      environment === 'local'
        ? 'This service is not running on this computer. Open its preview to start it, or call preview or production instead.'
        : `This service has no ${environment} deployment yet.`;
    throw new Refusal(why, 409);
  }
  // If a key occurs twice, the later value counts. Without a folder the variables are empty, but a
  // deployment can still be called.
  const env = Object.fromEntries((folder ? readAppEnv(folder) : []).map(({ key, value }) => [key, value]));
  const { method, headers, body, form, envCredentials } = fields;
  sendData(response, await sendApiCall({ base, path, method, headers, body, form, envCredentials, env }));
}
