'use client';

import { useState } from 'react';
import { toast } from 'sonner';
import { type ApiFetchResult, isAwaitingApproval } from '@/common/daemon/envelope';
import { cn, useIsHere } from '@/src/components/kit';

export interface LineNotice {
  /** `approval` asks for something; it is no failure. */
  tone: 'success' | 'error' | 'approval';
  text: string;
}

/** What came of the last thing that was done here. Whoever has left meanwhile hears why it failed, too, and what it was `about`. */
export function useNotice(about: string) {
  const [notice, setNotice] = useState<LineNotice | null>(null);
  const isHere = useIsHere();
  const tell = (next: LineNotice | null) => {
    if (isHere()) setNotice(next);
    else if (next?.tone === 'error') toast.error(about, { description: next.text });
    else if (next?.tone === 'approval') toast.warning(about, { description: next.text });
  };
  return [notice, tell] as const;
}

/** What to say when nothing was done: `awaiting` when the owner has yet to allow it, else why it failed. */
export function refusalNotice(
  reply: Extract<ApiFetchResult, { ok: false }>,
  awaiting: string,
  failed: string,
): LineNotice {
  if (isAwaitingApproval(reply)) return { tone: 'approval', text: awaiting };
  return { tone: 'error', text: reply.error.message || failed };
}

/** Stands where something goes on that the owner is asked about, perhaps in another window. */
export const WAITING: LineNotice = { tone: 'approval', text: 'Waiting for your approval…' };

const TONE = { success: 'text-success', error: 'text-danger', approval: 'text-warning' };

export function NoticeLine({ notice, className }: { notice: LineNotice | null; className?: string }) {
  return (
    <p role="status" className={cn('mt-2 text-sm empty:hidden', notice && TONE[notice.tone], className)}>
      {notice?.text}
    </p>
  );
}
