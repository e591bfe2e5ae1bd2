import { setTimeout as sleep } from 'node:timers/promises';
import type { AgentConfig } from '@/common/agents/agent-config';
import { type ProjectTask, TaskDetail } from '@/common/records/project-task';
import { mustWait } from '@/quarn/daemon/cloud/outbox';
import type { UpstreamLike, UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import * as conversationCapture from '@/quarn/daemon/runs/conversation-capture';
import type { RunTurnOpts } from '@/quarn/daemon/runs/turn-options';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { emitTaskChanged } from '@/quarn/daemon/server/task-events';
import type { DaemonParts } from '@/quarn/daemon/server/types';

/** What everybody who moves a plan on needs: where it runs, who runs it, and the few things they say and write. */

/** The team that works on a plan. */
export interface RunnerContext {
  team: AgentConfig;
}

/** Where one writes down and says how a plan stands. */
export interface PlanPlace {
  daemon: DaemonParts;
  projectId: string;
  /** The conversation of the task, where the owner reads what happens. */
  conversationId: string;
}

export interface DispatchContext extends RunnerContext, PlanPlace {
  /** The project's folder on this computer. */
  cwd: string;
  /** Replaces the launch of a step's run. */
  startRun?: (options: RunTurnOpts) => unknown;
  /** Replaces the look whether a step's agent lives; null says that it can't be told. */
  isStepRunning?: (stepId: string) => boolean | null;
  /** How long after its last attempt a step that reads "working" counts as nobody's. */
  abandonedAfterMs?: number;
  /**
   * "always" when the owner pressed for it: they are answered, whatever they were told before. "never" while it isn't certain
   * yet that nothing can start.
   */
  announce?: 'always' | 'never';
}

/** A task with its plan, or a step. */
export async function readTask(upstream: UpstreamLike, id: string): Promise<UpstreamResult<TaskDetail>> {
  const answer = await upstream.call({ path: upstreamPath('project-tasks', id), reads: TaskDetail });
  if (!answer.ok) return answer;
  return { ...answer, data: { ...answer.data, subtasks: withIds(answer.data.subtasks) } };
}

/** The same; nothing when it can't be read. */
export const getTask = async (upstream: UpstreamLike, id: string): Promise<TaskDetail | undefined> =>
  (await readTask(upstream, id)).data;

/** A step may have been written to come after another one's key, which people and agents know, not its id. */
function withIds(plan: readonly ProjectTask[]): ProjectTask[] {
  const ids = new Map(plan.flatMap(({ id, key }) => (key ? [[key.toUpperCase(), id] as const] : [])));
  return plan.map((step) => ({
    ...step,
    dependsOn: [...new Set(step.dependsOn.map((name) => ids.get(name.toUpperCase()) ?? name))],
  }));
}

/** A word from the product itself in the conversation of the task: no agent spoke. Who has it open reads it at once. */
export async function say(
  { daemon, conversationId, projectId }: PlanPlace,
  taskId: string,
  content: string,
): Promise<void> {
  const said = { role: 'assistant', sender: 'brimlet', agentRole: 'pm', messageType: 'status' } as const;
  await conversationCapture.createMessage(daemon.outbox, conversationId, { ...said, content });
  emitTaskChanged({ taskId, projectId });
}

/** A step starts once its row has moved; a cloud that never answers must not hold the plan up. */
const MOVE_LIMIT_MS = 30_000;

export const moveTask = (upstream: UpstreamLike, id: string, status: string) =>
  upstream.call({
    path: upstreamPath('project-tasks', id, 'move'),
    method: 'POST',
    body: { status },
    changes: [{ kind: 'tasks', of: { taskId: id } }, { kind: 'goals' }],
    signal: AbortSignal.timeout(MOVE_LIMIT_MS),
  });

/** Moves a row and tells every window once that has landed; false when it didn't. */
export async function moveAndTell(
  { daemon: { upstream }, projectId }: DispatchContext,
  id: string,
  status: string,
  parentTaskId?: string,
): Promise<boolean> {
  const { ok } = await moveTask(upstream, id, status);
  if (ok) emitTaskChanged({ taskId: id, ...(parentTaskId && { parentTaskId }), projectId });
  return ok;
}

/** The cloud is out of reach or busy: what it would say isn't known. */
export const isCloudSilent = (answer: UpstreamResult): boolean => mustWait(answer) || answer.status >= 500;

/** Soon at first, then every half minute for half an hour. */
const RETRY_DELAYS_MS = [1_000, 5_000, 20_000, ...Array<number>(60).fill(30_000)];

/** For what goes on by itself: nobody may be there who would ask once more. */
export async function tryWhile<T>(isOpen: (outcome: T) => boolean, attempt: () => Promise<T>): Promise<T> {
  for (const delay of RETRY_DELAYS_MS) {
    const outcome = await attempt();
    if (!isOpen(outcome)) return outcome;
    await sleep(delay, undefined, { ref: false });
  }
  return attempt();
}

export const insist = <T>(call: () => Promise<UpstreamResult<T>>): Promise<UpstreamResult<T>> =>
  tryWhile(isCloudSilent, call);
