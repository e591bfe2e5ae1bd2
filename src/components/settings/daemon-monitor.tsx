'use client';

import { Square } from 'lucide-react';
import { toast } from 'sonner';
import { roleAgentName } from '@/common/agents/agent-catalogue';
import type { DaemonDiagnostics } from '@/common/channels/quarn';
import { type ActiveRunSummary, isOwnWork } from '@/common/daemon/active-run';
import { roleLabel } from '@/common/tasks/roles.pure';
import { elapsedLabel } from '@/common/text/duration.pure';
import { plural } from '@/common/text/title-case.pure';
import { useTick } from '@/src/components/common/use-tick';
import { AgentUsageSection } from '@/src/components/console/agent-usage-section';
import { stopPath } from '@/src/components/console/console.pure';
import {
  Button,
  EmptyState,
  ErrorNote,
  InlineStatus,
  Mono,
  PathText,
  Spinner,
  useBusy,
} from '@/src/components/kit';
import { quarnApi } from '@/src/quarn-client/desktop-api';
import { useSharedRead } from '@/src/quarn-client/shared-read';
import { useBridgeStatus } from '@/src/quarn-client/use-bridge-status';
import { useQuarnAction, useQuarnAvailable } from '@/src/quarn-client/use-quarn';
import { SettingsGroup, SettingsPage, SettingsRow } from './settings-frame';

/**
 * Shows what the local daemon is doing, kept fresh while the page is open. DaemonMonitor reads one
 * diagnostics object under a shared key, with a refresh interval of 3000 ms, and draws its state,
 * runs and approvals from it; the cloud connection comes from a separate bridge status. healthHint
 * turns the health watch part into a line of text, and Run draws the row of an active run. One
 * ticking `now` is handed to the rows, so that their elapsed times agree. Stopping a run leads
 * back to `reload`, which reads the diagnostics again.
 */
function healthHint({ running, intervalMs, trackedTargets }: DaemonDiagnostics['healthWatch']) {
  const addresses = plural(trackedTargets, 'address', 'addresses');
  // The interval comes in milliseconds and is shown in whole minutes: 300000 / 60000 gives 5, and
  // 90000 gives 1.5, which rounds to 2. An interval under 30000 would round to 0.
  const often = `Checks every ${plural(Math.round(intervalMs / 60_000), 'minute')} that published apps answer`;
  // A stopped watch gets no hint at all. With no tracked targets the address part is left out, so
  // the line never ends in a count of zero.
  return running ? `${often}${trackedTargets ? ` · ${addresses}` : ''}` : null;
}

const HEADING = {
  title: 'Daemon Monitor',
  description: 'What Brimlet Code does on this computer right now.',
};

