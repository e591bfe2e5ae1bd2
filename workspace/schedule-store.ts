import { readdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { isRecord } from '@/common/daemon/json.pure';
import { readAs, type Schema } from '@/common/records/schema';
import {
  type CronJobRun,
  type GoalHeartbeat,
  type GoalStatus,
  WorkspaceCronJob,
  WorkspaceGoal,
} from '@/common/records/workspace-agent';
import { readJsonFile, updateJsonFile } from '@/system/json-file';
import { agentFilesIn, below, initializeProject, workspaceProjectFolder } from './agent-files';

/** Standing jobs and goals, each a file of its project. The pages write what they say, the clock what became of it. */

const MAX_RUNS = 50;
const MAX_HEARTBEATS = 100;

type Kind = 'cronjobs' | 'goals';
const pathOf = (projectId: string, kind: Kind, id: string) =>
  join(workspaceProjectFolder(projectId), kind, `${below('', id)}.json`);

const now = () => new Date().toISOString();

/** A file that was written by hand may lack a field; its name says which record it is. */
const recordIn = <T>(schema: Schema<T>, path: string, stored: unknown): T | undefined =>
  isRecord(stored) ? readAs(schema, { ...stored, id: basename(path, '.json') }) : undefined;

const read = async <T>(schema: Schema<T>, path: string): Promise<T | null> =>
  recordIn(schema, path, await readJsonFile(path)) ?? null;

async function list<T extends { createdAt: string }>(
  schema: Schema<T>,
  projectId: string,
  kind: Kind,
): Promise<T[]> {
  const folder = join(await initializeProject(projectId), kind);
  const names = (await agentFilesIn(folder)).map(({ name }) => name).filter((name) => name.endsWith('.json'));
  const records = await Promise.all(names.map((name) => read(schema, join(folder, name))));
  for (const [at, name] of names.entries())
    if (!records[at])
      console.error(`[Workspace] Failed to read ${kind === 'goals' ? 'goal' : 'cron job'}:`, name);
  return records.filter((record) => record !== null).sort((a, b) => b.createdAt.localeCompare(a.createdAt));
}

const GONE = Symbol('gone');

/** Changes the record as it is now, and never brings back one that was deleted. */
async function change<T>(schema: Schema<T>, path: string, next: (current: T) => T): Promise<T | null> {
  try {
    return await updateJsonFile(path, (stored) => {
      const current = recordIn(schema, path, stored);
      if (!current) throw GONE;
      return next(current);
    });
  } catch (error) {
    if (error === GONE) return null;
    throw error;
  }
}

export const listCronJobs = (projectId: string) => list(WorkspaceCronJob, projectId, 'cronjobs');

export const getCronJob = (projectId: string, jobId: string) =>
  read(WorkspaceCronJob, pathOf(projectId, 'cronjobs', jobId));

/** A run may have ended since the page read the job: what is known of runs stays. */
export async function saveCronJob(projectId: string, job: WorkspaceCronJob): Promise<void> {
  const path = pathOf(projectId, 'cronjobs', job.id);
  await initializeProject(projectId);
  await updateJsonFile(path, (stored) => {
    const { lastRunAt, runHistory } = recordIn(WorkspaceCronJob, path, stored) ?? job;
    return { ...job, projectId, lastRunAt: lastRunAt ?? job.lastRunAt, runHistory };
  });
}

export const recordJobRun = ({ projectId, id, account }: WorkspaceCronJob, run: CronJobRun) =>
  change(WorkspaceCronJob, pathOf(projectId, 'cronjobs', id), (job) => ({
    ...job,
    account: job.account ?? account,
    lastRunAt: run.startedAt,
    updatedAt: now(),
    runHistory: [run, ...job.runHistory].slice(0, MAX_RUNS),
  }));

export const deleteCronJob = (projectId: string, jobId: string): Promise<void> =>
  rm(pathOf(projectId, 'cronjobs', jobId), { force: true });

export const listGoals = (projectId: string) => list(WorkspaceGoal, projectId, 'goals');

export const getGoal = (projectId: string, goalId: string) =>
  read(WorkspaceGoal, pathOf(projectId, 'goals', goalId));

export async function saveGoal(projectId: string, goal: WorkspaceGoal): Promise<void> {
  const path = pathOf(projectId, 'goals', goal.id);
  await initializeProject(projectId);
  await updateJsonFile(path, (stored) => {
    const { history } = recordIn(WorkspaceGoal, path, stored) ?? goal;
    return { ...goal, projectId, history };
  });
}

export const updateGoalStatus = (projectId: string, goalId: string, status: GoalStatus, account?: string) =>
  change(WorkspaceGoal, pathOf(projectId, 'goals', goalId), (goal) => ({
    ...goal,
    account: account ?? goal.account,
    status,
    updatedAt: now(),
  }));

/** `account` is who it succeeded for. A goal that has lost the task it went on in rests until its owner resumes it. */
export const recordHeartbeat = (
  { projectId, id }: WorkspaceGoal,
  heartbeat: GoalHeartbeat,
  { account, hasLostTask }: { account?: string; hasLostTask: boolean },
) =>
  change(WorkspaceGoal, pathOf(projectId, 'goals', id), (goal) => ({
    ...goal,
    account: goal.account ?? account,
    status: hasLostTask && goal.status === 'active' ? 'paused' : goal.status,
    primaryTaskId: hasLostTask ? '' : goal.primaryTaskId || heartbeat.taskId || '',
    updatedAt: now(),
    history: [heartbeat, ...goal.history].slice(0, MAX_HEARTBEATS),
  }));

export const deleteGoal = (projectId: string, goalId: string): Promise<void> =>
  rm(pathOf(projectId, 'goals', goalId), { force: true });

/** The projects that have a folder here. */
export async function listProjectIds(): Promise<string[]> {
  const entries = await readdir(join(workspaceProjectFolder('x'), '..'), { withFileTypes: true }).catch(
    () => [],
  );
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
}
