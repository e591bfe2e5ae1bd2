/*
 * Finds where an agent answers, checks its health and sends it a message, turning each HTTP
 * outcome into a result the page can show. The target found first is passed to the health check or
 * to the sending, and nothing is kept between calls. A message is posted to the session route. If
 * the answer names a session, a second request reads the reply from that session's stream;
 * otherwise the reply is sought in the answer itself.
 */
import type { AgentChatReply, AgentLook, AgentTarget } from '@/common/apps/agent-reply';
import { parseRecord, textOf } from '@/common/daemon/json.pure';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { getDevServer } from '@/quarn/daemon/apps/dev-servers';
import { type HttpRead, readHttp } from '@/system/http-read';
import { extractReply, parseEveStream } from './agent-reply.pure';
import { EVE_HEALTH_ROUTE, EVE_SESSION_ROUTE, withoutSlash } from './eve-contract';

/**
 * Talks to an owner's own agent for the page on which it is tried out. The page itself couldn't: the agent runs on another
 * origin. Each message opens a session of its own.
 */

/** An agent thinks before it speaks. */
const CHAT_TIMEOUT_MS = 60_000;
const HEALTH_TIMEOUT_MS = 4_000;
const MAX_RAW = 500;

const LOCKED =
  "Your agent is running, but it isn't letting anyone talk to it yet — it still has the lock it was created with. Open the Channels tab and connect it to an app people already use (Telegram is the quickest), which also tells it who's allowed in.";
const TOO_LATE = 'The agent took too long to answer.';

/** The copy on this computer comes first: it is the one that was just built, and the next edit changes it. */
export async function resolveAgentTarget(
  webAppId: string,
  findDeployed: () => Promise<string | undefined>,
): Promise<AgentTarget | null> {
  const server = getDevServer(webAppId);
  if (server) return { baseUrl: server.url, where: 'local' };
  const deployedUrl = await findDeployed();
  // An empty address counts as none, so the caller gets null rather than a target without a host.
  return deployedUrl ? { baseUrl: withoutSlash(deployedUrl), where: 'deployed' } : null;
}

/** Asks the public route: a working agent may refuse strangers on every other. */
export async function lookAtAgentApp({ baseUrl, where }: AgentTarget): Promise<AgentLook['health']> {
  const read = await readHttp(baseUrl + EVE_HEALTH_ROUTE, { timeoutMs: HEALTH_TIMEOUT_MS });
  if (!read.answered) {
    const message =
      where === 'local' ? 'Not answering on this computer yet.' : "The deployed agent isn't answering.";
    // No status here: its absence tells that nothing answered, while a refusal below carries one.
    return { ok: false, message };
  }
  const { status } = read;
  if (isGood(status)) return { ok: true, status, message: 'Answering.' };
  const message =
    status === 404
      ? `Running, but it has no agent yet — nothing is serving ${EVE_HEALTH_ROUTE}.`
      : `The agent answered with ${status}.`;
  return { ok: false, status, message };
}

export async function sendAgentMessage(target: AgentTarget, message: string): Promise<AgentChatReply> {
  const opened = await readHttp(target.baseUrl + EVE_SESSION_ROUTE, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ message }),
    timeoutMs: CHAT_TIMEOUT_MS,
  });
  if (!opened.answered) {
    const place = target.where === 'local' ? 'the agent on this computer' : 'the deployed agent';
    return { ok: false, error: opened.timedOut ? TOO_LATE : `Couldn't reach ${place}.` };
  }
  const { status, headers, body } = opened;
  // Has to come before the general check, which would report a lock as a bare status.
  if (status === 401 || status === 403) return { ok: false, status, error: LOCKED };
  if (!isGood(status)) return refused(opened, `The agent answered with ${status}.`);
  const session = sessionOf(opened);
  if (session) return readSessionStream(target, session, status);
  // Without a content type, only the look of the body decides how it is read.
  const reply = extractReply(headers.get('content-type') ?? '', body);
  return { ok: true, status, ...(reply && { reply }), ...(body && { raw: body }) };
}

async function readSessionStream(
  { baseUrl }: AgentTarget,
  session: string,
  status: number,
): Promise<AgentChatReply> {
  // The id comes from the agent's answer, so it is encoded to stay one path segment: "a/b" becomes
  // "a%2Fb".
  const url = `${baseUrl}${EVE_SESSION_ROUTE}/${encodeURIComponent(session)}/stream`;
  // This request has a time limit of its own, on top of the one for opening the session.
  const stream = await readHttp(url, { timeoutMs: CHAT_TIMEOUT_MS });
  if (!stream.answered) {
    const error = stream.timedOut ? TOO_LATE : 'Lost the connection while the agent was answering.';
    return { ok: false, error };
  }
  if (!isGood(stream.status))
    return refused(stream, `The agent started answering, then stopped with ${stream.status}.`);
  const { reply, activity } = parseEveStream(stream.body);
  const said = { ...(reply && { reply }), ...(activity.length > 0 && { activity }) };
  // An agent that says nothing still leaves something to look at.
  const raw = Object.keys(said).length === 0 && beginningOf(stream.body, MAX_RAW);
  // The status is the one that opened the session: 201 there and 200 for the stream gives 201.
  // Once something was said, raw is false, and spreading false adds no field.
  return { ok: true, status, ...said, ...(raw && { raw }) };
}

type Answer = Extract<HttpRead, { answered: true }>;

/**
 * Redirects count as failures too: 299 passes, 300 doesn't.
 */
const isGood = (status: number) => status >= 200 && status < 300;

function sessionOf({ headers, body }: Answer): string | undefined {
  const { sessionId, id } = parseRecord(body) ?? {};
  // An empty header falls through to the body: with no header, {"id":"s1"} gives "s1". A body that
  // is no record yields no session.
  return headers.get('x-eve-session-id') || textOf(sessionId) || textOf(id);
}

const refused = ({ status, body }: Answer, error: string): AgentChatReply => ({
  ok: false,
  status,
  error,
  ...(body && { raw: beginningOf(body, MAX_RAW) }),
});
