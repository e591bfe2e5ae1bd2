'use client';

import { useEffect, useState } from 'react';
import type { DevServer } from '@/common/apps/dev-server';
import { recordOf } from '@/common/daemon/json.pure';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';

const LOOK_MS = 3_000;

export type MissingRuntime = 'node' | 'python';

interface Failure {
  message: string;
  /** The app needs it, and this computer lacks it. */
  missingRuntime?: MissingRuntime;
  /** The app can only be reached from outside once a package is installed. */
  needsTunnelPackage?: boolean;
}

/**
 * An app as it runs on this computer, whoever started it, and the way to start and stop it. With `autoStart` it
 * comes up without a press, once: whoever stops it then wants it stopped.
 */
export function useDevServer(
  projectId: string,
  app: { id: string; type?: string | null },
  { autoStart = false }: { autoStart?: boolean } = {},
) {
  const call = useQuarnAction();
  const webAppId = app.id;
  const { data, loading, reload } = useQuarnFetch<{ server: DevServer | null; output: string }>(
    '/dev-server',
    { query: { webAppId }, refreshMs: LOOK_MS },
  );
  const [busy, setBusy] = useState<'starting' | 'stopping' | 'installing' | null>(null);
  const [failure, setFailure] = useState<Failure | null>(null);
  const server = data?.server ?? null;
  const runs = server !== null;
  const [hasRun, setHasRun] = useState(false);
  const [isTried, setTried] = useState(false);
  useEffect(() => {
    if (!runs) return;
    // An agent may have got it to run in the meantime.
    setFailure(null);
    setHasRun(true);
  }, [runs]);

  /** With a tunnel, a phone in any network can open it. */
  const start = async ({ tunnel = false } = {}) => {
    setBusy('starting');
    setFailure(null);
    const body = { webAppId, projectId, kind: app.type ?? undefined, tunnel };
    const reply = await call<{ server?: DevServer }>({ path: '/dev-server', method: 'POST', body });
    if (!reply.ok) {
      const { code, message, details } = reply.error;
      const { runtime } = recordOf(details);
      setFailure({
        message: message || 'The app couldn’t be started. Try again.',
        missingRuntime: runtime === 'node' || runtime === 'python' ? runtime : undefined,
        needsTunnelPackage: code === 'tunnel_dependency',
      });
    }
    reload();
    setBusy(null);
  };
  const installTunnelPackage = async () => {
    setBusy('installing');
    const path = '/dev-server/tunnel-dependency';
    const reply = await call({ path, method: 'POST', body: { webAppId, projectId } });
    if (reply.ok) return start({ tunnel: true });
    setFailure({ message: reply.error.message || "Couldn't install @expo/ngrok." });
    setBusy(null);
  };
  const stop = async () => {
    setBusy('stopping');
    const reply = await call({ path: '/dev-server', method: 'DELETE', query: { webAppId } });
    if (!reply.ok) setFailure({ message: reply.error.message || 'The app couldn’t be stopped. Try again.' });
    reload();
    setBusy(null);
  };
  // What didn't start is tried again after the next change.
  useEffect(() => {
    if (!autoStart) setTried(false);
  }, [autoStart]);
  const begins = autoStart && data !== null && busy === null && !runs && !hasRun && !isTried;
  // biome-ignore lint/correctness/useExhaustiveDependencies: how it is started doesn't matter to when
  useEffect(() => {
    if (!begins) return;
    setTried(true);
    void start();
  }, [begins]);
  const output = data?.output ?? '';
  const error = failure?.message ?? null;
  return { server, output, loading, busy, error, failure, start, installTunnelPackage, stop };
}

export type DevServerHandle = ReturnType<typeof useDevServer>;
