'use client';

import type { AppRecord } from '@/common/records/app';
import { ErrorNote, LEAVING, Spinner, useTry } from '@/src/components/kit';
import { syncApp } from '@/src/quarn-client/sync-app';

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
  const [sending, send, problem] = useTry(`Newest work on ${app.name}`, async () => {
    const failure = await syncApp(projectId, { webAppId: app.id, cwd });
    onSent();
    // What was sent goes from the page with the next look at the app.
    return failure ?? LEAVING;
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
