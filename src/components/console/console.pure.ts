import { appServesAPage } from '@/common/apps/app-types.pure';
import type { ConsoleAgent, ConsoleApp, ConsoleAsk, ConsolePayload } from '@/common/daemon/console';
import { to } from '@/common/daemon/routes';
import type { ProjectTask } from '@/common/records/project-task';
import { roleMeta } from '@/common/tasks/roles.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { aiTaskHref, channelHref, channelTaskHref } from '@/src/components/common/page-links.pure';
import { stopPathOf } from '@/src/quarn-client/talk-place.pure';

/** What goes on in the project, in one sentence. */
export function consoleHeadline({ apps, unattached }: Pick<ConsolePayload, 'apps' | 'unattached'>): string {
  if (apps.length === 0) return 'This project has no apps yet.';
  const worked = apps.filter(({ agent }) => agent).length;
  const alone = apps.filter(({ agent, server }) => !agent && server).length;
  const others = unattached.length;
  const parts = [
    worked > 0 && `${worked} being worked on`,
    alone > 0 && `${alone} running with nobody on ${alone === 1 ? 'it' : 'them'}`,
    worked + alone + others === 0 && 'Nothing is running on this computer right now',
    others > 0 && `${others} ${others === 1 ? 'agent is' : 'agents are'} on work that isn't one app`,
  ];
  return `${parts.filter(Boolean).join(' · ')}.`;
}

export interface Watchable {
  run: ConsoleAgent;
  app?: ConsoleApp;
}

/** Everybody at work, those on apps first. */
export const watchList = ({ apps, unattached }: Pick<ConsolePayload, 'apps' | 'unattached'>): Watchable[] => [
  ...apps.flatMap((app) => (app.agent ? [{ run: app.agent, app }] : [])),
  ...unattached.map((run) => ({ run })),
];

export const askOf = (asks: readonly ConsoleAsk[], run: ConsoleAgent): ConsoleAsk | undefined =>
  asks.find(({ runKey }) => runKey === run.runKey) ??
  asks.find(({ conversationId }) => conversationId && conversationId === run.conversationId);

/** Whoever was watched and has ended gives way to one that waits for an answer, else to the first of the others. */
export const watchedOf = (
  live: readonly Watchable[],
  asks: readonly ConsoleAsk[],
  chosen: string | undefined,
): Watchable | undefined =>
  live.find(({ run }) => run.runKey === chosen) ?? live.find(({ run }) => askOf(asks, run)) ?? live[0];

export const workerLabel = ({ isOwnWork, role }: Pick<ConsoleAgent, 'isOwnWork' | 'role'>) =>
  isOwnWork ? 'Agent' : (roleMeta(role || 'pm')?.label ?? 'Project Manager');

/** Where an agent answers that works on no step of a plan. */
export function talkHref(projectId: string, run: ConsoleAgent): string | null {
  const { taskId, isOwnWork, taskTitle, channelId } = run;
  if (taskId && isOwnWork) return aiTaskHref(taskId);
  if (!channelId) return null;
  return taskId
    ? channelTaskHref(projectId, channelId, taskId, taskTitle)
    : channelHref(projectId, channelId);
}

/** Where the daemon ends a run. A step is stopped as such, or its plan would start it again. */
export function stopPath(
  run: Pick<ConsoleAgent, 'runKey' | 'isOwnWork' | 'subtaskId' | 'conversationId' | 'channelId'>,
) {
  const { runKey, isOwnWork, subtaskId, conversationId, channelId } = run;
  if (subtaskId) return to('/project-tasks/:taskId/stop', { taskId: subtaskId });
  if (isOwnWork) return to('/tasks/:taskId/run/stop', { taskId: runKey });
  if (conversationId) return stopPathOf({ conversationId });
  return channelId ? stopPathOf({ channelId }) : null;
}

/** Where an app is looked at: on this computer, as a preview, or as everybody has it. */
export type AppView = 'local' | 'preview' | 'live';

export const viewAddress = (app: ConsoleApp, view: AppView): string | null => {
  if (!appServesAPage(app.type)) return null;
  if (view === 'local') return app.server?.url ?? null;
  return view === 'preview' ? app.previewEmbedUrl : app.liveEmbedUrl;
};

/** The views that have something to show, the nearest to the work first. */
export const viewsOf = (app: ConsoleApp): AppView[] =>
  (['local', 'preview', 'live'] as const).filter((view) =>
    view === 'local' ? app.server : view === 'preview' ? app.previewUrl : app.liveUrl,
  );

export function appStatusLine(app: ConsoleApp, view: AppView): string {
  const { server } = app;
  const type = (app.type ?? server?.kind ?? 'app').replace(/[-_]/g, ' ');
  if (view !== 'local') {
    const up = view === 'preview' ? app.previewUrl : app.liveUrl;
    return `${type} · ${up ? `${view} is up` : `nothing on ${view} yet`}`;
  }
  if (!server) return `${type} · not running`;
  const how = [
    server.kind === 'mobile' ? 'simulator' : 'hot reload',
    server.adopted ? 'started by the agent' : server.script,
  ];
  return `${type} :${server.port} · ${how.filter(Boolean).join(' · ')}`;
}

export interface PlanBar {
  id: string;
  name: string;
  title: string;
  /** In percent of the chart's width; nothing for a step that hasn't started. */
  left: number;
  width: number;
  running: boolean;
  /** In milliseconds. */
  took: number | null;
}

type PlanStep = Pick<ProjectTask, 'id' | 'key' | 'title' | 'role' | 'startedAt' | 'endedAt'>;

const LEAST_WIDTH = 1.5;
const timeOf = (text: string | null) => {
  const time = readTime(text);
  return Number.isNaN(time) ? null : time;
};
const within = (value: number, most: number) => Math.min(Math.max(0, value), Math.max(0, most));

/** When each step of a plan was worked on, from the approval until now or until the last one ended. */
export function planChart(
  steps: readonly PlanStep[],
  approvedAt: string | null,
  now: number,
): { bars: PlanBar[]; span: number | null } {
  const times = steps.map(({ startedAt, endedAt }) => ({ from: timeOf(startedAt), to: timeOf(endedAt) }));
  const starts = times.flatMap(({ from }) => from ?? []);
  const start = timeOf(approvedAt) ?? (starts.length > 0 ? Math.min(...starts) : null);
  const working = times.some(({ from, to }) => from !== null && to === null);
  const ends = times.flatMap(({ to }) => to ?? []);
  const last = working ? now : Math.max((start ?? 0) + 1000, ...ends, ...starts);
  const span = start === null ? null : last > start ? last - start : 1000;
  const bars = steps.map(({ id, key, title, role }, index): PlanBar => {
    const { from, to } = times[index]!;
    const bar = {
      id,
      name: key ?? roleMeta(role)?.short ?? '',
      title,
      running: from !== null && to === null,
    };
    if (start === null || span === null || from === null) return { ...bar, left: 0, width: 0, took: null };
    const took = (to ?? now) - from;
    const left = within(((from - start) / span) * 100, 100);
    const width = within(Math.max(LEAST_WIDTH, (took / span) * 100), 100 - left);
    return { ...bar, left, width, took };
  });
  return { bars, span };
}
