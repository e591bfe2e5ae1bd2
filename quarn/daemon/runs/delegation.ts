import type { RoleAgent } from '@/common/agents/agent-ids.pure';
import { cutText } from '@/common/text/text-clamp.pure';
import { type RoleRunOptions, type RoleRunResult, runRole } from '@/quarn/cli/role-runner';
import { emitTaskChanged } from '@/quarn/daemon/server/task-events';
import { type ActiveRun, activeRuns, controls } from './active-runs';
import { parseSubagentActions } from './subagent-trace';

const MAX_TITLE = 70;
const MAX_RESULT = 4_000;
/** The exit code of a run that was ended from outside. */
const STOPPED = 130;

type Teammate = Parameters<typeof runRole>[0];

/**
 * Lets somebody else do a piece of work for a run and keeps on that run's timeline who was asked, what they did and how
 * it ended. Stopping the run stops them too, and so does `signal`. Without a run, or when it can't be recorded, the work is done all the same.
 * A teammate without a role is another agent tool that was only sent to look.
 */
export async function delegate(
  caller: ActiveRun | undefined,
  teammate: Teammate,
  task: string,
  options: RoleRunOptions,
): Promise<RoleRunResult> {
  const { agent } = options;
  const role = teammate.role || undefined;
  const tag = { agent, bin: agent, kind: role ? 'role' : 'cli', role };
  const stepId = await caller?.sink
    .createStep({
      type: 'subtask',
      title: `${role ?? agent}: ${cutText(task, MAX_TITLE)}`,
      status: 'in_progress',
      agent,
      refType: 'agent_delegation',
      input: { task, brimlet_subagent: { ...tag, prompt: task } },
    })
    .catch(() => null);
  const result = await runRole(teammate, task, {
    ...options,
    signal: AbortSignal.any([options.signal, stopOf(caller)].filter((signal) => signal !== undefined)),
  });
  if (caller && stepId) await caller.sink.patchStep(stepId, ending(result, tag)).catch(() => {});
  const { projectTaskId, parentTaskId, taskId = '', projectId } = caller ?? {};
  emitTaskChanged({ taskId: projectTaskId ?? taskId, parentTaskId, projectId });
  return result;
}

function ending({ output, stderr, exitCode, durationMs }: RoleRunResult, tag: { agent: RoleAgent }) {
  const result = cutText(output, MAX_RESULT);
  const { actions = [], actionCount = 0 } = parseSubagentActions(tag.agent, output) ?? {};
  const brimlet_subagent = { ...tag, actions, actionCount, summary: result || undefined };
  const failed = exitCode !== 0;
  return {
    status: exitCode === STOPPED ? 'cancelled' : failed ? 'failed' : 'completed',
    output: { result, exitCode, durationMs, brimlet_subagent },
    ...(failed && { error: stderr.trim() || `exit ${exitCode}` }),
  } as const;
}

function stopOf(caller: ActiveRun | undefined): AbortSignal | undefined {
  const found = [...activeRuns].find(([, run]) => run === caller);
  return found && controls.get(found[0])?.abort.signal;
}
