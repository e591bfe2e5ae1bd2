import { isAbsolute } from 'node:path';
import { toRoleAgent } from '@/common/agents/agent-ids.pure';
import { textOf } from '@/common/daemon/json.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { supportsStructuredRun } from '@/quarn/daemon/agents/agent-adapters';
import { writeToCloud } from '@/quarn/daemon/cloud/lasting';
import type { Outbox } from '@/quarn/daemon/cloud/outbox';
import { fetchBusinessContext, fetchConnectedApps } from '@/quarn/daemon/context/business-context';
import {
  fetchResumableSession,
  fetchTaskHistory,
  fetchThreadFolders,
} from '@/quarn/daemon/context/task-history';
import type { Runner } from '@/quarn/daemon/context/who-runs.pure';
import { isRunActive } from '@/quarn/daemon/runs/active-runs';
import { makeAiAgentTaskSink } from '@/quarn/daemon/runs/ai-task-sink';
import { createJobRun, markJobStatus } from '@/quarn/daemon/runs/job-runs';
import {
  endElsewhere,
  type RunElsewhere,
  runsKnownElsewhere,
  untilFreeElsewhere,
} from '@/quarn/daemon/runs/runs-elsewhere';
import type { RunTurnOpts } from '@/quarn/daemon/runs/turn-options';
import { passFolder } from '@/quarn/daemon/server/record-scope';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { isInside } from '@/system/safe-path';
import { appendWorkspaces } from './turn-folders';
import {
  existingFolder,
  folderForTurn,
  refuseTurn,
  startTurnUnder,
  stopTurnUnder,
  type ThreadTurn,
  type TurnFields,
} from './turn-start';
import { teamOf, whoTakes } from './turn-team';

/**
 * An AI task of the account that an agent on this computer works on. The page makes the task, this route does it; what
 * follows in the same thread is a task of its own and goes on where the agent stopped.
 */
export const taskRoutes = routes({
  'GET /tasks/:taskId/run'({ response, query, taskId }) {
    const supported = supportsStructuredRun(query.get('agent') || undefined);
    sendData(response, { active: isRunActive(taskId), supported });
  },
  'POST /tasks/:taskId/run': {
    ownerOnly: 'start this work',
    answer: (call) =>
      startTurnUnder(call.taskId, call, (body) => prepare(call, body).catch(tellInTask(call))),
  },
  async 'POST /tasks/:taskId/run/stop'({ response, upstream, taskId }) {
    const elsewhere = () => endElsewhere(upstream, taskId, (run) => run.taskId === taskId);
    sendData(response, { stopped: stopTurnUnder(taskId) || (await elsewhere()) });
  },
});

type Starting = Call<'POST /tasks/:taskId/run'>;

/** The task stands already: without a word it would wait for an agent for ever. */
const tellInTask =
  ({ daemon: { outbox }, taskId }: Starting) =>
  (reason: unknown): never => {
    void makeAiAgentTaskSink(outbox, { taskId }).onRunEnd?.('failed', messageOf(reason));
    throw reason;
  };

async function prepare(call: Starting, body: TurnFields<Starting>): Promise<ThreadTurn | undefined> {
  const { response, taskId } = call;
  const prompt = textOf(body.prompt)?.trim();
  if (!prompt) return refuseTurn(response, 'empty_prompt');
  const asked = textOf(body.agentType);
  if (!supportsStructuredRun(asked)) return refuseTurn(response, 'unsupported');
  const thread = textOf(body.sessionTaskId) ?? taskId;
  const projectId = textOf(body.projectId);
  const named = textOf(body.cwd);
  if (!(await passFolder(call, named))) return undefined;
  const folder = await folderForTurn(call, { cwd: named, projectId });
  // One that was deleted or moved away ends the turn, which can be tried again once the folder is back.
  const cwd = folder && isAbsolute(folder) ? folder : existingFolder(folder);
  const otherFolders = (Array.isArray(body.folders) ? body.folders : [])
    .flatMap((folder) => textOf(folder) ?? [])
    .filter((folder) => !isInside(cwd, folder))
    .map((folder) => ({ folder: existingFolder(folder) }));
  const turn = {
    taskId,
    agentType: toRoleAgent(asked),
    prompt: appendWorkspaces(prompt, otherFolders),
    otherFolders,
    projectId,
    cwd,
    model: textOf(body.model),
    effort: textOf(body.effort),
    autonomy: textOf(body.autonomy),
    origin: textOf(body.origin),
  };
  return turnInThread(call, thread, turn, {
    choose: () => chooseRunner(call, asked, body),
    session: textOf(body.resumeSessionId),
  });
}

