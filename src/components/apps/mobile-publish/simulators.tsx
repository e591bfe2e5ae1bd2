'use client';

import { Play, RotateCw, Smartphone } from 'lucide-react';
import { useState } from 'react';
import type { ExpoGoInstall, Platform, SimulatorDevice, SimulatorSupport } from '@/common/apps/builds';
import type { DevServer } from '@/common/apps/dev-server';
import { isRecord } from '@/common/daemon/json.pure';
import { to } from '@/common/daemon/routes';
import {
  Button,
  ErrorNote,
  InlineStatus,
  Modal,
  PanelCaption,
  Select,
  Spinner,
  useBusy,
  useBusyWith,
  useChosen,
} from '@/src/components/kit';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { PLATFORMS } from './publishRoutes.pure';

/** An Expo project opens in Expo Go; everything else is a page. */
const simulatorAddress = ({ flavor, url, port }: DevServer) =>
  flavor === 'expo' ? `exp://127.0.0.1:${port}` : url;

/** Opens the app, as it runs on this computer, on a phone that this computer shows. */
export function Simulators({
  appId,
  cwd,
  server,
  onStart,
}: {
  appId: string;
  /**
   * Not used for opening the app; it is only passed on when Expo Go has to be installed.
   */
  cwd: string | null;
  /**
   * Null while the app isn't running. Each phone then gets no address, and its Open button is
   * disabled.
   */
  server: DevServer | null;
  /** Runs the app: without that there is nothing to open. */
  onStart?: () => void;
}) {
  // One answer covers both platforms, so each phone calls reload after its actions instead of
  // keeping a list of its own. The answer is asked for again every five seconds only while the
  // daemon reports that it is making a phone for either platform.
  const { data, error, refreshing, reload } = useQuarnFetch('/simulators', {
    // Setting one up takes so long that nobody stays: whoever comes back sees how it ends.
    refreshMs: (support) => (support?.android.making || support?.ios.making ? 5_000 : undefined),
  });
  // The daemon would answer as it did a moment ago.
  const [looking, lookAgain] = useBusy(async () => {
    // Makes the daemon look anew and has to end before reload, which otherwise could still read
    // the earlier findings. The answer itself isn't used; the page takes its data from the fetch
    // above.
    await askDaemon({ path: '/simulators', query: { refresh: '1' } });
    reload();
  });
  // Comes before the check for data, so a failed look shows its reason and a retry rather than a
  // spinner that never ends.
  if (error) return <ErrorNote reason={error.message} onRetry={reload} />;
  if (!data) return <Spinner label="Looking for phones on this computer…" />;
  // Without a server, a missing onStart means that the app is starting already: the button then
  // spins and says so instead of offering to run it.
  return (
    <div className="space-y-4">
      {server ? null : (
        <div className="flex items-center gap-3">
          <p className="text-muted-foreground">Run the app first, then open it on a phone.</p>
          <Button
            size="sm"
            variant="outline"
            onClick={onStart}
            loading={!onStart}
            icon={<Play aria-hidden="true" />}
          >
            {onStart ? 'Run it' : 'Starting…'}
          </Button>
        </div>
      )}
      {PLATFORMS.map(({ value, label }) => (
        <Phone
          key={value}
          platform={value}
          label={label}
          support={data[value]}
          url={server && simulatorAddress(server)}
          appId={appId}
          cwd={cwd}
          onChanged={reload}
        />
      ))}
      <Button size="xs" variant="ghost" disabled={looking || refreshing} onClick={lookAgain}>
        <RotateCw aria-hidden="true" />
        Look again
      </Button>
    </div>
  );
}

/** With these alone missing, Brimlet can make the phone itself. */
const CAN_BE_MADE = /^(No Android emulator|Xcode has no iOS simulator)/;

/**
 * The row for one platform, in one of two forms. With a usable phone it offers the choice and
 * Open; otherwise it gives the daemon's reason, and a button to set one up if that reason is one
 * of those in CAN_BE_MADE. Opening can end in a third action, the installation of Expo Go, which
 * then runs as a job of its own.
 */
