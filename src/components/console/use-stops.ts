'use client';

import { toast } from 'sonner';
import { to } from '@/common/daemon/routes';
import { track } from '@/src/analytics/analytics';
import { holdMessages } from '@/src/components/composer/message-queue';
import { useBusy, useBusyWith } from '@/src/components/kit';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { stopPath } from './console.pure';
import type { ConsoleSession } from './guidance.pure';

/** Stopping one run, or every run of the project. `surface`: where it is pressed; only analytics reads it. */
export function useStops(projectId: string | null, running: number, reload: () => void, surface = 'in-app') {
  // Both actions below post through this one call, which hands back a reply to check for `ok`; a
  // refusal shows as a toast.
  const call = useQuarnAction();
  const [stopping, during] = useBusyWith();

  const stop = async (session: ConsoleSession) => {
    const path = stopPath(session);
    // A session that has no stop path sends nothing, records nothing and reloads nothing.
    if (!path) return;
    const reply = await during(session.runKey, call({ path, method: 'POST' }));
    if (!reply.ok) toast.error(reply.error.message);
    // A start time ahead of this computer's clock counts as 0: one 5000 ms ahead would otherwise
    // give -5000.
    track('run_stopped', { surface, elapsed_ms: Math.max(0, Date.now() - session.startedAt) });
    reload();
  };

  const [pausing, pauseAll] = useBusy(async () => {
    if (!projectId) return;
    // Held before the request goes out, so the hold doesn't wait for the reply.
    holdMessages(projectId);
    const path = to('/projects/:projectId/console/pause', { projectId });
    const reply = await call({ path, method: 'POST' });
    if (!reply.ok) toast.error(reply.error.message);
    track('runs_paused', { count: running });
    // Runs after a refusal too, just as in `stop`.
    reload();
  });

  return { stopping, stop, pausing, pauseAll };
}
