/*
 * Turns the console payload of a project into the words and offers of the command center.
 * `commandCenterGuidance` lets `advise` pick a single message by a fixed precedence and adds the
 * task counts, while `hudSummary` makes a shorter choice for one line. A guidance carries just the
 * kind and id of its target; `actOnGuidance` looks that id up again in the feed it is given, so an
 * old card can point at something that has gone. No state is kept here: the feed, the runs and the
 * current time come in as arguments.
 */
import { AGENT_ORDER } from '@/common/agents/agent-catalogue';
import { toDetectorId } from '@/common/agents/agent-ids.pure';
import type { DeckAnchor, DeckSize } from '@/common/channels/shell';
import {
  BROKEN_OFF,
  type CommandActivity,
  type ConsoleAgent,
  type ConsoleAsk,
  type ConsolePayload,
  type HandoverItem,
} from '@/common/daemon/console';
import { attentionWords } from '@/common/tasks/attention-words.pure';
import { elapsedLabel } from '@/common/text/duration.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { plural } from '@/common/text/title-case.pure';

/** A live run as the command center shows it. */
export type ConsoleSession = ConsoleAgent & { appName?: string };

/** Every live run of the project, those on an app with its name. */
export function sessionsOf(feed: ConsolePayload | null): ConsoleSession[] {
  if (!feed) return [];
  // An app without an agent adds nothing. With Shop (has an agent), Blog (has none) and one
  // unattached run, the result has two entries, and the Shop run comes first.
  const onApps = feed.apps.flatMap(({ agent, name }) => (agent ? [{ ...agent, appName: name }] : []));
  return [...onApps, ...feed.unattached];
}

/**
 * Queued counts as live too, so work that has yet to begin is already told as under way.
 */
export function isLiveActivity({ status }: { status: string }): boolean {
  return status === 'queued' || status === 'running';
}

/** An operation that failed and wasn't repeated since. The newest come first. */
function openFailure(activities: readonly CommandActivity[]): CommandActivity | undefined {
  // Two operations without an app id also match here, as long as their kind is the same.
  const isSameWork = (a: CommandActivity, b: CommandActivity) => a.kind === b.kind && a.appId === b.appId;
  const newest = (one: CommandActivity) => activities.find((other) => isSameWork(one, other));
  // Relies on the newest-first order: `newest` finds the first entry of the same work, and a
  // failure counts if it is that very entry. For [shop succeeded, shop failed] the failure is
  // passed over; for [blog succeeded, shop failed] it is returned. A later attempt hides the
  // failure whatever its status, even while it is still queued.
  return activities.find((activity) => activity.status === 'failed' && newest(activity) === activity);
}

export function needsYouCount(feed: Pick<ConsolePayload, 'asks' | 'attention'> | null): number {
  return feed ? feed.asks.length + feed.attention.length : 0;
}

const DAY = 24 * 60 * 60 * 1000;

export function recentHandovers(items: readonly HandoverItem[], now: number): HandoverItem[] {
  // A delivery exactly 24 hours old is out already. A time that reads as NaN fails the comparison
  // and drops out as well.
  return items.filter(({ deliveredAt }) => now - readTime(deliveredAt) < DAY);
}

export function hudElapsed(since: number | string, now: number): string {
  const start = readTime(since);
  // An unreadable time gives an empty text instead of a label made from NaN.
  return Number.isNaN(start) ? '' : elapsedLabel(now - start);
}

/** What a run is about, in the words that are there. */
export function sessionWorkLabel(session: ConsoleSession): string {
  const { taskTitle, appName, channelName, headline } = session;
  // `||` lets empty strings fall through like missing ones. A run without a task title or app in
  // the channel `news` reads "#news", even if it has a headline.
  return taskTitle || appName || (channelName ? `#${channelName}` : '') || headline || 'Working';
}

/** What the run is about that waits for an answer. */
export function workOfAsk({ runKey }: ConsoleAsk, sessions: readonly ConsoleSession[]): string | undefined {
  const session = sessions.find((one) => one.runKey === runKey);
  return session && sessionWorkLabel(session);
}

export function attentionTitle(count: number): string {
  return count === 1 ? '1 thing needs you' : `${count} things need you`;
}

/**
 * Check `kind` before reading the runs: a single one is in `session`, several are in `sessions`,
 * and the other kinds have neither.
 */
export type HudSummary =
  | { kind: 'one'; label: string; attention: number; session: ConsoleSession }
  | { kind: 'many'; label: string; attention: number; sessions: ConsoleSession[] }
  | { kind: 'attention' | 'idle'; label: string; attention: number };

