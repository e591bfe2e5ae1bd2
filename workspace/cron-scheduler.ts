import { randomUUID } from 'node:crypto';
import { Cron } from 'croner';
import { isLocalAgentModel } from '@/common/agents/model-ids.pure';
import type { CronStatus, WorkspacePushes } from '@/common/channels/workspace';
import type { ApiFetchRequest, ApiFetchResult } from '@/common/daemon/envelope';
import { jsonOrText, recordOf, textOf } from '@/common/daemon/json.pure';
import { type DaemonPath, to } from '@/common/daemon/routes';
import type {
  CronJobRun,
  GoalHeartbeat,
  WorkspaceCronJob,
  WorkspaceGoal,
} from '@/common/records/workspace-agent';
import { runOfJob } from '@/common/tasks/ai-agent-task';
import { type AiTaskRequest, aiTaskRecord, localTaskRun } from '@/common/tasks/ai-task-record.pure';
import { goalPrompt } from '@/common/tasks/goal-prompt.pure';
import { failureInWords, messageOf, wordsOfRefusal } from '@/common/text/error-message.pure';
import { intervalMs, nextInterval, nextTurn } from '@/common/text/interval-cron.pure';
import { isRecent } from '@/common/time-limit';
import { announceChange } from '@/system/changes';
import * as store from './schedule-store';

const TAG = '[CronScheduler]';
const REQUEST_TIMEOUT_MS = 60_000;
const SHORTEST_HEARTBEAT = 30;

/** This computer's sign-in to the cloud, as it is when a task is due. */
interface CloudSignIn {
  coreApiUrl: string;
  authToken?: string;
  userId?: string;
  bridgeDeviceId?: string;
}

interface Refused {
  task?: undefined;
  refusal: string;
  /** The cloud knows no such project any more, or no such task to go on in. */
  isGone?: boolean;
}
type Created = { task: Record<string, unknown>; refusal?: undefined; isGone?: undefined } | Refused;

export interface SchedulePorts {
  signIn(): Promise<CloudSignIn>;
  /** The daemon, which has agents of this computer work on tasks. */
  daemon(request: ApiFetchRequest): Promise<ApiFetchResult>;
  emitToRenderers<C extends keyof WorkspacePushes>(channel: C, payload: WorkspacePushes[C]): void;
}

/** What its owner reads where a goal has nothing left to go on in. */
const PAUSED =
  'Paused: the task that this goal went on in was deleted, maybe with a reset of its project. Resume the goal to begin a new one.';

/** The cloud may refuse without a word. */
const because = (what: string, reason?: string) => (reason ? `${what}. ${reason}` : what);

interface Clock {
  stop(): void;
}

/** When it is due next, by the time it is now. */
type Due = (now: number) => Date | undefined;

/** A computer that has slept is without its network at first, and a turn that fails isn't tried again. */
const WAKING_MS = 30_000;

/** What was due while the app didn't run isn't made up for. */
function every(due: Due, run: () => void): Clock {
  let timer: Cron | undefined;
  let waking: NodeJS.Timeout | undefined;
  const wait = () => {
    const next = due(Date.now());
    // Of an interval that is longer than all calendars.
    if (!next || Number.isNaN(next.getTime())) return;
    timer = new Cron(next, () => {
      wait();
      if (Date.now() - next.getTime() < WAKING_MS) run();
      else waking = setTimeout(run, WAKING_MS);
    });
  };
  wait();
  return {
    stop() {
      timer?.stop();
      clearTimeout(waking);
    },
  };
}

/** Has the agents begin standing work when it is due: jobs at fixed intervals, and goals that are followed up. */
export class CronScheduler {
  private readonly tasks = new Map<string, Clock>();
  private readonly goalTasks = new Map<string, Clock>();

  constructor(private readonly ports: SchedulePorts) {}

  /**
   * At the start of the app. A goal that was followed up a while ago waits for its next turn; when that failed, such as
   * without a network, it has its turn now.
   */
  async loadJobs(projectId: string): Promise<void> {
    const jobs = (await store.listCronJobs(projectId)).filter(({ enabled }) => enabled);
    const goals = (await store.listGoals(projectId)).filter(({ status }) => status === 'active');
    for (const job of jobs) this.scheduleJob({ ...job, projectId });
    for (const goal of goals) {
      const last = goal.history[0];
      const followedUp = last?.status === 'success' ? last.timestamp : '';
      this.scheduleGoal({ ...goal, projectId }, Date.parse(followedUp));
    }
    console.log(`${TAG} Loaded`, jobs.length, 'jobs and', goals.length, 'goals for project', projectId);
  }

