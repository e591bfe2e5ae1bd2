'use client';

import { CircleCheck, ExternalLink } from 'lucide-react';
import { useState } from 'react';
import type { MobileBuildJob, Platform } from '@/common/apps/builds';
import { to } from '@/common/daemon/routes';
import type { AppRecord } from '@/common/records/app';
import { openExternalUrl } from '@/src/components/common/open-links';
import { Button, Card, ErrorNote } from '@/src/components/kit';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { ExpoConnectDialog, ExpoConnected, useExpoConnect } from './expo-connect-dialog';
import { JobReport } from './job-report';
import { CopyLinkRow, PublishStepRow } from './publish-rows';
import { StepButtons, StoreListingChecklist } from './publish-steps';
import { type InstallRouteId, profileOf } from './publishRoutes.pure';
import { StoreKeyForm, useStoreKey } from './store-key-form';
import { useAppAction } from './use-mobile';

/** What a build needs of the owner, the build itself, and what becomes of it. */
export function BuildStep({
  app,
  projectId,
  platform,
  route,
  connected,
  onConnected,
  builds,
  onBuilds,
  onBack,
}: {
  app: AppRecord;
  projectId: string;
  platform: Platform;
  route: InstallRouteId;
  /** The owner's Expo account is known. Null while that is looked up. */
  connected: boolean | null;
  onConnected: () => void;
  /**
   * May hold jobs of other platforms and profiles too; the one that matters here is picked out
   * below.
   */
  builds: readonly MobileBuildJob[];
  /**
   * Called after a build was started and after a cancel. This component keeps no job of its own,
   * so what it shows changes only when the parent passes a new list.
   */
  onBuilds: () => void;
  onBack: () => void;
}) {
  // `busy` holds the name given to `send`, "build" or "cancel", or null. Either one blocks the
  // build button, but only "build" makes it spin.
  const { send, busy, error } = useAppAction();
  // Kept here and not in the dialog, which exists only while `asking` is true, so its state
  // outlasts the closing of the dialog.
  const expo = useExpoConnect(projectId, app.id);
  const { key, reload: reloadKey } = useStoreKey(app.id, platform);
  const [asking, setAsking] = useState(false);
  // Opens the form for a key that is already there. Where the key is missing, the form shows
  // without it.
  const [changesKey, setChangesKey] = useState(false);
  const profile = profileOf(route);
  // The first match counts, so with several jobs of the same platform and profile the order of
  // `builds` decides which one is shown.
  const job = builds.find((one) => one.platform === platform && one.profile === profile);
  const runs = job?.status === 'running';
  // Asks for the key and also becomes `submit` in the request, so exactly the builds that need a
  // store key are handed in to the store.
  const needsKey = route === 'store';
  // Also false while the key is being looked up. The form therefore waits for `key` itself and not
  // just for this.
  const hasKey = Boolean(key?.present);
  // Compared with `true` because null means "not known yet". On a route other than "store" the
  // account is enough; on "store" a connected account without a key still leaves the button
  // disabled.
  const isReady = connected === true && (!needsKey || hasKey);
  const phones = platform === 'ios' ? 'iPhone' : 'Android';

  const build = async () => {
    const path = to('/apps/:appId/mobile/build', { appId: app.id });
    const body = { platform, profile, submit: needsKey };
    const started = await send('build', askDaemon({ path, method: 'POST', body }));
    // Only a successful answer has `data`. After a failure the list stays as it is, and `error`
    // tells the reason.
    if ('data' in started) onBuilds();
  };
  // Unlike `build`, this asks for the list again even if the request failed: the job may have
  // ended by itself in the meantime, and the list then shows it.
  const cancel = async () => {
    if (job) {
      const path = to('/apps/:appId/mobile/build/:jobId/cancel', { appId: app.id, jobId: job.id });
      await send('cancel', askDaemon({ path, method: 'POST' }));
    }
    onBuilds();
  };
  return (
    <div className="space-y-4">
      <ul className="max-w-2xl space-y-3">
        <PublishStepRow
          label={connected ? <ExpoConnected onChange={() => setAsking(true)} /> : 'Connect your Expo account'}
          state={connected ? 'done' : 'current'}
        >
          {connected === false ? (
            <Button size="sm" variant="outline" onClick={() => setAsking(true)}>
              Connect…
            </Button>
          ) : null}
        </PublishStepRow>
        {needsKey ? (
          <PublishStepRow
            label={
              hasKey ? (
                <>
                  Your key for the store is ready{' '}
                  <Button size="xs" variant="link" onClick={() => setChangesKey(!changesKey)}>
                    Change
                  </Button>
                </>
              ) : (
                'Give the build your key for the store'
              )
            }
            state={hasKey ? 'done' : connected ? 'current' : 'pending'}
          >
            {key && (!hasKey || changesKey) ? (
              <StoreKeyForm
                key={platform}
                appId={app.id}
                platform={platform}
                known={key}
                onSaved={() => {
                  // Closes a form opened with "Change". A form for a missing key stays until the
                  // reload reports the key as present, so both calls are needed. The form is keyed
                  // by platform, so that nothing typed for one store is carried over to the other.
                  setChangesKey(false);
                  reloadKey();
                }}
              />
            ) : null}
          </PublishStepRow>
        ) : null}
      </ul>
      {error ? <ErrorNote className="whitespace-pre-wrap" reason={error} /> : null}
      {job?.status === 'succeeded' ? <Outcome job={job} platform={platform} /> : null}
      {job ? <JobReport key={job.id} job={job} takes="5 to 20 minutes" onCancel={cancel} /> : null}
      <StepButtons onBack={onBack}>
        <Button
          variant={job ? 'outline' : 'default'}
          disabled={!isReady || runs || busy !== null}
          onClick={build}
          loading={busy === 'build'}
        >
          {job && !runs ? 'Build again' : `Build for ${phones}`}
        </Button>
      </StepButtons>
      {asking ? (
        <ExpoConnectDialog expo={expo} onConnected={onConnected} onClose={() => setAsking(false)} />
      ) : null}
    </div>
  );
}

function Outcome({ job, platform }: { job: MobileBuildJob; platform: Platform }) {
  // A build handed in to the store leaves nothing to install from here; what remains is the
  // listing.
  if (job.submitted) return <StoreListingChecklist platform={platform} />;
  // The file itself goes before the page of the build. With neither, the owner is pointed to Expo.
  const url = job.artifactUrl ?? job.buildUrl;
  return (
    <Card className="max-w-2xl space-y-3 p-4">
      <h3 className="flex items-center gap-2 font-medium">
        <CircleCheck aria-hidden="true" className="size-4 text-success" />
        Your app is ready to install
      </h3>
      {url ? (
        <>
          <CopyLinkRow label="Open this on the phone" url={url} />
          <Button size="sm" variant="outline" onClick={() => openExternalUrl(url)}>
            <ExternalLink aria-hidden="true" />
            Open it
          </Button>
        </>
      ) : (
        <p className="text-muted-foreground">You find it on your page at Expo.</p>
      )}
    </Card>
  );
}
