'use client';

import { useState } from 'react';
import { toast } from 'sonner';
import { isAwaitingApproval } from '@/common/daemon/envelope';
import { messageOf } from '@/common/text/error-message.pure';
import { useBusy, useIsHere } from '@/src/components/kit';

/** What a write came to, from the daemon or from a check ahead of it. */
export interface WriteReply {
  ok: boolean;
  status?: number;
  data?: unknown;
  error?: { code?: string; message?: string };
}

/** Why nothing was saved: a reason, or an approval that is still awaited. */
export type WriteProblem = { reason: string } | { awaiting: string };

export const APPROVAL_NOTE = 'Approval requested — approve the prompt, then try again.';

/** The problem of a reply; null when it was done. `otherwise` is said when the reply gives no reason. */
export function writeProblemOf(
  reply: WriteReply,
  otherwise: string,
  note = APPROVAL_NOTE,
): WriteProblem | null {
  if (reply.ok) return null;
  return isAwaitingApproval(reply) ? { awaiting: note } : { reason: reply.error?.message || otherwise };
}

/** A reason alone doesn't say what has `failed`. What waits for approval is named where that is given. */
export function tellInNotice(problem: WriteProblem, failed: string): void {
  if ('awaiting' in problem) toast.warning(problem.awaiting);
  else toast.error(failed, { description: problem.reason === failed ? undefined : problem.reason });
}

/** One write at a time, with what to tell about the last one: in a notice, where its form is gone. */
export function useWrite(note?: string) {
  const [problem, setProblem] = useState<WriteProblem | null>(null);
  const isHere = useIsHere();
  const tell = (next: WriteProblem | null, failed: string) => {
    if (isHere()) setProblem(next);
    else if (next) tellInNotice(next, failed);
  };
  /** The reply of a write that was done, else null. */
  const [busy, write] = useBusy(
    async (send: () => Promise<WriteReply>, otherwise: string): Promise<WriteReply | null> => {
      setProblem(null);
      try {
        const reply = await send();
        tell(writeProblemOf(reply, otherwise, note), otherwise);
        return reply.ok ? reply : null;
      } catch (thrown) {
        tell({ reason: messageOf(thrown) || otherwise }, otherwise);
        return null;
      }
    },
  );
  /** Null takes it back. */
  const refuse = (reason: string | null) => setProblem(reason === null ? null : { reason });
  return { busy, problem, write, refuse };
}
