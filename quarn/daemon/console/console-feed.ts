import type { ConsoleFeedEvent } from '@/common/channels/quarn';
import type { ConsolePayload } from '@/common/daemon/console';
import { isRecord } from '@/common/daemon/json.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { onCommandActivityChanged } from '@/quarn/daemon/server/command-center-activity';
import { connectConsoleFeed } from '@/quarn/daemon/server/console-signal';
import { getActiveScope } from '@/quarn/daemon/server/project-scope';
import { pageChannels } from '@/system/page-channels';
import { AttentionNews, type AttentionNotice } from './attention-news';
import { consoleNow, forgetConsoles, questionsMayDiffer } from './console-payload';

/**
 * Keeps every window's command center up to date with one reader. What happens in this process (a run starts, an agent
 * asks, a build ends) is shown at once, joined with what the cloud said last; the cloud itself is read on a timer, and
 * also whenever somebody here knows that it changed. Attention that is new is announced to one listener.
 */

const LIVE_MS = 3_000;
const IDLE_MS = 10_000;

/** Calls the daemon's own API as the app itself. */
export type ConsoleFeedTransport = (request: {
  method: string;
  path: string;
}) => Promise<{ ok: boolean; status: number; text: string }>;

type AttentionListener = (notice: AttentionNotice) => void;
type Problem = NonNullable<ConsoleFeedEvent['error']>;

/** By the id of the window's page. */
const subscribers = new Map<number, { options: Record<string, unknown>; expanded: boolean }>();
let listener: AttentionListener | undefined;
let transport: ConsoleFeedTransport | undefined;

let timer: NodeJS.Timeout | undefined;
let interval = 0;
let inFlight = false;
let forceQueued = false;

/** What windows show. */
interface Shown {
  projectId?: string;
  /** The answer as text: comparing it costs no parsing. */
  payload?: string;
  problem: Problem | null;
  hasLiveWork: boolean;
  news: AttentionNews;
}

const nothingShown = (): Shown => ({ problem: null, hasLiveWork: false, news: new AttentionNews() });
let shown = nothingShown();
/** Counts what was shown from this process alone. */
let tellings = 0;
let requests = 0;

export function subscribeConsoleFeed(pageId: number, options: Record<string, unknown> = {}): void {
  subscribers.set(pageId, { options, expanded: options.expanded === true });
  armTimer();
  const { projectId } = getActiveScope();
  const data = projectId && consoleNow(projectId);
  if (data) send({ projectId, data, error: shown.problem }, [pageId]);
  void readOnce(true);
}

export function unsubscribeConsoleFeed(pageId: number): void {
  subscribers.delete(pageId);
  if (!isWatched()) stopTimer();
}

/** A window that shows the whole command center is served at the faster rate. */
export function setConsoleFeedExpanded(pageId: number, expanded: boolean): void {
  const subscription = subscribers.get(pageId);
  if (!subscription) return;
  subscription.expanded = expanded;
  armTimer();
  if (expanded) void readOnce(true);
}

function refreshConsoleFeed(): void {
  questionsMayDiffer();
  if (!isWatched()) return;
  tellNow();
  void readOnce(true);
}

/** Another project was selected: what was known is of no use, and what waits there is no news. */
export function resetConsoleFeed(): void {
  forget();
  refreshConsoleFeed();
}

export function setConsoleFeedTransport(call: ConsoleFeedTransport | undefined): void {
  transport = call;
}

/** A listener keeps the feed reading even while no window is open. */
export function setAttentionListener(listen: AttentionListener | undefined): void {
  listener = listen;
  if (listen) armTimer();
  else if (!isWatched()) stopTimer();
}

/** Announces an agent's own request to the owner, without waiting for any read. */
export function notifyAgentRequest(
  projectId: string | undefined,
  title: string,
  body: string | undefined,
  href: string,
): void {
  announce({
    projectId: projectId?.trim() || getActiveScope().projectId || '',
    fresh: [`agent-request:${++requests}`],
    total: 1,
    kind: 'ask',
    title,
    ...(body && { body }),
    href,
  });
}

export function stopConsoleFeed(): void {
  listener = undefined;
  subscribers.clear();
  stopTimer();
  forget();
  forceQueued = false;
}

/** The snapshot in an answer of the console route, or in the bare form of an older one. */
function consoleFeedDataFromResponse(answer: unknown): ConsolePayload | null {
  if (!isRecord(answer)) return null;
  return ('data' in answer ? answer.data : answer) as ConsolePayload | null;
}

/** Whether something is going on that is worth reading more often for. Counts alone are not. */
export function consoleFeedHasLiveWork(answer: unknown): boolean {
  const data = consoleFeedDataFromResponse(answer) as Partial<ConsolePayload> | null;
  if (!data) return false;
  const { apps = [], unattached = [], asks = [], attention = [], activeTasks = [], activities = [] } = data;
  return (
    apps.some(({ agent }) => agent) ||
    [unattached, asks, attention, activeTasks].some(({ length }) => length > 0) ||
    activities.some(({ status }) => status === 'queued' || status === 'running')
  );
}

