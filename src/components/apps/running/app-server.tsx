'use client';

import type { AppRecord } from '@/common/records/app';
import { ServerConsole } from '@/src/components/apps/server-console';
import { explainPreviewError } from './preview-error.pure';
import { useDevServer } from './use-dev-server';

/** The server that an app runs on here, whoever started it. */
export function AppServer({ projectId, app }: { projectId: string; app: AppRecord }) {
  const { server, output, busy, error, start, stop } = useDevServer(projectId, app);
  // One that is being started elsewhere prints already.
  const starting = !server && (busy === 'starting' || output !== '');
  const problem = error ? explainPreviewError(error) : null;
  return (
    <ServerConsole
      running={server !== null}
      isElsewhere={server?.adopted}
      starting={starting}
      // What it said before it ended stands where it says everything.
      output={output || (problem?.detail ?? '')}
      error={problem?.message ?? null}
      onStart={() => void start()}
      onStop={busy ? undefined : () => void stop()}
    />
  );
}
