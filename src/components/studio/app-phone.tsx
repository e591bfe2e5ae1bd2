'use client';

import type { AppRecord } from '@/common/apps/app-record';
import { PhonePanel } from '@/src/components/apps/mobile-publish/phone-panel';
import { ErrorNote } from '@/src/components/kit';
import { useDevServer } from './use-dev-server';

/** The app on a phone, as it runs on this computer. */
export function AppPhone({
  projectId,
  app,
  cwd,
  onBring,
  onOpenFiles,
}: {
  projectId: string;
  app: AppRecord;
  cwd: string | null;
  onBring: () => void;
  onOpenFiles: () => void;
}) {
  // While `busy` holds, the panel gets no `onStart`, so a second start can't be asked for through
  // it. The click doesn't wait for `start`; what the hook reports as `error` is shown above the
  // panel, with its line breaks kept.
  const { server, busy, error, start } = useDevServer(projectId, app);
  return (
    <div className="space-y-4">
      {error ? <ErrorNote className="whitespace-pre-wrap" reason={error} /> : null}
      <PhonePanel
        {...{ projectId, app, cwd, server, onBring, onOpenFiles }}
        onStart={busy ? undefined : () => void start()}
      />
    </div>
  );
}