const isWatched = () => subscribers.size > 0 || listener !== undefined;

function forget(): void {
  forgetConsoles();
  shown = nothingShown();
}

/** Shows what this process knows to have changed. */
function tellNow(): void {
  const { projectId } = getActiveScope();
  const data = projectId && consoleNow(projectId);
  if (!data) return;
  tellings++;
  const text = JSON.stringify({ data });
  if (text !== shown.payload || projectId !== shown.projectId) take(projectId, text, data);
}

/**
 * One read at a time. Those that are asked for meanwhile become one more after it, however many they are; a tick of the
 * timer is dropped, because the next one reads the same.
 */
async function readOnce(forced: boolean): Promise<void> {
  if (inFlight) {
    forceQueued ||= forced;
    return;
  }
  const { projectId } = getActiveScope();
  if (!projectId) {
    if (shown.projectId || forced) send({ projectId: null, data: null });
    shown.projectId = undefined;
    shown.payload = undefined;
    return;
  }
  if (!transport) return;
  inFlight = true;
  try {
    await read(transport, projectId, forced);
  } finally {
    inFlight = false;
    if (forceQueued) {
      forceQueued = false;
      void readOnce(true);
    }
    if (timer) armTimer();
  }
}

async function read(call: ConsoleFeedTransport, projectId: string, forced: boolean): Promise<void> {
  // What one project's agents do is never shown under another one's name.
  const isStale = () => getActiveScope().projectId !== projectId;
  const told = tellings;
  try {
    const path = `/v1/projects/${encodeURIComponent(projectId)}/console`;
    const { ok, status, text } = await call({ method: 'GET', path });
    if (isStale()) return;
    // Something here changed and was shown while this was on its way: the read that follows is newer.
    if (ok && told !== tellings && forceQueued) return;
    if (!ok) return fail(projectId, { status, message: 'Console read failed.' });
    const isNews = shown.problem !== null || text !== shown.payload || projectId !== shown.projectId;
    if (!forced && !isNews) return;
    const answer = parse(text);
    if (answer === undefined) {
      shown.payload = text;
      shown.projectId = projectId;
      send({ projectId, data: null, error: { message: 'Console returned something unreadable.' } });
      return;
    }
    shown.problem = null;
    take(projectId, text, consoleFeedDataFromResponse(answer));
  } catch (error) {
    if (!isStale()) fail(projectId, { message: messageOf(error) });
  }
}

/** The text as JSON; null when it is empty, nothing when it is no JSON. */
function parse(text: string): unknown {
  if (text === '') return null;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function take(projectId: string, text: string, data: ConsolePayload | null): void {
  shown.payload = text;
  shown.projectId = projectId;
  shown.hasLiveWork = consoleFeedHasLiveWork({ data });
  const notice = data && shown.news.fresh(projectId, data);
  if (notice) announce(notice);
  send({ projectId, data, error: shown.problem });
}

/** The agents of this computer stay in view, and can be stopped, while the cloud doesn't answer. */
function fail(projectId: string, problem: Problem): void {
  shown.problem = problem;
  send({ projectId, data: consoleNow(projectId) ?? null, error: problem });
}

function send(
  { projectId, data, error = null }: Pick<ConsoleFeedEvent, 'projectId' | 'data'> & Partial<ConsoleFeedEvent>,
  to: Iterable<number> = subscribers.keys(),
): void {
  const event: ConsoleFeedEvent = { projectId, data, error, at: Date.now() };
  for (const pageId of to) {
    try {
      pageChannels().sendTo(pageId, 'quarn:console:feed', event);
    } catch {
      // A window that can't be told reads again when it subscribes anew.
    }
  }
}

/** Makes the timer run at the rate that is wanted now. It never keeps the process alive. */
function armTimer(): void {
  if (!isWatched()) return;
  const isExpanded = [...subscribers.values()].some(({ expanded }) => expanded);
  const wanted = isExpanded || shown.hasLiveWork ? LIVE_MS : IDLE_MS;
  if (timer && interval === wanted) return;
  stopTimer();
  interval = wanted;
  timer = setInterval(() => void readOnce(false), wanted);
  timer.unref();
}

function stopTimer(): void {
  clearInterval(timer);
  timer = undefined;
}

function announce(notice: AttentionNotice): void {
  try {
    listener?.(notice);
  } catch (error) {
    console.warn('[Brimlet Code] New attention could not be announced:', error);
  }
}

onCommandActivityChanged(refreshConsoleFeed);
connectConsoleFeed({
  refresh: refreshConsoleFeed,
  reset: resetConsoleFeed,
  subscribe: subscribeConsoleFeed,
  unsubscribe: unsubscribeConsoleFeed,
  setExpanded: setConsoleFeedExpanded,
  notifyAgentRequest,
});
