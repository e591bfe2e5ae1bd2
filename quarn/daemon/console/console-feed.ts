import type { ConsoleFeedEvent } from '@/common/channels/quarn';
import type { ConsolePayload } from '@/common/daemon/console';
import { isRecord } from '@/common/daemon/json.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { type AgentRequest, localWork } from '@/quarn/daemon/server/local-work';
import type { OpenProject } from '@/quarn/daemon/server/project-scope';
import type { SelfAnswer } from '@/quarn/daemon/server/server';
import { pageChannels } from '@/system/page-channels';
import { AttentionNews, type AttentionNotice } from './attention-news';
import { consoleNow, forgetConsoles } from './console-payload';

const LIVE_MS = 3_000;
const IDLE_MS = 10_000;
/** After a read the cloud is left alone for so many times as long as that took, and so are the windows after they were told. */
const REST_TIMES = 9;
const LONGEST_REST_MS = 2_000;

type Problem = NonNullable<ConsoleFeedEvent['error']>;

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

/**
 * Keeps every window's command center up to date with one reader. What happens in this process (a run starts, an agent
 * asks, a build ends) is shown at once, joined with what the cloud said last; the cloud itself is read on a timer, and
 * also whenever somebody here knows that it changed. It reads while no window is open, too: attention that is new is
 * announced.
 */
export class ConsoleFeeder {
  /** By the id of the window's page: whether it shows the whole command center. */
  private readonly windows = new Map<number, boolean>();
  private shown = nothingShown();
  /** Counts what was shown from this process alone. */
  private tellings = 0;
  private requests = 0;

  private timer?: NodeJS.Timeout;
  private interval = 0;
  private inFlight = false;
  private forceQueued = false;
  private rest?: NodeJS.Timeout;
  /** Between two times that this process shows what it knows itself. */
  private breath?: NodeJS.Timeout;
  private isBehind = false;

  constructor(
    private readonly openProject: OpenProject,
    /** Reads a path of the daemon's own API as the app itself. */
    private readonly ask: (path: string) => Promise<SelfAnswer>,
    private readonly announce: (notice: AttentionNotice) => void,
  ) {
    localWork.on('changed', this.refresh).on('asked', this.tellRequest).on('accepted', this.noteAccepted);
    this.armTimer();
  }

  subscribeConsoleFeed(pageId: number, expanded = false): void {
    this.windows.set(pageId, expanded);
    this.armTimer();
    const { projectId } = this.openProject.getActiveScope();
    const data = projectId && consoleNow(projectId);
    if (data) this.send({ projectId, data, error: this.shown.problem }, [pageId]);
    // Every page that is opened subscribes. What it was just sent may have been read a moment ago.
    void this.readOnce(true, Boolean(data));
  }

  unsubscribeConsoleFeed(pageId: number): void {
    this.windows.delete(pageId);
  }

  /** A window that shows the whole command center is served at the faster rate. */
  setConsoleFeedExpanded(pageId: number, expanded: boolean): void {
    if (!this.windows.has(pageId)) return;
    this.windows.set(pageId, expanded);
    this.armTimer();
    if (expanded) void this.readOnce(true);
  }

  /** Something here changed: that is shown at once, and the cloud is read anew. */
  private readonly refresh = (): void => {
    this.tell();
    void this.readOnce(true);
  };

  /** At once, unless the last time is only just over: many agents that begin together are shown together. */
  private tell(): void {
    if (this.breath) {
      this.isBehind = true;
      return;
    }
    const begun = performance.now();
    try {
      this.tellNow();
    } catch (error) {
      // Whoever tells of a change must not fail by how it is shown.
      console.warn('[Brimlet Code] The command center could not be brought up to date:', error);
    }
    const goOn = () => {
      this.breath = undefined;
      if (!this.isBehind) return;
      this.isBehind = false;
      this.tell();
    };
    this.breath = setTimeout(goOn, (performance.now() - begun) * REST_TIMES).unref();
  }

  /** Another project was selected: what was known is of no use, and what waits there is no news. */
  resetConsoleFeed(): void {
    this.forget();
    this.refresh();
  }

  stopConsoleFeed(): void {
    localWork.off('changed', this.refresh).off('asked', this.tellRequest).off('accepted', this.noteAccepted);
    this.windows.clear();
    clearInterval(this.timer);
    this.timer = undefined;
    this.forget();
    this.forceQueued = false;
  }

  private forget(): void {
    clearTimeout(this.rest);
    clearTimeout(this.breath);
    this.rest = undefined;
    this.breath = undefined;
    this.isBehind = false;
    forgetConsoles();
    this.shown = nothingShown();
  }

  /** Shows what this process knows to have changed. */
  private tellNow(): void {
    const { projectId } = this.openProject.getActiveScope();
    const data = projectId && consoleNow(projectId);
    if (!data) return;
    this.tellings++;
    const text = JSON.stringify({ data });
    if (text !== this.shown.payload || projectId !== this.shown.projectId) this.take(projectId, text, data);
  }