/** The whole command center in one line. */
export function hudSummary(sessions: ConsoleSession[], waiting: number, apps = 0): HudSummary {
  // Runs take the line before things that wait, so `attention` carries the waiting count along;
  // otherwise it would be lost while agents work.
  const [first] = sessions;
  if (first && sessions.length === 1) {
    return { kind: 'one', label: sessionWorkLabel(first), attention: waiting, session: first };
  }
  if (first) {
    return { kind: 'many', label: `${sessions.length} agents working`, attention: waiting, sessions };
  }
  // How much it is stands beside it.
  if (waiting > 0) return { kind: 'attention', label: 'Waiting for you', attention: waiting };
  const label = apps > 0 ? `${plural(apps, 'app')} running` : 'Nothing running';
  return { kind: 'idle', label, attention: 0 };
}

export interface GuidanceTarget {
  /** `retry` and `prompt` need no id; the others name something of the same payload. */
  kind: 'retry' | 'prompt' | 'ask' | 'attention' | 'activity' | 'task';
  /**
   * Compared with the item's own `id` for asks, attention and activities, but with `taskId` for a
   * task.
   */
  id?: string;
}

/**
 * `actionLabel` and `target` are set together: a card that has nothing to open leaves out both.
 */
export interface DeckGuidance {
  mode: 'act' | 'wait' | 'offline' | 'ok';
  eyebrow: string;
  title: string;
  detail: string;
  actionLabel?: string;
  target?: GuidanceTarget;
  localApps: number;
  taskCount: number;
  subtaskDone: number;
  subtaskTotal: number;
}

type Advice = Omit<DeckGuidance, 'localApps' | 'taskCount' | 'subtaskDone' | 'subtaskTotal'>;

interface FeedState {
  error: boolean;
  loading: boolean;
  /** Questions of the daemon that are shown right below. */
  decisions?: number;
}

/**
 * The first branch that applies wins, so their order is the priority. Moving one changes what
 * hides what: a failed publish, for example, stays hidden while an agent is running or a question
 * is open.
 */
function advise(
  feed: ConsolePayload | null,
  sessions: ConsoleSession[],
  { error, loading, decisions = 0 }: FeedState,
): Advice {
  // Comes before the look at the feed, because an older feed may still be at hand when the
  // connection fails.
  if (error) {
    return {
      mode: 'offline',
      eyebrow: 'Not connected',
      title: 'Your team can’t be reached',
      detail: 'What you see may be old. Your agents go on with what they were doing.',
      actionLabel: 'Try again',
      target: { kind: 'retry' },
    };
  }
  if (!feed) {
    return {
      mode: 'wait',
      eyebrow: loading ? 'One moment' : 'Command center',
      title: loading ? 'Reading your project…' : 'No project is open',
      detail: loading ? '' : 'Choose a project to see its team.',
    };
  }
  // No target here, since the permission is given or denied below the card itself.
  if (decisions > 0) {
    return {
      mode: 'act',
      eyebrow: 'Needs you',
      title: 'Your permission is needed',
      detail: 'Approve or deny it below.',
    };
  }
  const [ask] = feed.asks;
  if (ask) {
    const isOver = ask.type === BROKEN_OFF;
    return {
      mode: 'act',
      eyebrow: 'Needs you',
      title: isOver ? 'A request didn’t get its answer' : 'An agent has a question',
      detail: ask.title || ask.message || 'Work goes on once you have answered.',
      actionLabel: isOver ? 'Look into it' : 'Answer',
      target: { kind: 'ask', id: ask.id },
    };
  }
  const [item] = feed.attention;
  if (item) {
    const { title, action } = attentionWords(item);
    return {
      mode: 'act',
      eyebrow: 'Needs you',
      title,
      detail: item.title,
      actionLabel: action,
      target: { kind: 'attention', id: item.id },
    };
  }
  const [session] = sessions;
  if (session) {
    const title = sessions.length === 1 ? sessionWorkLabel(session) : `${sessions.length} agents are working`;
    return { mode: 'wait', eyebrow: 'Under way', title, detail: 'You’ll hear when something needs you.' };
  }
  // Reached only when `sessions` is empty. A task that has workers all the same is being worked on
  // by a run that isn't listed here, which the card puts down to another computer.
  const elsewhere = feed.activeTasks.find(({ work }) => work.workers.length > 0);
  if (elsewhere) {
    const { title, taskId } = elsewhere;
    return {
      mode: 'wait',
      eyebrow: 'Under way',
      title,
      detail: 'Another of your computers works on it.',
      actionLabel: 'Open',
      target: { kind: 'task', id: taskId },
    };
  }
  const activity = feed.activities.find(isLiveActivity);
  // Without a task id the card tells of the operation but offers no button.
  if (activity) {
    return {
      mode: 'wait',
      eyebrow: 'Under way',
      title: activity.title,
      detail: activity.detail ?? '',
      ...(activity.taskId ? { actionLabel: 'Open', target: { kind: 'activity', id: activity.id } } : {}),
    };
  }
  const failure = openFailure(feed.activities);
  if (failure) {
    const { kind, title: work, appName } = failure;
    const isPublish = kind === 'deploy';
    // A failed deploy of Shop reads "Publishing Shop", and just "Publishing" without an app name.
    // Other kinds quote their title and name the app at the end of the sentence.
    const what = isPublish ? ['Publishing', appName].filter(Boolean).join(' ') : `“${work}”`;
    // Spreading a falsy value adds no fields, so a failure with neither a task nor an app gets no
    // button.
    const canOpen = failure.taskId || failure.appId;
    return {
      mode: 'act',
      eyebrow: 'Needs review',
      title: `${what} didn’t work${appName && !isPublish ? ` for ${appName}` : ''}`,
      detail: failure.error || failure.detail || '',
      ...(canOpen && { actionLabel: 'Look into it', target: { kind: 'activity', id: failure.id } }),
    };
  }
  // Tasks with workers were caught further up, so nobody is on the one that is left.
  const [task] = feed.activeTasks;
  if (task) {
    return {
      mode: 'ok',
      eyebrow: 'Ready to go on',
      title: task.title,
      detail: 'Nobody is on it right now.',
      actionLabel: 'Open',
      target: { kind: 'task', id: task.taskId },
    };
  }
  return {
    mode: 'ok',
    eyebrow: 'All clear',
    title: 'Nothing waits for you',
    detail: 'Your team is free for something new.',
    actionLabel: 'Ask your team',
    target: { kind: 'prompt' },
  };
}