function Phone({
  platform,
  label,
  support: { available, reason, devices, making },
  url,
  appId,
  cwd,
  onChanged,
}: {
  platform: Platform;
  label: string;
  /**
   * The making in it is the daemon's word, so a phone that is being set up is still known after
   * the page was left and opened again.
   */
  support: SimulatorSupport[Platform];
  url: string | null;
  appId: string;
  cwd: string | null;
  onChanged: () => void;
}) {
  const call = useQuarnAction();
  const [doing, during] = useBusyWith<'opening' | 'making'>();
  // An action begun here goes first. If there is none, the daemon's making stands in for it, so
  // that coming back during a set-up shows it as busy and not as ready to start again.
  const busy = doing ?? (making ? 'making' : null);
  // The outcome of the last action. Opening and making clear it first, so an old success doesn't
  // stand beside a new attempt.
  const [said, setSaid] = useState<{ ok: boolean; text: string } | null>(null);
  /** The phone that lacks Expo Go. */
  const [lacking, setLacking] = useState<SimulatorDevice | null>(null);
  // The id of the job that installs Expo Go. As long as it is set, ExpoGoProgress follows that
  // job.
  const [install, setInstall] = useState<string | null>(null);
  // The list can be empty, and then there is no device: the row shows the reason instead, and open
  // does nothing.
  const [device, choose] = useChosen(devices, ({ id }) => id);

  // There are three ends to this: the app is open, the phone lacks Expo Go, which brings up the
  // dialog, or it failed for another reason, which is shown as an error.
  const open = async () => {
    // The button is disabled without an address already; this also lets the types below count on
    // both values being there.
    if (!device || !url) return;
    setSaid(null);
    setInstall(null);
    // Taken from the render in which the button was pressed, so the messages below name the phone
    // that was asked for, even if another is chosen while it starts.
    const body = { platform, deviceId: device.id, url };
    const answer = await during('opening', call({ path: '/simulators/open', method: 'POST', body }));
    // Runs after a failure too, since the phone may have started although the app didn't open, and
    // the list says which ones are running.
    onChanged();
    if (answer.ok) return setSaid({ ok: true, text: `Your app is open on ${device.name}.` });
    const { details, message } = answer.error;
    // The details have no fixed shape, so they are checked before the code is read. A missing Expo
    // Go can be put right from here, which is why it opens a question and leaves no error behind.
    if (isRecord(details) && details.code === 'expo_go_missing') setLacking(device);
    else setSaid({ ok: false, text: message || 'The app couldn’t be opened there. Try again.' });
  };
  // Asks for the platform alone, as there is no device to name yet.
  const make = async () => {
    setSaid(null);
    const asked = call({ path: '/simulators/create', method: 'POST', body: { platform } });
    const answer = await during('making', asked);
    if (!answer.ok) setSaid({ ok: false, text: answer.error.message || 'It couldn’t be made. Try again.' });
    // Whatever the outcome, the row is read again: a new phone then appears in the choice, and a
    // set-up still going on shows as making.
    onChanged();
  };
  // The phone and the address come as arguments from the dialog, which is only there when both are
  // set; in this function's own scope url may still be null.
  const installExpoGo = async (deviceId: string, address: string) => {
    const body = { platform, deviceId, url: address, appId, cwd };
    // Closes the dialog before the call, so the question is gone while the request is on its way.
    setLacking(null);
    const answer = await call({ path: '/simulators/expo-go', method: 'POST', body });
    // The answer only names the job. Whether the installation works out is learned from
    // ExpoGoProgress, so no success is announced here.
    if (answer.ok) setInstall(answer.data.jobId);
    else setSaid({ ok: false, text: answer.error.message });
  };
  return (
    <section aria-label={label} className="space-y-2">
      <div className="flex min-h-8 flex-wrap items-center gap-2">
        <h4 className="w-16 font-medium">{label}</h4>
        {available && device ? (
          <>
            <Select
              aria-label={`${label} phone`}
              className="min-w-36 max-w-56 flex-1"
              value={device.id}
              onChange={choose}
              options={devices.map(({ id, name, runtime, booted }) => ({
                value: id,
                label: name,
                hint: [runtime, booted && 'running'].filter(Boolean).join(' · ') || undefined,
              }))}
            />
            <Button
              size="sm"
              disabled={!url}
              onClick={open}
              loading={busy !== null}
              icon={<Smartphone aria-hidden="true" />}
            >
              {busy ? 'Opening…' : 'Open'}
            </Button>
            {busy && !device.booted ? (
              <PanelCaption>The phone starts first. That can take a minute or two.</PanelCaption>
            ) : null}
          </>
        ) : (
          <p className="min-w-0 flex-1 text-muted-foreground">{reason}</p>
        )}
        {!available && CAN_BE_MADE.test(reason ?? '') ? (
          <Button size="sm" variant="outline" onClick={make} loading={busy !== null}>
            {busy ? 'Setting it up…' : 'Set one up'}
          </Button>
        ) : null}
      </div>
      {busy === 'making' ? (
        <PanelCaption>Some gigabytes are downloaded for it. You can go on working.</PanelCaption>
      ) : null}
      {said?.ok ? <InlineStatus live status="success" label={said.text} /> : null}
      {said && !said.ok ? <ErrorNote className="whitespace-pre-wrap" reason={said.text} /> : null}
      {install ? <ExpoGoProgress jobId={install} /> : null}
      {lacking && url ? (
        <Modal
          width="narrow"
          title={`Install Expo Go on ${lacking.name}?`}
          description="The app opens in Expo Go, which this phone doesn’t have yet. It is downloaded from Expo, up to 200 MB."
          onClose={() => setLacking(null)}
          footer={
            <>
              <Button variant="ghost" onClick={() => setLacking(null)}>
                Cancel
              </Button>
              <Button onClick={() => installExpoGo(lacking.id, url)}>Install and open</Button>
            </>
          }
        />
      ) : null}
    </section>
  );
}