  scheduleJob(job: WorkspaceCronJob): void {
    this.unscheduleJob(job.id);
    if (!job.enabled) return;
    const { intervalValue: value, intervalUnit: unit, hour } = job;
    const since = Date.parse(job.createdAt) || Date.now();
    const due = (now: number) => nextTurn({ value, unit, hour, since }, now);
    if (!due(since)) {
      console.error(`${TAG} Invalid interval for job:`, job.id);
      return;
    }
    const run = () => void this.takeTurn(job).catch((error) => console.error(`${TAG} Not recorded:`, error));
    this.tasks.set(job.id, every(due, run));
    console.log(`${TAG} Scheduled job:`, `${job.name} (every ${value} ${unit})`);
  }

  unscheduleJob(jobId: string): void {
    this.tasks.get(jobId)?.stop();
    this.tasks.delete(jobId);
  }

  /** Follows the goal up at once and then at its interval, unless that was done within the last interval. */
  scheduleGoal(goal: WorkspaceGoal, last = Number.NaN): void {
    this.unscheduleGoal(goal.id);
    if (goal.status !== 'active') return;
    const minutes = Math.max(Number(goal.heartbeatIntervalMinutes) || 0, SHORTEST_HEARTBEAT);
    const ms = intervalMs(minutes, 'minutes');
    const beat = () =>
      void this.executeGoalHeartbeat(goal).catch((error) => console.error(`${TAG} Not recorded:`, error));
    const waits = isRecent(last, ms);
    const since = waits ? last : Date.now();
    this.goalTasks.set(
      goal.id,
      every((now) => nextInterval(ms, since, now), beat),
    );
    console.log(`${TAG} Scheduled goal heartbeat:`, goal.name, `(every ${minutes} min)`);
    if (!waits) beat();
  }

  unscheduleGoal(goalId: string): void {
    this.goalTasks.get(goalId)?.stop();
    this.goalTasks.delete(goalId);
  }

  /** Who is signed in; nothing while nobody is. */
  async account(): Promise<string | undefined> {
    const { authToken, userId } = await this.ports.signIn();
    return authToken && userId;
  }

  /** Nothing begins in the name of whoever signed in after its owner. */
  private async isOthers({ account }: Pick<WorkspaceCronJob, 'account'>): Promise<boolean> {
    const present = await this.account();
    return Boolean(account && present && account !== present);
  }

  private async takeTurn(job: WorkspaceCronJob): Promise<void> {
    if (await this.isOthers(job)) return;
    if (isLocalAgentModel(job.model)) {
      const known = await store.getCronJob(job.projectId, job.id);
      if (await this.isAtWork([known?.runHistory[0]?.taskId])) return;
    }
    await this.executeJob(job);
  }

  async executeJob(job: WorkspaceCronJob): Promise<void> {
    console.log(`${TAG} Executing job:`, job.name);
    const startedAt = new Date().toISOString();
    const taskText = `[Cron Job] ${job.name}\n\n${job.agentMessage}`;
    const { projectId, model } = job;
    const { task, refusal, isGone } = await this.createAgentTask({
      projectId,
      prompt: taskText,
      model,
      metadata: runOfJob(job.id),
    });
    // Of a job whose owner isn't known, the one who is signed in may just not see the project.
    if (isGone && job.account !== undefined) this.unscheduleJob(job.id);
    const run: CronJobRun = {
      id: randomUUID(),
      startedAt,
      completedAt: new Date().toISOString(),
      status: task ? 'success' : 'failed',
      taskId: textOf(task?.id) ?? null,
      error: task ? null : because('Failed to create agent task', refusal),
    };
    // Also for its next turns, which know the job as it was when it was scheduled.
    if (task) job.account ??= await this.account();
    await store.recordJobRun(job, run);
    this.ports.emitToRenderers('workspace:cronJobRun', { jobId: job.id, run });
  }

