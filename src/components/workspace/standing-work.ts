import { useEffect } from 'react';
import type { GoalStatus, WorkspaceCronJob, WorkspaceGoal } from '@/common/records/workspace-agent';
import { goalPrompt } from '@/common/tasks/goal-prompt.pure';
import { nextTurn } from '@/common/text/interval-cron.pure';
import { cancelAiAgentTask } from '@/src/actions/ai-agent-tasks';
import { startAiTask } from '@/src/components/ai-tasks/start-ai-task';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useWorkspaceRead } from './use-workspace-read';

/** Goals and jobs lie in the project's workspace; this computer begins their tasks when they are due. */
export function workspace() {
  const desktop = desktopApi();
  if (!desktop)
    throw new Error('Goals and schedules run on your computer. Open this page in the Brimlet app.');
  return desktop;
}

/** A list of this project that is read again whenever this computer did something for it. */
function useWork<T>(kind: string, read: (projectId: string) => Promise<T[]>, projectId: string) {
  const { data, error, reload } = useWorkspaceRead(`${kind}?projectId=${projectId}`, () => read(projectId));
  useEffect(() => {
    const desktop = desktopApi();
    const stops = [desktop?.onWorkspaceCronJobRun(reload), desktop?.onWorkspaceGoalHeartbeat(reload)];
    return () => {
      for (const stop of stops) stop?.();
    };
  }, [reload]);
  return { items: data, error: error && `The list couldn’t be read. ${error.message}`, reload };
}

const readGoals = async (projectId: string) => workspace().workspaceListGoals(projectId);
const readJobs = async (projectId: string) => workspace().workspaceListCronJobs(projectId);
export const useGoals = (projectId: string) => useWork<WorkspaceGoal>('goals', readGoals, projectId);
export const useCronJobs = (projectId: string) => useWork<WorkspaceCronJob>('jobs', readJobs, projectId);

export type GoalDraft = Pick<
  WorkspaceGoal,
  'name' | 'description' | 'successCriteria' | 'agentMessage' | 'model' | 'heartbeatIntervalMinutes'
>;

/** When a job begins next on this computer; one that isn't kept yet counts from now. */
export const nextTurnOf = ({
  intervalValue: value,
  intervalUnit: unit,
  hour,
  createdAt,
}: Pick<WorkspaceCronJob, 'intervalValue' | 'intervalUnit' | 'hour'> & { createdAt?: string }) =>
  nextTurn({ value, unit, hour, since: Date.parse(createdAt ?? '') || Date.now() });

const turnTime = new Intl.DateTimeFormat(undefined, {
  weekday: 'short',
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
});
/** "Mon, Jan 4, 12:00 AM", or "Mon 4 Jan, 00:00" where people write it so. */
export const turnLabel = (time: Date) => turnTime.format(time);

export const SHORTEST_HEARTBEAT = 30;

/**
 * Makes one goal, however often that is tried. Its first task starts the work, and doesn't start it a second time when
 * the goal couldn't be kept; from then on this computer reminds its agent of the goal.
 */
export function newGoal(projectId: string) {
  const id = crypto.randomUUID();
  let begun: { text: string; model?: string; taskId: string } | null = null;

  return async (draft: GoalDraft, deviceId?: string | null): Promise<void> => {
    const desktop = workspace();
    const { model } = draft;
    const text = goalPrompt(draft);
    if (begun && (begun.text !== text || begun.model !== model)) {
      await cancelAiAgentTask(begun.taskId);
      begun = null;
    }
    if (!begun) {
      let created: string | undefined;
      try {
        await startAiTask({ projectId, prompt: text, model, deviceId }, (task) => {
          created = task.id;
        });
      } catch (failure) {
        // Why it didn't start is told, whatever comes of this.
        if (created) await cancelAiAgentTask(created).catch(() => {});
        throw failure;
      }
      begun = { text, model, taskId: created! };
    }
    const now = new Date().toISOString();
    const goal: WorkspaceGoal = {
      ...draft,
      id,
      projectId,
      heartbeatIntervalMinutes: Math.max(draft.heartbeatIntervalMinutes || 0, SHORTEST_HEARTBEAT),
      status: 'active',
      primaryTaskId: begun.taskId,
      deviceId: deviceId ?? null,
      createdAt: now,
      updatedAt: now,
      history: [],
    };
    await desktop.workspaceSaveGoal(projectId, goal);
    const scheduled = await desktop.workspaceScheduleGoal(projectId, id);
    if (!scheduled.success) throw new Error(scheduled.error);
  };
}

export const setGoalStatus = async ({ projectId, id }: WorkspaceGoal, status: GoalStatus) =>
  workspace().workspaceUpdateGoalStatus(projectId, id, status);

/** Once a project is reset, the tasks of its goals are gone: each has its turn now, finds that out and says so. */
export async function followUpGoals(projectId: string): Promise<void> {
  const desktop = workspace();
  if (!(await desktop.workspaceCheckProjectExists(projectId)).hasDirectories) return;
  for (const { id, status } of await desktop.workspaceListGoals(projectId))
    if (status === 'active') await desktop.workspaceScheduleGoal(projectId, id);
}

export async function deleteStandingGoal({ projectId, id }: WorkspaceGoal): Promise<void> {
  await workspace().workspaceUnscheduleGoal(projectId, id);
  await workspace().workspaceDeleteGoal(projectId, id);
}

export type CronJobDraft = Pick<
  WorkspaceCronJob,
  'name' | 'agentMessage' | 'model' | 'intervalValue' | 'intervalUnit' | 'hour'
>;

export async function saveStandingJob(
  projectId: string,
  draft: CronJobDraft & Partial<WorkspaceCronJob>,
): Promise<void> {
  const now = new Date().toISOString();
  await workspace().workspaceSaveCronJob(projectId, {
    id: crypto.randomUUID(),
    enabled: true,
    createdAt: now,
    runHistory: [],
    ...draft,
    projectId,
    updatedAt: now,
  });
}
