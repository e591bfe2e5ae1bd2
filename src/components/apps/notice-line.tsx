import { type ApiFetchResult, isAwaitingApproval } from '@/common/daemon/envelope';
import { cn } from '@/src/components/kit';

export interface Notice {
  /** `approval` asks for something; it is no failure. */
  tone: 'success' | 'error' | 'approval';
  text: string;
}

/** What to say when nothing was done: `awaiting` when the owner has yet to allow it, else why it failed. */
export function refusalNotice(
  reply: Extract<ApiFetchResult, { ok: false }>,
  awaiting: string,
  failed: string,
): Notice {
  if (isAwaitingApproval(reply)) return { tone: 'approval', text: awaiting };
  return { tone: 'error', text: reply.error.message || failed };
}

const TONE = { success: 'text-success', error: 'text-danger', approval: 'text-warning' };

export function NoticeLine({ notice }: { notice: Notice | null }) {
  return (
    <p role="status" className={cn('mt-2 text-sm empty:hidden', notice && TONE[notice.tone])}>
      {notice?.text}
    </p>
  );
}
