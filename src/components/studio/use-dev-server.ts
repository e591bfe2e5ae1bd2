'use client';

import { useEffect, useState } from 'react';
import type { DevServer } from '@/common/apps/dev-server';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';

/**
 * Handed to the fetch as `refreshMs`, in milliseconds, so a server that someone else starts or
 * stops shows up here without a press.
 */
const LOOK_MS = 3_000;

/** An app as it runs on this computer, whoever started it, and the way to start and stop it. */
export function useDevServer(projectId: string, app: { id: string; type?: string | null }) {
  const call = useQuarnAction();
  const webAppId = app.id;
  const { data, loading, reload } = useQuarnFetch<{ server: DevServer | null; output: string }>(
    '/dev-server',
    { query: { webAppId }, refreshMs: LOOK_MS },
  );
  const [busy, setBusy] = useState<'starting' | 'stopping' | null>(null);
  const [error, setError] = useState<string | null>(null);
  // Null both before the first answer and when nothing runs; `loading` is what tells the two
  // apart.
  const server = data?.server ?? null;
  // An agent may have got it to run in the meantime.
  useEffect(() => {
    // Only a server that runs clears the message, so a failed start keeps its reason on show while
    // there is still none.
    if (server) setError(null);
  }, [server]);

  const start = async () => {
    setBusy('starting');
    setError(null);
    const body = { webAppId, projectId, kind: app.type ?? undefined };
    const reply = await call<{ server?: DevServer }>({ path: '/dev-server', method: 'POST', body });
    // A failure ends up in `error` and isn't thrown, so a button can call this without a catch. An
    // empty message gets the general wording too, because of `||`.
    if (!reply.ok) setError(reply.error?.message || 'The app couldn’t be started. Try again.');
    // Read again after a failure as well, since the answer alone doesn't tell what runs now.
    reload();
    setBusy(null);
  };
  const stop = async () => {
    setBusy('stopping');
    const reply = await call({ path: '/dev-server', method: 'DELETE', query: { webAppId } });
    if (!reply.ok) setError(reply.error?.message || 'The app couldn’t be stopped. Try again.');
    reload();
    setBusy(null);
  };
  return { server, output: data?.output ?? '', loading, busy, error, start, stop };
}
