'use client';

import { useState } from 'react';
import { toast } from 'sonner';
import { to } from '@/common/daemon/routes';
import type { AiAgentTask } from '@/common/records/ai-agent-task';
import { cancelAiAgentTask } from '@/src/actions/ai-agent-tasks';
import { isOwnReply } from '@/src/components/conversation/questions/requests/reply';
import {
  cancelRequest,
  type RequestOutcome,
  respondToRequest,
} from '@/src/components/conversation/questions/requests/request-routing';
import { isWorking, type ThreadEntry } from '@/src/components/conversation/use-ai-task';
import { useBusy } from '@/src/components/kit';
import { askDaemon } from '@/src/quarn-client/ask-daemon';

/** Ends a task where it runs, on whichever computer. Fails with the reason when somebody may still work on it. */
export async function stopAiTask({ id, provider }: Pick<AiAgentTask, 'id' | 'provider'>): Promise<void> {
  if (provider === 'local') {
    const path = to('/tasks/:taskId/run/stop', { taskId: id });
    const { data, error } = await askDaemon({ path, method: 'POST' });
    // The run itself then reports how it ended.
    if (data?.stopped) return;
    await cancelAiAgentTask(id);
    if (error?.code === 'agent_busy') throw new Error(error.message);
  } else await cancelAiAgentTask(id);
}

type Entries = readonly Pick<ThreadEntry, 'task'>[];
const NOTHING: Entries = [];
const workingIn = (entries: Entries) => entries.map(({ task }) => task).filter(isWorking);

/**
 * Ends whatever goes on in a thread, and what waits there for its turn: whoever ended the latest alone would leave the agent
 * at work on what was asked before.
 */
async function stopThread(entries: Entries): Promise<string[]> {
  const working = workingIn(entries);
  await Promise.all(working.map(stopAiTask));
  return working.map(({ id }) => id);
}

/** What one can do in the thread of an AI task besides asking for more. `reload` shows what came of it. */
export function useThreadActions(reload: () => void, entries: Entries = NOTHING) {
  /** Answers whether nothing is left to do about the request. */
  const settle = async (sending: Promise<RequestOutcome>, quiet = false) => {
    const outcome = await sending;
    reload();
    if (outcome.ok) return true;
    if (!quiet) (outcome.gone ? toast.info : toast.error)(outcome.message);
    return outcome.gone === true;
  };
  const [asking, stop] = useBusy(async (all: Entries) => setEnding(await stopThread(all)));
  /** Tasks that were told to end, until they have. */
  const [ending, setEnding] = useState<readonly string[]>([]);
  const left = workingIn(entries).filter(({ id }) => ending.includes(id));
  if (left.length < ending.length) setEnding(left.map(({ id }) => id));
  return {
    respond: (id: string, { response }: { response: unknown }) =>
      settle(respondToRequest(id, response), isOwnReply(response)),
    dismiss: (id: string) => settle(cancelRequest(id)),
    stop,
    /** The computer that works on it hears of it a moment later, and its agent puts down what it has in hand. */
    stopping: asking || left.length > 0,
  };
}
