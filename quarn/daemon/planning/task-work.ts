import type { ActiveRunSummary } from '@/common/daemon/active-run';
import { Conversation, ConversationMessage } from '@/common/records/conversation';
import { JobRun } from '@/common/records/job-run';
import type { ProjectTask } from '@/common/records/project-task';
import { listOf } from '@/common/records/schema';
import { StepAttempt } from '@/common/records/step-attempt';
import type { TaskWork, TaskWorker } from '@/common/records/task-work';
import { questionsIn } from '@/common/steps/talk.pure';
import { isClosed, isInProgress } from '@/common/tasks/task-status.pure';
import { isUndecided } from '@/common/tasks/task-vocabulary.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { type Finding, readTalks, TalkFindings } from '@/quarn/daemon/cloud/talks';
import { CloudRefusal, type UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { getActiveRun, listActiveRuns } from '@/quarn/daemon/runs/active-runs';
import { listAsks } from '@/quarn/daemon/runs/agent-asks';
import { isHalfPlanned } from '@/quarn/daemon/runs/half-plans';
import {
  ENDED_AFTER_MS,
  LOST_AFTER_MS,
  runsElsewhere,
  type WorkingRun,
} from '@/quarn/daemon/runs/runs-elsewhere';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { announceChange } from '@/system/changes';
import { isMovingOn, isOnTheWay, stepsOnTheWay } from './step-liveness';
import { stepsElsewhere } from './steps-elsewhere';

/**
 * Who is at work on a task, and what its owner is asked: found out here, once, for everything that is shown or said of it.
 * This process knows its own agents; the cloud knows what was said, and what other computers do.
 */

/** What the cloud contributes. */
export interface WorkRecords {
  elsewhere: readonly WorkingRun[];
  /** By conversation. */
  talks: ReadonlyMap<string, Talk>;
}

interface Talk {
  /** The step of each question that nobody has answered; null for one that was asked in the talk itself. */
  questions: (string | null)[];
  /** How the last turn of the talk itself ended, for a task that has no plan yet. */
  ended?: 'answered' | 'broken';
}

type Row = Pick<
  ProjectTask,
  | 'id'
  | 'projectId'
  | 'parentTaskId'
  | 'conversationId'
  | 'channelId'
  | 'approvalState'
  | 'status'
  | 'subtaskTotal'
  | 'createdAt'
  | 'updatedAt'
> & { subtasks?: readonly Pick<ProjectTask, 'id' | 'status' | 'stoppedAt' | 'updatedAt'>[] };

const NO_RECORDS: WorkRecords = { elsewhere: [], talks: new Map() };

/** What the cloud knows about the tasks of a list. Nothing of it is worth a failure: without it, they still show. */
export async function readWorkRecords(
  upstream: UpstreamLike,
  projectId: string | null | undefined,
  tasks: readonly Row[],
): Promise<WorkRecords> {
  const open = tasks.filter(mayAsk);
  if (open.length === 0) return NO_RECORDS;
  const lastSaid = async (): Promise<LastSaid> => {
    const talks = await readTalks(upstream, projectId ?? undefined);
    return (id) => talks.get(id)?.last_message_at;
  };
  return recordsOf(upstream, open, lastSaid());
}

/** A project's tasks, each with what goes on with it. */
export async function withWorkOfTasks(
  upstream: UpstreamLike,
  projectId: string,
  tasks: readonly ProjectTask[],
): Promise<ProjectTask[]> {
  const records = await readWorkRecords(upstream, projectId, tasks);
  const runs = listActiveRuns();
  return tasks.map((task) => ({ ...task, work: workOf(task, records, runs) }));
}

/** The same for one task. */
export async function readTaskRecords(upstream: UpstreamLike, task: Row): Promise<WorkRecords> {
  if (!mayAsk(task)) return NO_RECORDS;
  const path = upstreamPath('conversations', task.conversationId ?? '');
  const lastSaid = async (): Promise<LastSaid> => {
    const { data } = await upstream.call({ path, reads: Conversation });
    return () => data?.last_message_at;
  };
  return recordsOf(upstream, [task], lastSaid());
}

/** What the owner has accepted is over, whatever was asked on the way. */
const mayAsk = ({ status, conversationId }: Row) => conversationId !== null && !isClosed(status);

/** When somebody last wrote in a talk; nothing while nobody has. */
type LastSaid = (conversationId: string) => string | null | undefined;

/** Whoever shows the tasks waits for so many talks, those that were written in last. */
const AWAITED = 40;

async function recordsOf(
  upstream: UpstreamLike,
  tasks: readonly Row[],
  reading: Promise<LastSaid>,
): Promise<WorkRecords> {
  const own = runsElsewhere.get(upstream).catch((): WorkingRun[] => []);
  const lastSaid = await reading;
  const elsewhere = await withOthers(upstream, tasks, lastSaid, await own);
  // The steps of a plan share their task's talk.
  const owners = new Map(tasks.map((task) => [task.conversationId ?? '', task]));
  const said = [...owners]
    .flatMap(([id, task]) => {
      const at = lastSaid(id);
      return at ? [{ id, task, at }] : [];
    })
    .sort((a, b) => b.at.localeCompare(a.at));
  const unread = said.filter(({ id, at }) => !findings.peek(id, at).isNow);
  const look = ({ id, task, at }: (typeof said)[number]) =>
    findings.find(id, at, () => readTalk(upstream, task, at));
  await Promise.all(unread.slice(0, AWAITED).map(look));
  if (unread.length > AWAITED) readLater(tasks[0]?.projectId, () => unread.slice(AWAITED).map(look));
  const talks = said.flatMap(({ id, at }) => {
    const { value } = findings.peek(id, at);
    return value ? [[id, value] as const] : [];
  });
  return { elsewhere, talks: new Map(talks) };
}

/**
 * Of a plan that the user's own computers seem to have left alone, it is also asked whether other people's are at it. They can
 * be where something was changed or said lately.
 */
async function withOthers(
  upstream: UpstreamLike,
  tasks: readonly Row[],
  lastSaid: LastSaid,
  own: readonly WorkingRun[],
): Promise<WorkingRun[]> {
  const hasNews = ({ subtasks = [], ...task }: Row) =>
    [task.updatedAt, lastSaid(task.conversationId ?? ''), ...subtasks.map(({ updatedAt }) => updatedAt)].some(
      (at) => Date.now() - readTime(at) < LOST_AFTER_MS,
    );
  const isUnclear = ({ subtasks = [], ...task }: Row) =>
    hasNews({ subtasks, ...task }) &&
    ((isInProgress(task.status) && !hasWorker(task, own)) ||
      subtasks.some((step) => (isInProgress(step.status) || isEnding(step)) && !hasWorker(step, own)));
  const plans = new Set(tasks.filter(isUnclear).map(({ id, parentTaskId }) => parentTaskId ?? id));
  const found = await Promise.all([...plans].map((id) => stepsElsewhere(upstream, id).catch(() => [])));
  const isNews = ({ subtaskId }: WorkingRun) => !own.some((run) => run.subtaskId === subtaskId);
  return [...own, ...found.flat().filter(isNews)];
}

/** It was stopped a moment ago. */
const isEnding = ({ stoppedAt }: Pick<ProjectTask, 'stoppedAt'>) =>
  stoppedAt !== null && Date.now() - readTime(stoppedAt) < ENDED_AFTER_MS;

const hasWorker = ({ id }: Pick<Row, 'id'>, elsewhere: readonly WorkingRun[]) =>
  [...elsewhere, ...listActiveRuns()].some((run) => [run.subtaskId, run.parentTaskId].includes(id)) ||
  isOnTheWay(id) ||
  stepsOnTheWay(id).length > 0 ||
  isMovingOn(id);

let isCatchingUp = false;

/** After a start there may be hundreds. Whoever shows the tasks hears of it once they are read. */
function readLater(projectId: string | null | undefined, read: () => Promise<unknown>[]): void {
  if (isCatchingUp) return;
  isCatchingUp = true;
  void Promise.all(read()).finally(() => {
    isCatchingUp = false;
    announceChange({ kind: 'tasks', of: { projectId } });
  });
}

const findings = new TalkFindings<Talk>();

async function readTalk(upstream: UpstreamLike, task: Row, at: string): Promise<Finding<Talk>> {
  const conversationId = task.conversationId ?? '';
  const answer = await upstream.call({
    path: upstreamPath('conversations', conversationId, 'messages'),
    reads: listOf(ConversationMessage),
  });
  if (!answer.ok) throw new CloudRefusal(answer, 'A talk can’t be read.');
  const messages = answer.data;
  const isInStep = questionsIn(messages).some(({ isOpen, stepId }) => isOpen && stepId !== null);
  const begun = isInStep ? await stepsBegun(upstream, task.parentTaskId ?? task.id) : undefined;
  const questions = questionsIn(messages, begun).flatMap(({ isOpen, stepId }) => (isOpen ? [stepId] : []));
  if (!isUnplanned(task)) return { value: { questions }, at };
  const ended = await howItEnded(upstream, conversationId);
  // While it still runs, there is more to find out once it has ended.
  return ended === 'running' ? { value: { questions }, at: null } : { value: { questions, ended }, at };
}

/** When each step was last begun: what an earlier attempt asked is over. */
async function stepsBegun(upstream: UpstreamLike, taskId: string): Promise<Map<string, string>> {
  const { data: attempts = [] } = await upstream.call({
    path: `/project-subtasks${upstreamPath('tasks', taskId, 'runs')}`,
    reads: listOf(StepAttempt),
  });
  return new Map(attempts.map(({ subtask_id, started_at }) => [subtask_id, started_at ?? '']));
}

/** The last turn of a talk, on whichever computer; a talk's turns are recorded under its own id. */
async function howItEnded(
  upstream: UpstreamLike,
  conversationId: string,
): Promise<Talk['ended'] | 'running'> {
  const { data: jobs = [] } = await upstream.call({
    path: '/job-runs',
    query: { runKey: conversationId },
    reads: listOf(JobRun),
  });
  const [last] = jobs
    .filter(({ runKey }) => runKey === conversationId)
    .sort((a, b) => b.updatedAt.localeCompare(a.updatedAt));
  if (!last) return undefined;
  if (last.status === 'running') return 'running';
  return last.status === 'completed' ? 'answered' : 'broken';
}

/** `runs`: those of this computer, for who asks about many tasks. */
export function workOf(
  task: Row,
  { elsewhere, talks }: WorkRecords,
  runs: readonly ActiveRunSummary[] = listActiveRuns(),
): TaskWork {
  const isOpenPlan = isUndecided(task);
  const here = runs.filter((run) => isOn(run, task) || (isOpenPlan && run.plans?.includes(task.id)));
  const setOut = stepsOnTheWay(task.id).filter((stepId) => !here.some((run) => run.subtaskId === stepId));
  const workers = [
    ...here.map((run) => toWorker(run, true)),
    ...setOut.map((subtaskId) => toWorker({ subtaskId }, true)),
    ...(isMovingOn(task.id) && here.length === 0 ? [toWorker({}, true)] : []),
    ...elsewhere
      .filter((run) => isOn(run, task) || (isOpenPlan && hasFiled(run, task)))
      .map((run) => toWorker(run, false)),
  ];
  const isAtWork = (stepId: string | null) => workers.some((worker) => worker.stepId === stepId);
  const talk = talks.get(task.conversationId ?? '');
  const waiting = listAsks({ conversationId: task.conversationId }).map(
    ({ runKey }) => getActiveRun(runKey)?.subtaskId ?? null,
  );
  // Whoever is still at it hears an answer only afterwards.
  const open = [...waiting, ...(talk?.questions ?? []).filter((stepId) => !isAtWork(stepId))];
  const questions = task.parentTaskId ? open.filter((stepId) => stepId === task.id) : open;
  const hasNoPlan = isUnplanned(task) && !isAtWork(null);
  return {
    workers,
    // A manager who answers without a plan waits for more, also when that is no question in form.
    questions: hasNoPlan && talk?.ended === 'answered' && questions.length === 0 ? [null] : questions,
    brokenOff: hasNoPlan ? talk?.ended === 'broken' : isOpenPlan && !isAtWork(null) && isHalfPlanned(task.id),
  };
}

const isUnplanned = (task: Row) => isUndecided(task) && task.subtaskTotal === 0 && !task.parentTaskId;

function isOn(run: WorkingRun, task: Row): boolean {
  if (task.parentTaskId) return run.subtaskId === task.id;
  const { parentTaskId, projectTaskId, conversationId } = run;
  return [parentTaskId, projectTaskId].includes(task.id) || (conversationId ?? '') === task.conversationId;
}

/** Of another computer one sees only that the task was filed in a channel while an agent answered there. */
const hasFiled = ({ projectChannelId, startedAt }: WorkingRun, task: Row) =>
  projectChannelId !== undefined &&
  projectChannelId === task.channelId &&
  readTime(task.createdAt) >= startedAt;

const toWorker = ({ subtaskId, role, agent }: Partial<WorkingRun>, here: boolean): TaskWorker => ({
  stepId: subtaskId ?? null,
  role: role ?? null,
  agentType: agent ?? null,
  here,
});
