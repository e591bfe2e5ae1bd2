'use client';

import type { AppRecord } from '@/common/records/app';
import { ErrorNote, LEAVING, Spinner, useTry } from '@/src/components/kit';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

/** Tells that what an agent did last is on this computer only, and sends it. */
export function UnsentWork({
  projectId,
  app,
  cwd,
  reason,
  onSent,
}: {
  projectId: string;
  app: AppRecord;
  cwd: string;
  reason: string;
  onSent: () => void;
}) {
  const call = useQuarnAction();
  const [sending, send, problem] = useTry(async () => {
    const answer = await call<{ ok: boolean; message?: string }>({
      path: `/projects/${encodeURIComponent(projectId)}/git/sync`,
      method: 'POST',
      body: { webAppId: app.id, cwd },
    });
    onSent();
    // What was sent goes from the page with the next look at the app.
    if (answer.ok && answer.data.ok) return LEAVING;
    return answer.ok ? answer.data.message : answer.error.message;
  });
  if (sending) return <Spinner className="m-3" label={`Sending the newest work on ${app.name}…`} />;
  return (
    <ErrorNote
      className="m-3"
      reason={`The newest work on ${app.name} is only on this computer so far. Brimlet tries to send it every few minutes. ${problem ?? reason}`}
      onRetry={send}
    />
  );
}