/** The apps that run on this computer. */
export const runningApps = (feed: ConsolePayload | null): number =>
  feed?.apps.filter(({ server }) => server).length ?? 0;

/** The one thing to know, and to do, about the project now. */
export function commandCenterGuidance(
  feed: ConsolePayload | null,
  sessions: ConsoleSession[],
  state: FeedState,
): DeckGuidance {
  // The counts don't depend on the advice: an offline card still sums up the feed it has, and
  // without a feed they are 0. Tasks at 1 of 4 and 2 of 3 subtasks give 3 of 7.
  const tasks = feed?.activeTasks ?? [];
  return {
    ...advise(feed, sessions, state),
    localApps: runningApps(feed),
    taskCount: tasks.length,
    subtaskDone: tasks.reduce((sum, { subtaskDone }) => sum + subtaskDone, 0),
    subtaskTotal: tasks.reduce((sum, { subtaskTotal }) => sum + subtaskTotal, 0),
  };
}

/** Work with its task, or with the channel it goes on in. */
export interface WorkPlace {
  taskId?: string;
  taskTitle?: string;
  channelId?: string;
  /** Of the agent that is on it. */
  runKey?: string;
}

/**
 * `retry` and `prompt` must keep the names of their target kinds, because `actOnGuidance` calls
 * them by kind.
 */
export interface GuidanceActions {
  retry: () => void;
  prompt: () => void;
  openAsk: (ask: ConsoleAsk) => void;
  openActivity: (activity: CommandActivity) => void;
  openWork: (work: WorkPlace) => void;
}

/** Does what the status card offers. What has gone since it was drawn is left alone. */
export function actOnGuidance(
  feed: ConsolePayload | null,
  { kind, id }: GuidanceTarget,
  actions: GuidanceActions,
): void {
  const byId = (item: { id: string }) => item.id === id;
  if (kind === 'retry' || kind === 'prompt') actions[kind]();
  else if (kind === 'ask') {
    const ask = feed?.asks.find(byId);
    if (ask) actions.openAsk(ask);
  } else if (kind === 'activity') {
    const activity = feed?.activities.find(byId);
    if (activity) actions.openActivity(activity);
  } else {
    // For attention the list is narrowed by item id first, so the search below takes whatever is
    // left. A task is searched by `taskId` among the active tasks.
    const tasks = kind === 'attention' ? feed?.attention.filter(byId) : feed?.activeTasks;
    const task = tasks?.find(({ taskId }) => kind === 'attention' || taskId === id);
    // Both lists say `title` where a `WorkPlace` says `taskTitle`. The other fields go along, such
    // as the channel of an attention item.
    if (task) actions.openWork({ ...task, taskTitle: task.title });
  }
}

/** Where an agent stands in every list; those nobody knows come last. */
export function agentRank(agent: string): number {
  const index = (AGENT_ORDER as readonly string[]).indexOf(toDetectorId(agent));
  // `indexOf` gives -1 for an unknown agent, which would sort it to the front; 99 puts it at the
  // end as long as the order is shorter than that.
  return index < 0 ? 99 : index;
}

/**
 * `Record` makes the type check fail when an anchor is added without a label.
 */
export const ANCHOR_LABEL: Record<DeckAnchor, string> = {
  'top-left': 'Top left',
  'top-center': 'Top center',
  'top-right': 'Top right',
};
export const SIZE_LABEL: Record<DeckSize, string> = {
  compact: 'Compact',
  left: 'Left column',
  right: 'Right column',
  wide: 'Full width',
};