/**
 * Partial, because the two final states have no line here: success and failure are shown in other
 * ways than by a spinner.
 */
const DOING: Partial<Record<ExpoGoInstall['status'], string>> = {
  downloading: 'Downloading Expo Go…',
  installing: 'Installing Expo Go…',
  opening: 'Opening your app…',
};

/**
 * Asks after the job once a second until it has succeeded or failed, then stops asking and leaves
 * the outcome on the page.
 */
function ExpoGoProgress({ jobId }: { jobId: string }) {
  // Held as state because the fetch below needs its interval before the answer that decides on it
  // can be read.
  const [ended, setEnded] = useState(false);
  const { data } = useQuarnFetch(to('/simulators/expo-go/:jobId', { jobId }), {
    refreshMs: ended ? undefined : 1_000,
  });
  // Shows nothing until the first answer has come.
  if (!data) return null;
  const { status, progress, error, detail, matchedProjectSdk, sdkVersion } = data;
  const isOver = status === 'succeeded' || status === 'failed';
  // Set while rendering, which React allows for a component's own state if a condition ends it.
  // When the status turns to succeeded, isOver is true and ended false; React renders again with
  // ended true, the interval goes, and the two agree from then on.
  if (isOver !== ended) setEnded(isOver);
  // The error and its detail are set apart by an empty line, which the pre-wrap class keeps
  // visible. Whichever of them is absent is left out, along with the gap.
  if (status === 'failed')
    return (
      <ErrorNote className="whitespace-pre-wrap" reason={[error, detail].filter(Boolean).join('\n\n')} />
    );
  // Progress is a fraction, so 0.4 shows as 40 percent. At 0, and in the steps after the download,
  // the spinner has no percentage. The warning about versions stays after success as well, since
  // the app may still fail to open.
  return (
    <div className="space-y-1">
      {status === 'succeeded' ? (
        <InlineStatus live status="success" label="Your app is open in Expo Go." />
      ) : (
        <Spinner
          label={DOING[status]}
          percent={status === 'downloading' && progress ? progress * 100 : undefined}
        />
      )}
      {matchedProjectSdk ? null : (
        <p className="text-sm text-warning">
          This Expo Go is made for version {sdkVersion}, not for the one your app uses, so the app may not
          open.
        </p>
      )}
    </div>
  );
}
