'use client';

import { toast } from 'sonner';
import { BROKEN_OFF, type ConsoleAsk } from '@/common/daemon/console';
import { Button, useBusy } from '@/src/components/kit';
import { withdrawRequest } from './request-routing';

/** For a request that didn't get its answer, and needn't. */
export function LeaveRequest({ ask: { id, type, title } }: { ask: ConsoleAsk }) {
  // While the withdrawal runs, leaving disables the button; a refusal is only reported, and the
  // button can then be pressed again.
  const [leaving, leave] = useBusy(async () => {
    const outcome = await withdrawRequest(id);
    if (!outcome.ok) toast.error(outcome.message);
  });
  // Stands after the hook, because React needs the same hooks on every render.
  if (type !== BROKEN_OFF) return null;
  return (
    <Button size="xs" variant="ghost" aria-label={`Not now: ${title}`} disabled={leaving} onClick={leave}>
      Not now
    </Button>
  );
}