  /**
   * One read at a time. Those that are asked for meanwhile become one more after it, however many they are; a tick of the
   * timer is dropped, because the next one reads the same.
   */
  private async readOnce(forced: boolean, mayBeRecent = !forced): Promise<void> {
    if (this.inFlight || this.rest) {
      this.forceQueued ||= forced;
      return;
    }
    const { projectId } = this.openProject.getActiveScope();
    if (!projectId) {
      if (this.shown.projectId || forced) this.send({ projectId: null, data: null });
      this.shown.projectId = undefined;
      this.shown.payload = undefined;
      return;
    }
    this.inFlight = true;
    const begun = Date.now();
    try {
      await this.read(projectId, forced, mayBeRecent);
    } finally {
      this.inFlight = false;
      this.restFor(Math.min(LONGEST_REST_MS, (Date.now() - begun) * REST_TIMES));
      if (this.timer) this.armTimer();
    }
  }

  /** Agents at work give a reason to read many times a second: what this process knows shows at once all the same. */
  private restFor(ms: number): void {
    const goOn = () => {
      this.rest = undefined;
      if (!this.forceQueued) return;
      this.forceQueued = false;
      void this.readOnce(true);
    };
    if (ms > 0) this.rest = setTimeout(goOn, ms).unref();
    else goOn();
  }

  private async read(projectId: string, forced: boolean, mayBeRecent: boolean): Promise<void> {
    // What one project's agents do is never shown under another one's name.
    const isStale = () => this.openProject.getActiveScope().projectId !== projectId;
    const told = this.tellings;
    try {
      const { ok, status, text } = await this.ask(
        `/v1/projects/${encodeURIComponent(projectId)}/console${mayBeRecent ? '?recent=1' : ''}`,
      );
      if (isStale()) return;
      // Something here changed and was shown while this was on its way: the read that follows is newer.
      if (ok && told !== this.tellings && this.forceQueued) return;
      if (!ok) return this.fail(projectId, { status, message: 'Console read failed.' });
      const { shown } = this;
      const isNews = shown.problem !== null || text !== shown.payload || projectId !== shown.projectId;
      if (!forced && !isNews) return;
      const answer = parse(text);
      if (answer === undefined) {
        shown.payload = text;
        shown.projectId = projectId;
        const error = { message: 'Console returned something unreadable.' };
        return this.send({ projectId, data: null, error });
      }
      shown.problem = null;
      this.take(projectId, text, consoleFeedDataFromResponse(answer));
    } catch (error) {
      if (!isStale()) this.fail(projectId, { message: messageOf(error) });
    }
  }

  private take(projectId: string, payload: string, data: ConsolePayload | null): void {
    const { shown } = this;
    shown.projectId = projectId;
    shown.payload = payload;
    shown.hasLiveWork = consoleFeedHasLiveWork({ data });
    const notice = data && shown.news.fresh(projectId, data);
    if (notice) this.tellOwner(notice);
    this.send({ projectId, data, error: shown.problem });
  }

  /** The agents of this computer stay in view, and can be stopped, while the cloud doesn't answer. */
  private fail(projectId: string, problem: Problem): void {
    this.shown.problem = problem;
    this.send({ projectId, data: consoleNow(projectId) ?? null, error: problem });
  }

  private send(
    {
      projectId,
      data,
      error = null,
    }: Pick<ConsoleFeedEvent, 'projectId' | 'data'> & Partial<ConsoleFeedEvent>,
    to: Iterable<number> = this.windows.keys(),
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
  private armTimer(): void {
    const isExpanded = [...this.windows.values()].includes(true);
    const wanted = isExpanded || this.shown.hasLiveWork ? LIVE_MS : IDLE_MS;
    if (this.timer && this.interval === wanted) return;
    clearInterval(this.timer);
    this.interval = wanted;
    this.timer = setInterval(() => void this.readOnce(false), wanted).unref();
  }

  /** What an agent asks is news at once, without waiting for any read. */
  private readonly tellRequest = (request: AgentRequest): void => {
    const { taskId, title, body, href } = request;
    const open = this.openProject.getActiveScope().projectId;
    const projectId = request.projectId?.trim() || open || '';
    if (request.isWaitedFor && projectId === open) return;
    if (taskId) this.shown.news.noteQuestion(taskId);
    this.tellOwner({
      projectId,
      fresh: [`agent-request:${++this.requests}`],
      total: 1,
      kind: 'ask',
      title,
      ...(body && { body }),
      href,
    });
  };

  private readonly noteAccepted = (taskId: string): void => this.shown.news.noteAccepted(taskId);

  private tellOwner(notice: AttentionNotice): void {
    try {
      this.announce(notice);
    } catch (error) {
      console.warn('[Brimlet Code] New attention could not be announced:', error);
    }
  }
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

/** The text as JSON; null when it is empty, nothing when it is no JSON. */
function parse(text: string): unknown {
  if (text === '') return null;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