/**
 * A turn on a task, in its thread. What its agent goes on from is looked up once those before it are over, whoever asks for
 * it: a session that was named, the thread's own, or what was said there.
 */
export async function turnInThread(
  { daemon: { outbox }, upstream }: Call,
  thread: string,
  asked: RunTurnOpts & { taskId: string },
  { choose, session }: { choose: () => Promise<Runner>; session?: string },
): Promise<ThreadTurn> {
  const turn = { ...asked, threadTaskId: thread };
  const { taskId, projectId, cwd = '', otherFolders = [] } = turn;
  const sink = makeAiAgentTaskSink(outbox, { taskId, sessionTaskId: thread });
  const isInThread = (run: RunElsewhere) => run.threadTaskId === thread;
  const isBusyElsewhere = thread !== taskId && (await runsKnownElsewhere(upstream)).some(isInThread);
  return {
    thread,
    projectId,
    elsewhere: isBusyElsewhere ? untilFreeElsewhere(upstream, isInThread) : undefined,
    async gather() {
      const choosing = choose();
      const resume = async () =>
        session ?? fetchResumableSession(upstream, thread, (await choosing).agentType);
      const [runner, resumeSessionId, taskHistory, folders, businessContext, connectedApps] =
        await Promise.all([
          choosing,
          resume(),
          fetchTaskHistory(upstream, thread, taskId),
          fetchThreadFolders(upstream, thread),
          fetchBusinessContext(upstream, projectId),
          fetchConnectedApps(upstream, projectId),
        ]);
      const further = folders.filter(
        (folder) => !isInside(cwd, folder) && !otherFolders.some((known) => known.folder === folder),
      );
      const name = (who: Named) => nameAgent(outbox, taskId, who);
      if (runner.agentType !== asked.agentType) name(runner);
      return {
        ...turn,
        ...runner,
        onFinished: ({ ranOn }) => {
          if (ranOn && ranOn.agentType !== runner.agentType) name(ranOn);
        },
        otherFolders: [...otherFolders, ...further.map((folder) => ({ folder }))],
        resumeSessionId,
        businessContext,
        connectedApps,
        taskHistory,
        sink,
      };
    },
    wait() {
      // If the app ends before it begins, the next start tells that in the task.
      const job = createJobRun(outbox, { runKey: taskId, taskId, projectId, cwd, optsSnapshot: turn });
      if (turn.isAgain) void sink.onRunWait?.();
      return () => {
        void markJobStatus(outbox, job, taskId, 'interrupted', 'Stopped by the owner.');
        void sink.onRunEnd?.('cancelled');
      };
    },
  };
}

type Named = Pick<RunTurnOpts, 'agentType' | 'model' | 'effort'>;

/** A task names its agent: another one than it was meant for has taken it over. */
function nameAgent(outbox: Outbox, taskId: string, { agentType, model, effort }: Named): void {
  const metadata = {
    local_agent_type: agentType,
    local_agent_model: model ?? null,
    local_agent_effort: effort ?? null,
  };
  writeToCloud(outbox, `AI task ${taskId}`, {
    path: `/v1${upstreamPath('ai-agent-tasks', taskId)}`,
    absolute: true,
    method: 'PUT',
    body: { metadata },
    changes: [{ kind: 'ai-tasks', of: { taskId } }],
  });
}

/** A task names its agent. Where that isn't here the turn says so, in the task. */
async function chooseRunner(
  { upstream }: Call,
  agentType: string | undefined,
  { model, effort }: TurnFields<Starting>,
): Promise<Runner> {
  const wanted = { agentType, model: textOf(model), effort: textOf(effort) };
  const who = await whoTakes(await teamOf(upstream), wanted);
  return who.ok ? who.runner : { agentType: toRoleAgent(agentType) };
}
