'use client';

import { CloudOff } from 'lucide-react';
import { useEffect, useState } from 'react';
import { parseRecord } from '@/common/daemon/json.pure';
import { messageOf, wordsOfRefusal } from '@/common/text/error-message.pure';
import { connectComputer, reconnectComputer } from '@/src/auth/connect-computer';
import { Button, Spinner, useTry } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useBridgeStatus } from '@/src/quarn-client/use-bridge-status';
import { useProjectStore } from '@/src/stores/project';
import { useBrimletUserStore } from '@/src/stores/user';

/** A connection that comes back by itself within this time is nobody's concern. */
const PATIENCE_MS = 15_000;

type Phase = 'quiet' | 'signed-out' | 'offline' | 'connecting';

/** Says when cloud agents can't reach this computer, and brings it back. */
export function BridgeBanner() {
  const userId = useBrimletUserStore(({ id }) => id);
  const projectId = useProjectStore(({ id }) => id);
  const { status, reload } = useBridgeStatus();
  const [busy, bringBack, error] = useTry('Connection', async (connecting: () => Promise<string | null>) => {
    const failure = await connecting().catch(messageOf);
    reload();
    return failure;
  });
  const offline = useLasting(status?.isLoggedIn === true && status.state !== 'connected' && status.enabled);
  const isSignedOut = status?.isLoggedIn === false && projectId !== '';
  const signedOut = useLasting(isSignedOut && !status.loginInProgress);

  let phase: Phase = 'quiet';
  if (busy) phase = 'connecting';
  // Whoever has tried it is told at once that it failed.
  else if (signedOut || (isSignedOut && error)) phase = 'signed-out';
  else if (offline) phase = 'offline';
  if (phase === 'quiet') return null;

  const connect = async () => {
    const outcome = await connectComputer(userId, projectId);
    return outcome.success ? null : reasonIn(outcome.error) || 'Failed to connect device';
  };

  const reconnect = async () => {
    try {
      const outcome = await reconnectComputer(userId, projectId);
      if (outcome.success) await untilConnected();
    } catch {
      // The banner goes on saying that the computer is offline.
    }
    return null;
  };

  return (
    <div
      role="status"
      className="mx-3 mb-2 flex min-h-9 items-center gap-2.5 rounded-md border border-(--bm-warning-dot)/35 bg-(--bm-warning-dot)/8 px-3 py-1.5"
    >
      {phase === 'connecting' ? (
        <Spinner label="Connecting this computer…" />
      ) : (
        <>
          <CloudOff aria-hidden="true" className="size-4 shrink-0 text-warning" />
          <span className="min-w-0 flex-1">
            {phase === 'offline'
              ? 'This computer is offline. Agents in the cloud can’t reach it.'
              : (error ?? 'This computer isn’t connected to your project yet.')}
          </span>
          <Button
            size="xs"
            variant="outline"
            onClick={() => bringBack(phase === 'offline' ? reconnect : connect)}
          >
            {phase === 'offline' ? 'Reconnect' : 'Connect this device'}
          </Button>
        </>
      )}
    </div>
  );
}

/** A refusal holds the cloud's answer as it came. */
function reasonIn(error = ''): string {
  const said = wordsOfRefusal(parseRecord(error.slice(error.indexOf('{'))));
  return said ? `This computer couldn’t be connected. ${said}` : error;
}

/** Waits for the connection, or for the time after which it counts as failed. */
async function untilConnected(): Promise<void> {
  const until = Date.now() + PATIENCE_MS;
  while (Date.now() < until) {
    const status = await desktopApi()?.bridgeGetStatus();
    if (status?.state === 'connected') return;
    await new Promise((done) => setTimeout(done, 1000));
  }
}

/** True once `state` has held for a while; false at once when it ends. */
function useLasting(state: boolean): boolean {
  const [lasting, setLasting] = useState(false);
  useEffect(() => {
    if (!state) return setLasting(false);
    const timer = setTimeout(() => setLasting(true), PATIENCE_MS);
    return () => clearTimeout(timer);
  }, [state]);
  return state && lasting;
}
