/*
 * Lists the simulators on this computer, creates and opens them, and installs Expo Go on them. The
 * handlers that change something check the request's fields first and throw a `Refusal` before any
 * tool is started. An Expo Go install runs as a job: one route starts it and another looks it up
 * by its id.
 */
import type { Platform } from '@/common/apps/builds';
import { firstText } from '@/common/daemon/json.pure';
import { getExpoGoJob, startExpoGoInstall } from '@/quarn/daemon/builds/expo-go';
import {
  installAppInSimulator,
  isMakingPhone,
  makePhone,
  openInSimulator,
} from '@/quarn/daemon/builds/simulator-actions';
import { detectSimulators } from '@/quarn/daemon/builds/simulators';
import { sentFields } from '@/quarn/daemon/server/relay';
import { Refusal, sendData, sendError } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';

/** The phones that this computer can show, and apps on them. */
export const simulatorRoutes = routes({
  'GET /simulators': listPhones,
  'POST /simulators/create': create,
  'POST /simulators/open': open,
  'POST /simulators/expo-go': installExpoGo,
  'GET /simulators/expo-go/:jobId': {
    answer({ response, jobId }) {
      const job = getExpoGoJob(jobId);
      if (!job) throw new Refusal('No such install.', 404);
      sendData(response, job);
    },
  },
});

async function listPhones({ response, query }: Call<'GET /simulators'>): Promise<void> {
  // Only `refresh=1` asks for a fresh look; `refresh=true` counts as no.
  const { android, ios } = await detectSimulators({ refresh: query.get('refresh') === '1' });
  sendData(response, {
    android: { ...android, making: isMakingPhone('android') },
    ios: { ...ios, making: isMakingPhone('ios') },
  });
}

/**
 * Only the two exact spellings pass: `iOS` gives undefined, which callers have to refuse.
 */
const platformOf = (value: unknown): Platform | undefined =>
  value === 'ios' || value === 'android' ? value : undefined;

async function create(call: Call<'POST /simulators/create'>): Promise<void> {
  const { response } = call;
  const body = await sentFields(call);
  const platform = platformOf(body.platform);
  if (!platform) throw new Refusal('platform must be android or ios');
  // The request stays open until the phone is made or has failed; a failure is answered with the
  // tool's own words where there are any.
  const made = await makePhone(platform);
  if (!made.ok) throw new Refusal(made.error || "Couldn't create it.");
  sendData(response, { name: made.name });
}

async function open(call: Call<'POST /simulators/open'>): Promise<void> {
  const { response } = call;
  const body = await sentFields(call);
  const platform = platformOf(body.platform);
  const url = firstText(body.url);
  if (!platform) throw new Refusal('platform must be ios or android.');
  if (!url) throw new Refusal('url is required.');
  const { ok, device, error, detail, code } = await openInSimulator({
    platform,
    url,
    deviceId: firstText(body.deviceId),
  });
  if (ok) return sendData(response, { device });
  // The error and its detail are set apart by an empty line; without a detail the error stands
  // alone, with no trailing gap.
  const message = [error || "Couldn't open the simulator.", detail].filter(Boolean).join('\n\n');
  // Nothing is broken: the owner can mend it, on that very phone.
  sendError(response, 'bad_request', message, 409, code && { code, device });
}

async function installExpoGo(call: Call<'POST /simulators/expo-go'>): Promise<void> {
  const { response } = call;
  const body = await sentFields(call);
  const platform = platformOf(body.platform);
  const [deviceId, url] = [firstText(body.deviceId), firstText(body.url)];
  // A device that begins with a dash would be read as a switch by the tools.
  if (!platform || !deviceId || deviceId.startsWith('-') || !url)
    throw new Refusal('platform, deviceId and url are all required.');
  // What goes back is the job as it was started. The two callbacks keep the platform and device of
  // this request, so the app is installed and the url opened on the same phone, however long the
  // job takes.
  const started = startExpoGoInstall(call.daemon, {
    platform,
    deviceId,
    appId: firstText(body.appId),
    cwd: firstText(body.cwd),
    install: (artifact) => installAppInSimulator(platform, deviceId, artifact),
    open: () => openInSimulator({ platform, deviceId, url }),
  });
  sendData(response, started);
}
