import type { ServerResponse } from 'node:http';
import { firstText } from '@/common/daemon/json.pure';
import { getLiveDevServer } from '@/quarn/daemon/apps/dev-servers';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { readFields } from '@/quarn/daemon/server/read-body';
import { redact } from '@/quarn/daemon/server/redact.pure';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import {
  buildMessage,
  diffAnswer,
  expectedOf,
  REPLAYS_DIR,
  readReplay,
  simulatableChannels,
  unsupportedReason,
} from '@/quarn/daemon/workbench/channel-sim';
import { channelRoute, publishedAddress, withoutSlash } from '@/quarn/daemon/workbench/eve-contract';
import { listReplays, loadReplay } from '@/quarn/daemon/workbench/replay-files';
import { readHttp } from '@/system/http-read';
import { passAppHere } from './apps';

const MAX_BODY = 64 * 1024;
const TIMEOUT_MS = 30_000;

const NOTE =
  'We only make messages for channels whose real format we know. Others need a real message to test.';
const NOT_REACHABLE =
  'The agent is not running on this computer and has not been deployed, so there is nothing';

/** Shows how an agent answers a customer, with messages that are made here or were kept from before. */
export const handleChannelSim: RouteHandler = async (request, response, context) => {
  const { method, segments } = context;
  const [family, appId = '', part = '', id, ...more] = segments;
  if (family !== 'apps' || (part !== 'channel-sim' && part !== 'replays') || more.length > 0) return false;
  if (method !== (id ? 'POST' : 'GET')) return false;
  if (!(await passAppHere({ ...context, appId }))) return true;

  if (part === 'channel-sim') {
    if (!id) sendData(response, { appId, channels: simulatableChannels(), note: NOTE });
    else await simulate(response, context, appId, id, async () => (await readFields(request)).text);
  } else {
    const folder = await resolveAppFolder(context, appId);
    if (id) await replay(response, context, appId, id, folder);
    else sendData(response, { appId, replays: folder ? await listReplays(folder) : [] });
  }
  return true;
};

async function simulate(
  response: ServerResponse,
  context: RouteContext,
  appId: string,
  channel: string,
  readText: () => Promise<unknown>,
): Promise<void> {
  if (!buildMessage(channel, '')) return sendError(response, 'bad_request', unsupportedReason(channel));
  const text = firstText(await readText());
  if (!text) return sendError(response, 'bad_request', 'What should the customer say?');
  const { route, body, headers, caveats } = buildMessage(channel, text)!;
  const base = await baseUrl(context, appId);
  if (!base) return sendError(response, 'bad_request', `${NOT_REACHABLE} to send the message to.`, 409);
  sendData(response, { ...(await post(base + route, headers, body)), caveats });
}

async function replay(
  response: ServerResponse,
  context: RouteContext,
  appId: string,
  id: string,
  folder: string | undefined,
): Promise<void> {
  const file = folder && (await loadReplay(folder, id));
  const saved = file ? readReplay(id, file) : null;
  if (!file || !saved) {
    const message = `There is no saved payload called "${id}" in ${REPLAYS_DIR}.`;
    return sendError(response, 'bad_request', message, 404);
  }
  const base = await baseUrl(context, appId);
  if (!base) return sendError(response, 'bad_request', `${NOT_REACHABLE} to replay against.`, 409);
  const result = await post(base + channelRoute(saved.channelId), saved.headers, saved.body);
  sendData(response, {
    ...result,
    caveats: ['This is a saved payload being sent again, not a new customer message.'],
    diff: diffAnswer(expectedOf(file), result.body),
  });
}

/** The copy on this computer comes first: it is the one the owner has just changed. */
async function baseUrl({ upstream }: RouteContext, appId: string): Promise<string | undefined> {
  const server = await getLiveDevServer(appId);
  return server ? withoutSlash(server.url) : publishedAddress(upstream, appId, 'production');
}

/** Any status is an answer: a handler that refuses an unsigned message is right. */
async function post(url: string, headers: Record<string, string>, body: string) {
  const read = await readHttp(url, {
    method: 'POST',
    headers,
    body,
    redirect: 'manual',
    timeoutMs: TIMEOUT_MS,
    maxChars: MAX_BODY,
  });
  const { durationMs } = read;
  if (read.answered)
    return {
      ok: true,
      status: read.status,
      durationMs,
      body: redact(read.body),
      truncated: read.truncated,
      url,
    };
  const error = read.timedOut ? 'No answer within 30 seconds.' : read.error;
  return { ok: false, status: null, durationMs, body: '', truncated: false, url, error };
}
