import { toast } from 'sonner';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { tellInNotice, writeProblemOf } from './use-write';

export const RETRY_NOTE = 'Approval requested — approve the prompt, then retry.';

/**
 * Says in a notice what came of a change. What says nothing when it is done is left to the caller, and an answer without
 * what was asked for counts as a failure.
 */
export async function toldChange<T>(
  change: Promise<ApiFetchResult<T>>,
  { done, failed, isDone }: { done?: string; failed: string; isDone?: (data: T) => boolean },
): Promise<{ reply: ApiFetchResult<T>; problem: string | null }> {
  const reply = await change;
  const problem =
    reply.ok && isDone && !isDone(reply.data)
      ? { reason: failed }
      : writeProblemOf(reply, failed, RETRY_NOTE);
  if (!problem) {
    if (done) toast.success(done);
    return { reply, problem: null };
  }
  tellInNotice(problem, failed);
  return { reply, problem: 'awaiting' in problem ? problem.awaiting : problem.reason };
}
