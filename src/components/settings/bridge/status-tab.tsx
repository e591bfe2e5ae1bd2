'use client';

import { type ReactNode, useEffect, useState } from 'react';
import { toast } from 'sonner';
import type { BridgeState } from '@/common/bridge/bridge-types';
import { connectComputer, reconnectComputer } from '@/src/auth/connect-computer';
import {
  Button,
  Mono,
  Spinner,
  type Status,
  StatusDot,
  StatusPill,
  Switch,
  type Tone,
  useBusy,
} from '@/src/components/kit';
import { SettingsGroup, SettingsRow } from '@/src/components/settings/settings-frame';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useBridgeStatus } from '@/src/quarn-client/use-bridge-status';
import { useProjectStore } from '@/src/stores/project';
import { useBrimletUserStore } from '@/src/stores/user';

/**
 * Shows how the bridge stands and lets the owner switch it on, log in, connect and disconnect.
 * `useBridgeStatus` supplies the status and `reload`; nearly all on screen is derived from that
 * status, and the buttons and the switch don't alter it themselves. They go through `run`, which
 * reports a failure and then reads the status again. An expired token arrives as an event and sets
 * a local flag until a login is seen. The table gives the colours of dot and pill for a state, and
 * its `Record` type demands an entry for each `BridgeState`.
 */
const STATES: Record<BridgeState, [dot: Status, pill: Tone]> = {
  connected: ['success', 'success'],
  connecting: ['working', 'accent'],
  disconnected: ['idle', 'neutral'],
  error: ['failed', 'danger'],
};

/**
 * Log in appears only when logged out with a project chosen. Beside it stands Disconnect when
 * connected, or else Connect, which needs both a login and the enabled bridge. Logged out, Connect
 * is disabled and takes the secondary look, which leaves Log in as the main button.
 */
export function StatusTab() {
  const { status, reload } = useBridgeStatus(3000);
  const userId = useBrimletUserStore(({ id }) => id);
  const { id: projectId, name: projectName } = useProjectStore();
  // Local to this tab: it is set by the event alone, so an expiry that came before the tab was
  // opened shows no notice here.
  const [expired, setExpired] = useState(false);

  useEffect(
    () =>
      desktopApi()?.onBridgeTokenExpired(() => {
        // The flag brings up the notice at once, and the reload fetches the login state that
        // decides whether Log in is offered. The subscription's return value serves as the
        // effect's cleanup.
        setExpired(true);
        reload();
      }),
    [reload],
  );
  // Runs when the login state changes, not at each render. Otherwise the flag would be wiped at
  // once if the status still said logged in when the event came.
  useEffect(() => {
    if (status?.isLoggedIn) setExpired(false);
  }, [status?.isLoggedIn]);

  const [busy, run] = useBusy(
    async (work: () => Promise<{ success: boolean; error?: string } | undefined>) => {
      // `work` has to return a promise, since `catch` is called on its result. That is why the
      // desktop calls below are wrapped in `async` functions: without a desktop API a bare call
      // would give undefined and throw here. A rejection becomes an ordinary failed outcome.
      const outcome = await work().catch((error: Error) => ({ success: false, error: error.message }));
      // An undefined outcome passes silently, and a failure without a text of its own gets the
      // general sentence.
      if (outcome?.success === false) toast.error(outcome.error ?? 'This didn’t work. Try again.');
      // Reads again after failures too. The switch shows `enabled` from the status, not what was
      // clicked, so it moves only once a new status has come.
      reload();
    },
  );
  if (!status) return <Spinner label="Loading..." />;
  const { state, enabled, isLoggedIn } = status;
  // For `connecting` this gives the dot `working` and the pill `accent`.
  const [dot, tone] = STATES[state];

  return (
    <SettingsGroup>
      <SettingsRow label="Bridge Status">
        <StatusDot status={dot} className="animate-pulse" />
        <StatusPill label={state} tone={tone} />
      </SettingsRow>
      <SettingsRow
        label="Enable Bridge"
        hint="Lets agents in the cloud ask for something on this computer"
        htmlFor="bridge-enabled"
      >
        <Switch
          id="bridge-enabled"
          checked={enabled}
          onCheckedChange={(on) => void run(async () => desktopApi()?.bridgeSetEnabled(on))}
        />
      </SettingsRow>
      <dl className="grid grid-cols-2 gap-x-8 gap-y-4 px-4 py-4">
        <Fact name="Account">
          <StatusPill
            label={isLoggedIn ? 'Logged in' : 'Not logged in'}
            tone={isLoggedIn ? 'success' : 'neutral'}
          />
        </Fact>
        {/* The bridge knows the name that the project had when it signed in. */}
        <Fact name="Project">{status.projectId === projectId ? projectName : status.projectName}</Fact>
        <Fact name="User ID">{status.userId && <Mono>{status.userId}</Mono>}</Fact>
        <Fact name="Device Name">{status.deviceName}</Fact>
        <Fact name="Device ID">
          <Mono>{status.deviceId}</Mono>
        </Fact>
        <Fact name="Server">
          <Mono>{status.serverUrl}</Mono>
        </Fact>
        <Fact name="Requests Today">{String(status.requestsToday)}</Fact>
        <Fact name="Connected Since">
          {state === 'connected' && status.connectedSince
            ? new Date(status.connectedSince).toLocaleTimeString()
            : null}
        </Fact>
      </dl>
      <div className="flex items-center gap-3 px-4 py-3">
        {expired ? (
          <p role="status" className="flex-1 text-warning">
            Session expired. Please log in again.
          </p>
        ) : null}
        <div className="ml-auto flex gap-2">
          {!isLoggedIn && projectId ? (
            <Button disabled={busy} onClick={() => void run(() => connectComputer(userId, projectId))}>
              Log in
            </Button>
          ) : null}
          {state === 'connected' ? (
            <Button
              variant="secondary"
              disabled={busy}
              onClick={() => void run(async () => desktopApi()?.bridgeDisconnect())}
            >
              Disconnect
            </Button>
          ) : (
            <Button
              variant={isLoggedIn ? 'default' : 'secondary'}
              disabled={busy || !isLoggedIn || !enabled}
              onClick={() => void run(() => reconnectComputer(userId, projectId))}
            >
              {busy ? 'Connecting...' : 'Connect'}
            </Button>
          )}
        </div>
      </div>
    </SettingsGroup>
  );
}

/** Nothing for what isn't known. */
function Fact({ name, children }: { name: string; children: ReactNode }) {
  // Leaves out the name together with the value. A bare 0 would count as unknown, so the number of
  // requests comes in as a string and `'0'` is shown. An element is truthy whatever is inside, so
  // the user ID is tested before it is wrapped in `Mono`.
  if (!children) return null;
  return (
    <div className="min-w-0">
      <dt className="text-faint text-xs">{name}</dt>
      <dd className="mt-0.5 truncate">{children}</dd>
    </div>
  );
}