/** What the local daemon is doing, for when an agent seems to hang. */
export function DaemonMonitor() {
  const available = useQuarnAvailable();
  // The key is null outside the desktop app. The reader turns a missing API into null, so the
  // `!data` branch below covers that case as well as a read that has not come back yet.
  const { data, error, reload } = useSharedRead<DaemonDiagnostics>(
    available ? 'daemon diagnostics' : null,
    async () => (await quarnApi()?.getDiagnostics()) ?? null,
    { about: null, refreshMs: 3000 },
  );
  const { status: bridge } = useBridgeStatus(3000);
  // The clock is asked for only while the daemon says that it runs. This hook, like those above,
  // has to stay ahead of the early returns, because React needs the same hooks in the same order
  // on each render.
  const now = useTick(Boolean(data?.running));

  if (!available) {
    return (
      <EmptyState title="Only in the desktop app">This page watches the daemon on your computer.</EmptyState>
    );
  }
  // An error counts only while there is no data. Once diagnostics are there, they stay on the page
  // even if `error` is set, rather than giving way to the error note.
  if (!data) {
    return (
      <SettingsPage {...HEADING}>
        {error ? (
          <ErrorNote reason="The daemon doesn’t answer." onRetry={reload} />
        ) : (
          <Spinner label="Asking the daemon…" />
        )}
      </SettingsPage>
    );
  }
  // From here on `data` is set, but `bridge` may still be missing, and its row then has no status.
  // 'connected' is tested before `isLoggedIn`, so Offline means signed in without a connection,
  // and Not signed in is what remains. An empty list of runs gets a sentence, whereas an empty
  // list of approvals hides its whole group.
  return (
    <SettingsPage {...HEADING}>
      <SettingsGroup title="State">
        <SettingsRow
          label="Daemon"
          hint={
            data.endpoint ? (
              <PathText className="font-mono" title={data.endpoint}>
                {data.endpoint}
              </PathText>
            ) : null
          }
        >
          <InlineStatus
            status={data.running ? 'success' : 'failed'}
            label={data.running ? 'Running' : 'Not running'}
            detail={data.startedAt ? elapsedLabel(now - data.startedAt) : undefined}
          />
        </SettingsRow>
        <SettingsRow label="Cloud connection" hint={bridge?.deviceName}>
          {bridge ? (
            <InlineStatus
              status={bridge.state === 'connected' ? 'success' : bridge.isLoggedIn ? 'waiting' : 'idle'}
              label={
                bridge.state === 'connected' ? 'Connected' : bridge.isLoggedIn ? 'Offline' : 'Not signed in'
              }
            />
          ) : null}
        </SettingsRow>
        <SettingsRow label="Health watch" hint={healthHint(data.healthWatch)}>
          <InlineStatus
            status={data.healthWatch.running ? 'success' : 'idle'}
            label={data.healthWatch.running ? 'On' : 'Off'}
          />
        </SettingsRow>
        <SettingsRow label="Followed deploys and logs">
          <span className="text-muted-foreground tabular-nums">
            {plural(data.progress.deployPollers, 'deploy')} · {plural(data.progress.logTails, 'log')}
          </span>
        </SettingsRow>
      </SettingsGroup>
      <section>
        <h2 className="mb-2 font-medium">Runs</h2>
        <div className="divide-y rounded-lg border bg-raised">
          {data.activeRuns.map((run) => (
            <Run key={run.key} run={run} now={now} onStopped={reload} />
          ))}
          {data.activeRuns.length === 0 ? (
            <p className="px-4 py-5 text-muted-foreground">No agent is at work.</p>
          ) : null}
        </div>
      </section>
      <div className="rounded-lg border bg-raised p-2 empty:hidden">
        <AgentUsageSection enabled standalone />
      </div>
      {data.approvals.length ? (
        <SettingsGroup title="Waiting for your approval">
          {data.approvals.map((approval) => (
            <SettingsRow key={approval.id} label={approval.summary} hint={<Mono>{approval.action}</Mono>}>
              <span className="text-faint text-xs tabular-nums">
                {elapsedLabel(now - approval.createdAt)}
              </span>
            </SettingsRow>
          ))}
        </SettingsGroup>
      ) : null}
    </SettingsPage>
  );
}

function Run({ run, now, onStopped }: { run: ActiveRunSummary; now: number; onStopped: () => void }) {
  const call = useQuarnAction();
  // The run's fields go in first and the named ones after them, so the named ones win where both
  // exist. `key` and `projectChannelId` are passed on under the names that stopPath takes. The
  // result decides two things: where the stop request goes, and whether there is a Stop button.
  const path = stopPath({
    ...run,
    runKey: run.key,
    isOwnWork: isOwnWork(run),
    channelId: run.projectChannelId,
  });
  const [stopping, stop] = useBusy(async () => {
    if (!path) return;
    const { ok, error } = await call({ path, method: 'POST' });
    if (!ok) toast.error(error.message);
    // Runs after a refusal too, so the list is read again either way. A run that ended by itself
    // in the meantime can then leave the list, although the request to stop it failed.
    onStopped();
  });
  // Absent parts stay in the array as empty values and are filtered out before joining. A run with
  // only a model shows just that model, with no stray separators around it.
  const who = [run.agent && roleAgentName(run.agent), run.model, run.role && roleLabel(run.role)];
  // `||` rather than `??` lets an empty title fall through to the headline, and an empty headline
  // to the general label.
  return (
    <SettingsRow
      label={run.stepTitle || run.headline || 'Agent run'}
      hint={
        <>
          {who.filter(Boolean).join(' · ')}
          {run.cwd ? (
            <PathText className="font-mono" title={run.cwd}>
              {run.cwd}
            </PathText>
          ) : null}
        </>
      }
    >
      <span className="text-faint text-xs tabular-nums">{elapsedLabel(now - run.startedAt)}</span>
      {path ? (
        <Button size="xs" variant="outline" disabled={stopping} onClick={stop}>
          <Square className="size-2.5 fill-current" /> Stop
        </Button>
      ) : null}
    </SettingsRow>
  );
}
