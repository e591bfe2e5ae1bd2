import { readdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type {
  CronJobRun,
  GoalHeartbeat,
  GoalStatus,
  WorkspaceCronJob,
  WorkspaceGoal,
} from '@/common/channels/workspace';
import { isRecord } from '@/common/daemon/json.pure';
import { readJsonFile, updateJsonFile } from '@/system/json-file';
import { below, entriesIn, initializeProject, workspaceProjectFolder } from './agent-files';

/** Standing jobs and goals, each a file of its project. The pages write what they say, the clock what became of it. */

const MAX_RUNS = 50;
const MAX_HEARTBEATS = 100;

type Kind = 'cronjobs' | 'goals';
const pathOf = (projectId: string, kind: Kind, id: string) =>
  join(workspaceProjectFolder(projectId), kind, `${below('', id)}.json`);

const now = () => new Date().toISOString();

/** A file that was written by hand may lack a field; its name says which record it is. */
async function read<T>(path: string, empty: Partial<T>): Promise<T | null> {
  const record = await readJsonFile<T>(path);
  return isRecord(record) ? ({ ...empty, ...record, id: basename(path, '.json') } as T) : null;
}

async function list<T extends { createdAt: string }>(
  projectId: string,
  kind: Kind,
  empty: Partial<T>,
): Promise<T[]> {
  const folder = join(await initializeProject(projectId), kind);
  const names = (await entriesIn(folder)).map(({ name }) => name).filter((name) => name.endsWith('.json'));
  const records = await Promise.all(names.map((name) => read<T>(join(folder, name), empty)));
  for (const [at, name] of names.entries())
    if (!records[at])
      console.error(`[Workspace] Failed to read ${kind === 'goals' ? 'goal' : 'cron job'}:`, name);
  return records
    .filter((record) => record !== null)
    .sort((a, b) => String(b.createdAt ?? '').localeCompare(String(a.createdAt ?? '')));
}

const GONE = Symbol('gone');

/** Changes the record as it is now, and never brings back one that was deleted. */
async function change<T extends object>(path: string, next: (current: T) => T): Promise<T | null> {
  try {
    return await updateJsonFile<T>(path, (current) => {
      if (!isRecord(current)) throw GONE;
      return next(current as T);
    });
  } catch (error) {
    if (error === GONE) return null;
    throw error;
  }
}

export const listCronJobs = (projectId: string) =>
  list<WorkspaceCronJob>(projectId, 'cronjobs', { runHistory: [] });

export const getCronJob = (projectId: string, jobId: string) =>
  read<WorkspaceCronJob>(pathOf(projectId, 'cronjobs', jobId), { runHistory: [] });

/** A run may have ended since the page read the job: what is known of runs stays. */
export async function saveCronJob(projectId: string, job: WorkspaceCronJob): Promise<void> {
  const path = pathOf(projectId, 'cronjobs', job.id);
  await initializeProject(projectId);
  await updateJsonFile<WorkspaceCronJob>(path, (known) => ({
    ...job,
    projectId,
    lastRunAt: known?.lastRunAt ?? job.lastRunAt,
    runHistory: known?.runHistory ?? job.runHistory ?? [],
  }));
}

export const recordRun = ({ projectId, id }: WorkspaceCronJob, run: CronJobRun) =>
  change<WorkspaceCronJob>(pathOf(projectId, 'cronjobs', id), (job) => ({
    ...job,
    lastRunAt: run.startedAt,
    updatedAt: now(),
    runHistory: [run, ...(job.runHistory ?? [])].slice(0, MAX_RUNS),
  }));

export const deleteCronJob = (projectId: string, jobId: string): Promise<void> =>
  rm(pathOf(projectId, 'cronjobs', jobId), { force: true });

export const listGoals = (projectId: string) => list<WorkspaceGoal>(projectId, 'goals', { history: [] });

export const getGoal = (projectId: string, goalId: string) =>
  read<WorkspaceGoal>(pathOf(projectId, 'goals', goalId), { history: [] });

export async function saveGoal(projectId: string, goal: WorkspaceGoal): Promise<void> {
  const path = pathOf(projectId, 'goals', goal.id);
  await initializeProject(projectId);
  await updateJsonFile<WorkspaceGoal>(path, (known) => ({
    ...goal,
    projectId,
    history: known?.history ?? goal.history ?? [],
  }));
}

export const updateGoalStatus = (projectId: string, goalId: string, status: GoalStatus) =>
  change<WorkspaceGoal>(pathOf(projectId, 'goals', goalId), (goal) => ({
    ...goal,
    status,
    updatedAt: now(),
  }));

export const recordHeartbeat = ({ projectId, id }: WorkspaceGoal, heartbeat: GoalHeartbeat) =>
  change<WorkspaceGoal>(pathOf(projectId, 'goals', id), (goal) => ({
    ...goal,
    updatedAt: now(),
    history: [heartbeat, ...(goal.history ?? [])].slice(0, MAX_HEARTBEATS),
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
