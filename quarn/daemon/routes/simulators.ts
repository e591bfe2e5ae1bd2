import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Platform, SimulatorSupport } from '@/common/apps/builds';
import { firstText } from '@/common/daemon/json.pure';
import { getExpoGoJob, startExpoGoInstall } from '@/quarn/daemon/builds/expo-go';
import {
  installAppInSimulator,
  isMakingPhone,
  makePhone,
  openInSimulator,
} from '@/quarn/daemon/builds/simulator-actions';
import { detectSimulators } from '@/quarn/daemon/builds/simulators';
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';

/** The phones that this computer can show, and apps on them. */
export const handleSimulators: RouteHandler = async (request, response, { method, segments, query }) => {
  const [family, ...rest] = segments;
  if (family !== 'simulators') return false;
  const verb = [method, ...rest].join(' ');
  if (verb === 'GET') {
    const { android, ios } = await detectSimulators({ refresh: query.get('refresh') === '1' });
    sendData(response, {
      android: { ...android, making: isMakingPhone('android') },
      ios: { ...ios, making: isMakingPhone('ios') },
    } satisfies SimulatorSupport);
  } else if (method === 'GET' && rest[0] === 'expo-go' && rest.length === 2) {
    const job = getExpoGoJob(rest[1] ?? '');
    if (job) sendData(response, job);
    else sendError(response, 'bad_request', 'No such install.', 404);
  } else if (verb === 'POST create') await create(request, response);
  else if (verb === 'POST open') await open(request, response);
  else if (verb === 'POST expo-go') await installExpoGo(request, response);
  else return false;
  return true;
};

const platformOf = (value: unknown): Platform | undefined =>
  value === 'ios' || value === 'android' ? value : undefined;

async function create(request: IncomingMessage, response: ServerResponse): Promise<void> {
  if (await refuseUnreadableBody({ request, response })) return;
  const platform = platformOf((await readFields(request)).platform);
  if (!platform) return sendError(response, 'bad_request', 'platform must be android or ios');
  const made = await makePhone(platform);
  if (made.ok) sendData(response, { name: made.name });
  else sendError(response, 'bad_request', made.error || "Couldn't create it.");
}

async function open(request: IncomingMessage, response: ServerResponse): Promise<void> {
  if (await refuseUnreadableBody({ request, response })) return;
  const body = await readFields(request);
  const platform = platformOf(body.platform);
  const url = firstText(body.url);
  if (!platform) return sendError(response, 'bad_request', 'platform must be ios or android.');
  if (!url) return sendError(response, 'bad_request', 'url is required.');
  const { ok, device, error, detail, code } = await openInSimulator({
    platform,
    url,
    deviceId: firstText(body.deviceId),
  });
  if (ok) return sendData(response, { device });
  const message = [error || "Couldn't open the simulator.", detail].filter(Boolean).join('\n\n');
  // Nothing is broken: the owner can mend it, on that very phone.
  sendError(response, 'bad_request', message, 409, code && { code, device });
}

async function installExpoGo(request: IncomingMessage, response: ServerResponse): Promise<void> {
  if (await refuseUnreadableBody({ request, response })) return;
  const body = await readFields(request);
  const platform = platformOf(body.platform);
  const [deviceId, url] = [firstText(body.deviceId), firstText(body.url)];
  // A device that begins with a dash would be read as a switch by the tools.
  if (!platform || !deviceId || deviceId.startsWith('-') || !url)
    return sendError(response, 'bad_request', 'platform, deviceId and url are all required.');
  const started = startExpoGoInstall({
    platform,
    deviceId,
    appId: firstText(body.appId),
    cwd: firstText(body.cwd),
    install: (artifact) => installAppInSimulator(platform, deviceId, artifact),
    open: () => openInSimulator({ platform, deviceId, url }),
  });
  sendData(response, started);
}
