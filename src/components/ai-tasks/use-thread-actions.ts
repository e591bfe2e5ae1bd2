'use client';

import { toast } from 'sonner';
import type { AiAgentTask } from '@/common/records/ai-agent-task';
import { cancelAiAgentTask } from '@/src/actions/ai-agent-tasks';
import type { SendCall } from '@/src/components/composer/task-send';
import { isOwnReply } from '@/src/components/conversation/questions/requests/reply';
import {
  cancelRequest,
  type RequestOutcome,
  respondToRequest,
} from '@/src/components/conversation/questions/requests/request-routing';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

/** Ends a task where it runs. Fails with the reason when somebody may still work on it. */
export async function stopAiTask(
  call: SendCall,
  { id, provider }: Pick<AiAgentTask, 'id' | 'provider'>,
): Promise<void> {
  if (provider === 'local') {
    const path = `/tasks/${encodeURIComponent(id)}/run/stop`;
    const reply = await call<{ stopped?: boolean }>({ path, method: 'POST' });
    // The run itself then reports how it ended.
    if (reply.data?.stopped) return;
  }
  await cancelAiAgentTask(id);
}

/** What one can do in the thread of an AI task besides asking for more. `reload` shows what came of it. */
export function useThreadActions(reload: () => void) {
  const call = useQuarnAction();
  /** Answers whether nothing is left to do about the request. */
  const settle = async (sending: Promise<RequestOutcome>, quiet = false) => {
    const outcome = await sending;
    reload();
    if (outcome.ok) return true;
    if (!quiet) (outcome.gone ? toast.info : toast.error)(outcome.message);
    return outcome.gone === true;
  };
  return {
    respond: (id: string, { response }: { response: unknown }) =>
      settle(respondToRequest(call, id, response), isOwnReply(response)),
    dismiss: (id: string) => settle(cancelRequest(call, id)),
    stop: (task: Pick<AiAgentTask, 'id' | 'provider'>) => stopAiTask(call, task),
  };
}
