'use client';

import { useCallback } from 'react';
import { toast } from 'sonner';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import type { DaemonRequest } from '@/src/quarn-client/ask-daemon';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { problemOf } from './use-write';

export const RETRY_NOTE = 'Approval requested — approve the prompt, then retry.';

/**
 * Sends a change and says in a notice what came of it. What says nothing when it is done is left to the caller, and an
 * answer without what was asked for counts as a failure.
 */
export function useToldChange() {
  const call = useQuarnAction();
  return useCallback(
    async <T>(
      request: DaemonRequest<T>,
      { done, failed, isDone }: { done?: string; failed: string; isDone?: (data: T) => boolean },
    ): Promise<{ reply: ApiFetchResult<T>; problem: string | null }> => {
      const reply = await call(request);
      const problem =
        reply.ok && isDone && !isDone(reply.data) ? { reason: failed } : problemOf(reply, failed, RETRY_NOTE);
      if (!problem) {
        if (done) toast.success(done);
        return { reply, problem: null };
      }
      if ('awaiting' in problem) toast.warning(problem.awaiting);
      else toast.error(problem.reason);
      return { reply, problem: 'awaiting' in problem ? problem.awaiting : problem.reason };
    },
    [call],
  );
}
