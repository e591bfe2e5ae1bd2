import { firstText } from '@/common/daemon/json.pure';
import { getLiveDevServer } from '@/quarn/daemon/apps/dev-servers';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { readFields } from '@/quarn/daemon/server/read-body';
import { redact } from '@/quarn/daemon/server/redact.pure';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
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

const MAX_BODY = 64 * 1024;
const TIMEOUT_MS = 30_000;

const NOTE =
  'We only make messages for channels whose real format we know. Others need a real message to test.';
const NOT_REACHABLE =
  'The agent is not running on this computer and has not been deployed, so there is nothing';

/** Shows how an agent answers a customer, with messages that are made here or were kept from before. */
export const channelSimRoutes = routes({
  'GET /apps/:appId/channel-sim': ({ response, appId }) =>
    sendData(response, { appId, channels: simulatableChannels(), note: NOTE }),
  'POST /apps/:appId/channel-sim/:channel': simulate,
  async 'GET /apps/:appId/replays'(call) {
    const { response, appId } = call;
    const folder = await resolveAppFolder(call, appId);
    sendData(response, { appId, replays: folder ? await listReplays(folder) : [] });
  },
  'POST /apps/:appId/replays/:replayId': replay,
});

async function simulate(call: Call<'POST /apps/:appId/channel-sim/:channel'>): Promise<void> {
  const { request, response, channel } = call;
  if (!buildMessage(channel, '')) throw new Refusal(unsupportedReason(channel));
  const text = firstText((await readFields(request)).text);
  if (!text) throw new Refusal('What should the customer say?');
  const { route, body, headers, caveats } = buildMessage(channel, text)!;
  const base = await baseUrl(call);
  if (!base) throw new Refusal(`${NOT_REACHABLE} to send the message to.`, 409);
  sendData(response, { ...(await post(base + route, headers, body)), caveats });
}

async function replay(call: Call<'POST /apps/:appId/replays/:replayId'>): Promise<void> {
  const { response, appId, replayId } = call;
  const folder = await resolveAppFolder(call, appId);
  const file = folder && (await loadReplay(folder, replayId));
  const saved = file ? readReplay(replayId, file) : null;
  if (!file || !saved) {
    throw new Refusal(`There is no saved payload called "${replayId}" in ${REPLAYS_DIR}.`, 404);
  }
  const base = await baseUrl(call);
  if (!base) throw new Refusal(`${NOT_REACHABLE} to replay against.`, 409);
  const result = await post(base + channelRoute(saved.channelId), saved.headers, saved.body);
  sendData(response, {
    ...result,
    caveats: ['This is a saved payload being sent again, not a new customer message.'],
    diff: diffAnswer(expectedOf(file), result.body),
  });
}

/** The copy on this computer comes first: it is the one the owner has just changed. */
async function baseUrl({ upstream, appId }: Call<'appId'>): Promise<string | undefined> {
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