  async executeGoalHeartbeat({ projectId, id }: WorkspaceGoal): Promise<void> {
    const goal = await store.getGoal(projectId, id);
    if (goal?.status !== 'active') return this.unscheduleGoal(id);
    if (await this.isOthers(goal)) return;
    const { model, primaryTaskId, history } = goal;
    if (isLocalAgentModel(model) && (await this.isAtWork([primaryTaskId, history[0]?.taskId]))) return;
    console.log(`${TAG} Goal heartbeat:`, goal.name);
    const timestamp = new Date().toISOString();
    const reminder = [
      `[Goal Heartbeat] ${goal.name}`,
      '',
      `Objective: ${goal.description}`,
      `Success Criteria: ${goal.successCriteria}`,
      '',
      `Heartbeat #${goal.history.length + 1}`,
      '',
      'Continue working toward this goal. Report progress and take next steps.',
    ].join('\n');
    const { task, refusal, isGone } = await this.createAgentTask({
      projectId,
      prompt: primaryTaskId ? reminder : goalPrompt(goal),
      model,
      primaryTaskId,
    });
    // Of a goal whose owner isn't known, the one who is signed in may just not see the project.
    const hasLostTask = isGone === true && goal.account !== undefined;
    if (hasLostTask) this.unscheduleGoal(id);
    const heartbeat: GoalHeartbeat = {
      id: randomUUID(),
      timestamp,
      taskId: textOf(task?.id) ?? null,
      status: task ? 'success' : 'failed',
      summary: task ? null : hasLostTask ? PAUSED : because('Failed to create follow-up task', refusal),
    };
    await store.recordHeartbeat({ ...goal, projectId }, heartbeat, {
      account: task && (await this.account()),
      hasLostTask,
    });
    this.ports.emitToRenderers('workspace:goalHeartbeat', { goalId: id, heartbeat });
  }

  /** Whether an agent of this computer is still at one of these tasks: a second one would get in its way. */
  private async isAtWork(taskIds: readonly (string | null | undefined)[]): Promise<boolean> {
    const runs = taskIds.flatMap((id) => (id ? this.runOf(id) : []));
    return (await Promise.all(runs)).some(({ data }) => recordOf(data).active === true);
  }

  private runOf = (taskId: string) =>
    this.ports.daemon({ path: `/tasks/${encodeURIComponent(taskId)}/run`, method: 'GET' });

  /** The created task, or why there is none: the next turn tries again. */
  async createAgentTask(request: AiTaskRequest): Promise<Created> {
    try {
      const { coreApiUrl, authToken, bridgeDeviceId } = await this.ports.signIn();
      if (!authToken) return { refusal: 'This computer is signed out of Brimlet. Sign in again.' };
      const send = (method: string, path: string, body: object) =>
        fetch(`${coreApiUrl}/v1/ai-agent-tasks${path}`, {
          method,
          headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${authToken}` },
          body: JSON.stringify(body),
          signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
        });
      const answer = await send('POST', '', aiTaskRecord({ ...request, deviceId: bridgeDeviceId }));
      if (!answer.ok) {
        const said = await answer.text();
        console.error(`${TAG} API error:`, answer.status, said.slice(0, 500));
        const payload = jsonOrText(said);
        return {
          isGone: answer.status === 404,
          refusal: failureInWords(wordsOfRefusal(payload) || (typeof payload === 'string' ? payload : '')),
        };
      }
      announceChange({ kind: 'ai-tasks', of: { projectId: request.projectId } });
      const task = recordOf(await answer.json());
      const id = textOf(task.id);
      const refusal = id && isLocalAgentModel(request.model) ? await this.runHere(id, request) : undefined;
      if (!refusal) return { task };
      console.error(`${TAG} The agent didn’t start:`, refusal);
      await send('PUT', `/${encodeURIComponent(id!)}`, { status: 'failed', error_message: refusal });
      return { refusal };
    } catch (error) {
      console.error(`${TAG} Failed to create agent task:`, messageOf(error));
      return { refusal: 'Brimlet’s cloud can’t be reached right now. Check your connection.' };
    }
  }

  /** Has an agent of this computer begin. Answers why it didn't. */
  private async runHere(taskId: string, request: AiTaskRequest): Promise<string | undefined> {
    const { projectId } = request;
    const ofProject = '/app-folders/project' satisfies DaemonPath;
    const folder = await this.ports.daemon({ path: ofProject, query: { projectId } });
    const cwd = textOf(recordOf(folder.data).path);
    if (!cwd) return folder.error?.message ?? 'This project has no folder on this computer yet.';
    const path = to('/tasks/:taskId/run', { taskId });
    const body = { ...localTaskRun(request, cwd), origin: 'schedule' };
    const reply = await this.ports.daemon({ path, method: 'POST', body });
    if (!reply.ok) return reply.error.message;
    return recordOf(reply.data).started === false ? 'The agent could not be started.' : undefined;
  }

  getStatus(): CronStatus {
    return { enabled: true, jobCount: this.tasks.size + this.goalTasks.size, nextWake: null };
  }

  destroy(): void {
    for (const id of [...this.tasks.keys()]) this.unscheduleJob(id);
    for (const id of [...this.goalTasks.keys()]) this.unscheduleGoal(id);
    console.log(`${TAG} Destroyed all scheduled tasks`);
  }
}
