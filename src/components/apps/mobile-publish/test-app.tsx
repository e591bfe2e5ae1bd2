'use client';

import { ExternalLink } from 'lucide-react';
import { useEffect, useState } from 'react';
import { BUILD_PROFILE, type EasJob, type Platform, type StartedJob } from '@/common/apps/builds';
import { suggestBundleId } from '@/common/apps/mobile-identifier.pure';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { to } from '@/common/daemon/routes';
import type { AppRecord } from '@/common/records/app';
import { agoLabel } from '@/common/text/relative-time.pure';
import { Ago } from '@/src/components/common/ago';
import { openExternalUrl } from '@/src/components/common/open-links';
import { Button, ErrorNote, Input, PanelCaption, Select, Spinner } from '@/src/components/kit';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { ExpoConnectDialog, ExpoConnected, useExpoConnect } from './expo-connect-dialog';
import { IconCheck, useAppIcon } from './icon-check';
import { JobReport } from './job-report';
import { asksFor, type Details, MissingDetailsForm } from './missing-details-form';
import { CopyLinkRow, PlatformToggle, PublishStepRow, type StepState } from './publish-rows';
import { FOLLOWED, useAppAction } from './use-mobile';

const NAMES: Record<Platform, string> = { android: 'Android', ios: 'iPhones' };

/** An app for the owner's own phone: installed once, it then takes every change within seconds. */
export function TestApp({ app, projectId }: { app: AppRecord; projectId: string }) {
  // Readiness from the daemon decides which of the four steps are done; the lists of updates and
  // builds say what is running. A button starts a job through start, which reads both lists again.
  // When a job ends, readiness is read again, and that moves the page on to its next step.
  const appId = app.id;
  const {
    data: ready,
    error,
    reload,
  } = useQuarnFetch(to('/apps/:appId/mobile/updates/readiness', { appId }), { refreshMs: 60_000 });
  // Stays undefined until somebody chooses, so that the platform of the installed build can still
  // take effect when readiness arrives.
  const [chosen, setPlatform] = useState<Platform>();
  // The choice made here goes first, then the platform that the test app was built for, then
  // Android.
  const platform = chosen ?? ready?.installPlatform ?? 'android';
  const lacksId = ready?.missing[platform].includes('a bundle identifier');
  // The settings serve only to suggest a bundle identifier, so they are asked for just when one is
  // missing. Otherwise a falsy value stands in the place of the path.
  const settings = useQuarnFetch(lacksId && to('/apps/:appId/mobile/app-config', { appId }));
  const updates = useQuarnFetch(to('/apps/:appId/mobile/updates/jobs', { appId }), FOLLOWED);
  const builds = useQuarnFetch(to('/apps/:appId/mobile/builds', { appId }), FOLLOWED);
  const { send, busy, error: refusal } = useAppAction();
  const expo = useExpoConnect(projectId, app.id);
  const [connecting, setConnecting] = useState(false);
  const [message, setMessage] = useState('');
  // Links the job to the text that went with it, so that the field can be emptied once that very
  // job has succeeded.
  const [sent, setSent] = useState<{ jobId: string; message: string }>();
  const icon = useAppIcon(app.id, platform);
  // The effect below watches just the length: when a job stops running, two ended ones become
  // three, and readiness is read again. Lists that haven't been read yet count as empty.
  const ended = [...(updates.data?.jobs ?? []), ...(builds.data?.builds ?? [])].filter(
    ({ status }) => status !== 'running',
  );
  // What has ended may have brought the app a step further.
  // biome-ignore lint/correctness/useExhaustiveDependencies: every end counts
  useEffect(() => reload(), [ended.length]);
  // Looks for success alone. An update that failed leaves the text in its field.
  const hasArrived = updates.data?.jobs.some(
    ({ id, status }) => id === sent?.jobId && status === 'succeeded',
  );
  // What couldn't be sent is there to be sent again.
  useEffect(() => {
    // Empties the field only if it still holds what was sent; a new text begun while the job was
    // running is kept.
    if (hasArrived) setMessage((now) => (now === sent?.message ? '' : now));
  }, [hasArrived, sent]);
  // An error counts only where there is nothing to show yet. If a later refresh fails, the data
  // from before stays on the page instead of giving way to an error.
  const unread =
    (ready ? null : error) ?? (updates.data ? null : updates.error) ?? (builds.data ? null : builds.error);
  if (unread) return <ErrorNote reason={unread.message} onRetry={reload} />;
  // From here on all three answers are present. The hooks stand above these early returns, because
  // React needs them to run in the same order at each render.
  if (!ready || !updates.data || !builds.data) return <Spinner label="Looking at your test app…" />;

  // Takes the first job of its kind, so the order in which the daemon lists them decides which one
  // is reported. The same goes for the update and the build below.
  const setup = updates.data.jobs.find(({ kind }) => kind === 'configure');
  const update = updates.data.jobs.find(({ kind }) => kind === 'publish');
  // Builds for the store or for direct installation are in the same list, so the profile has to
  // match as well as the platform.
  const build = builds.data.builds.find(
    (job) => job.profile === BUILD_PROFILE.testApp && job.platform === platform,
  );
  const missing = ready.missing[platform];
  // The one that it has in the other store must not change: there it would become another app.
  const { iosBundleId, androidPackage } = settings.data?.config ?? {};
  // Registration counts as done only when the packages are in place too, not with the
  // configuration alone.
  const isSetUp = ready.configured && ready.packagesReady;
  // A running build isn't part of this. It blocks only the build button, so an update can still be
  // sent to the installed app meanwhile.
  const works = busy !== null || setup?.status === 'running' || update?.status === 'running';
  // The other phones can't install what was built for these.
  const isForThese = !ready.installPlatform || ready.installPlatform === platform;
  // With a build for iOS and Android chosen, this is null: no link is shown, and the button speaks
  // of building the test app rather than building it again. A build whose platform isn't known is
  // shown for either.
  const installUrl = isForThese ? ready.installUrl : null;
  // Needs both versions: built as 1.0.0 with the app now at 1.1.0 is outgrown, while an unknown
  // one on either side is not. It reopens the last step, although there is an address to install
  // from.
  const outgrown = ready.builtRuntime && ready.runtime && ready.builtRuntime !== ready.runtime;
  // The first that isn't done is the one to do.
  const done = [ready.token, ready.cli, isSetUp, Boolean(ready.installUrl) && !outgrown];
  // With done as true, true, false, true this gives 2. When all are done, indexOf gives -1, and
  // the checks for less than zero below use that to offer sending an update.
  const current = done.indexOf(false);
  // Done goes before the order of steps: in the same example the fourth is still shown as done,
  // although the third is the current one.
  const stateOf = (index: number): StepState =>
    done[index] ? 'done' : index === current ? 'current' : 'pending';

  // Takes a request that is already on its way. All starts share the name 'start', so one busy
  // state and one refusal serve them all. It gives back the started job, or undefined if the
  // daemon refused.
  const start = async (asked: Promise<ApiFetchResult<StartedJob>>) => {
    const answer = await send('start', asked);
    if ('error' in answer) return undefined;
    // Both lists are read again, as this serves updates and builds alike. Without it, the new job
    // would show only at the next refresh.
    updates.reload();
    builds.reload();
    return answer.data;
  };
  // Doesn't go through send, as its error would then show at the foot of the page and not in the
  // form that asked for the details.
  const save = async (body: Details) => {
    const path = to('/apps/:appId/mobile/app-config', { appId });
    const answer = await askDaemon({ path, method: 'PUT', body });
    // The form says it.
    if (!answer.ok) return { ok: false, error: answer.error.message };
    // Readiness then no longer lists what was filled in, so the form goes away and the build
    // button is freed once nothing else is missing.
    reload();
    return { ok: true };
  };
  const cancel = async () => {
    // The build is the one of the current render, of the chosen platform. If there is none, only
    // the list is read again.
    if (build) {
      const path = to('/apps/:appId/mobile/build/:jobId/cancel', { appId, jobId: build.id });
      await send('cancel', askDaemon({ path, method: 'POST' }));
    }
    // Runs even if cancelling was refused: the build may have ended by itself in the meantime.
    builds.reload();
  };

  return (
    <div className="space-y-4">
      <ol className="space-y-3">
        <PublishStepRow
          label={
            ready.token ? <ExpoConnected onChange={() => setConnecting(true)} /> : 'Connect your Expo account'
          }
          state={stateOf(0)}
        >
          {ready.token ? null : (
            <Button size="sm" variant="outline" onClick={() => setConnecting(true)}>
              Connect…
            </Button>
          )}
        </PublishStepRow>
        <PublishStepRow label="Get Expo’s build tool" state={stateOf(1)}>
          {current === 1 ? (
            <Button
              size="sm"
              variant="outline"
              onClick={() =>
                start(
                  askDaemon({
                    path: to('/apps/:appId/mobile/updates/prepare-cli', { appId }),
                    method: 'POST',
                  }),
                )
              }
              loading={works}
            >
              Download it
            </Button>
          ) : null}
        </PublishStepRow>
        <PublishStepRow
          label={
            isSetUp && ready.account
              ? `Registered at Expo, under ${ready.account}`
              : 'Register the app at Expo'
          }
          state={stateOf(2)}
        >
          {current === 2 || setup?.needsAccountChoice ? (
            <Register
              accounts={setup?.needsAccountChoice}
              busy={works}
              onRegister={(account) =>
                start(
                  askDaemon({
                    path: to('/apps/:appId/mobile/updates/setup', { appId }),
                    method: 'POST',
                    body: { account },
                  }),
                )
              }
            />
          ) : null}
        </PublishStepRow>
        <PublishStepRow
          label={
            ready.installUrl && !outgrown
              ? `Built ${agoLabel(ready.builtAt)}${ready.installPlatform ? ` for ${NAMES[ready.installPlatform]}` : ''}`
              : 'Build it and install it once'
          }
          state={stateOf(3)}
        >
          {outgrown ? (
            <p className="text-sm text-warning">
              The app on your phone is version {ready.builtRuntime}. Build it again to send it version{' '}
              {ready.runtime}.
            </p>
          ) : null}
          {current === 3 || current < 0 ? (
            <>
              <PlatformToggle platform={platform} onChange={setPlatform} />
              {missing.includes('an app icon') ? (
                <IconCheck
                  app={app}
                  projectId={projectId}
                  platform={platform}
                  check={icon}
                  onSaved={reload}
                />
              ) : null}
              {asksFor(missing).length > 0 && !settings.loading ? (
                <MissingDetailsForm
                  missing={missing}
                  platform={platform}
                  suggestedBundleId={iosBundleId ?? androidPackage ?? suggestBundleId(app.name, app.id)}
                  onSave={save}
                />
              ) : null}
              {build && build.status !== 'succeeded' ? (
                <JobReport key={build.id} job={build} takes="5 to 20 minutes" onCancel={cancel} />
              ) : null}
              <Button
                size="sm"
                className="flex w-fit"
                variant={current < 0 ? 'outline' : 'default'}
                disabled={works || missing.length > 0 || build?.status === 'running'}
                onClick={() =>
                  start(
                    askDaemon({
                      path: to('/apps/:appId/mobile/build', { appId }),
                      method: 'POST',
                      body: { platform, profile: BUILD_PROFILE.testApp },
                    }),
                  )
                }
              >
                {installUrl ? 'Build it again' : 'Build the test app'}
              </Button>
            </>
          ) : null}
          {installUrl ? <CopyLinkRow label="Open this on your phone to install it" url={installUrl} /> : null}
        </PublishStepRow>
      </ol>
      {setup && setup.status !== 'succeeded' && !setup.needsAccountChoice ? (
        <JobReport key={setup.id} job={setup} />
      ) : null}
      {refusal ? <ErrorNote className="whitespace-pre-wrap" reason={refusal} /> : null}
      {current < 0 ? (
        <form
          className="flex gap-2"
          onSubmit={async (event) => {
            // Otherwise the browser would submit the form itself and load the page anew.
            event.preventDefault();
            const path = to('/apps/:appId/mobile/updates/publish', { appId });
            const job = await start(askDaemon({ path, method: 'POST', body: { message } }));
            // Set only for a job that was started. The message is the text from the moment of
            // sending, even if the field has changed while the answer was awaited.
            if (job) setSent({ ...job, message });
          }}
        >
          <Input
            aria-label="What has changed"
            placeholder="What has changed"
            value={message}
            onChange={(event) => setMessage(event.target.value)}
          />
          <Button type="submit" size="sm" disabled={works} loading={update?.status === 'running'}>
            Send the update
          </Button>
        </form>
      ) : null}
      {update ? <SentUpdate appId={app.id} job={update} /> : null}
      {connecting ? (
        <ExpoConnectDialog expo={expo} onConnected={reload} onClose={() => setConnecting(false)} />
      ) : null}
    </div>
  );
}

/** Whoever belongs to several accounts says under which one the app stands. */
function Register({
  accounts,
  busy,
  onRegister,
}: {
  /**
   * Given once a set-up has ended in the question which account to use. Before that there is no
   * choice to show, and the button can be pressed at once.
   */
  accounts?: readonly string[];
  busy: boolean;
  /**
   * Called without an account when none was chosen. If the daemon then can't settle on one, its
   * job comes back with the names, and they appear here.
   */
  onRegister: (account?: string) => void;
}) {
  // An empty string means nothing chosen yet. It disables the button only when there are accounts
  // to choose from, and is turned into undefined before it is passed on.
  const [account, setAccount] = useState('');
  return (
    <div className="flex flex-wrap items-center gap-2">
      {accounts ? (
        <Select
          aria-label="Expo account"
          placeholder="Which account should own it?"
          className="w-64"
          value={account}
          onChange={setAccount}
          options={accounts.map((name) => ({ value: name, label: name }))}
        />
      ) : null}
      <Button
        size="sm"
        variant="outline"
        disabled={Boolean(accounts && !account)}
        onClick={() => onRegister(account || undefined)}
        loading={busy}
      >
        Register
      </Button>
    </div>
  );
}

/**
 * Goes through two stages: the report of the job while it runs or after it failed, and once it has
 * succeeded, how to get the update onto the phone.
 */
function SentUpdate({ appId, job }: { appId: string; job: EasJob }) {
  const isSent = job.status === 'succeeded';
  // The link is asked for only once the job has succeeded; until then false takes the place of the
  // path. The hook itself runs each time, so it stands before the early return.
  const { data } = useQuarnFetch(
    isSent && to('/apps/:appId/mobile/updates/job/:jobId', { appId, jobId: job.id }),
  );
  // The key ties the report to one job, so the next update starts with a fresh one instead of
  // inheriting its state.
  if (!isSent) return <JobReport key={job.id} job={job} />;
  // May be absent, while the answer is loading or because the job has none. The note to close and
  // reopen the app stands without it.
  const link = data?.deepLink;
  return (
    <div className="space-y-2">
      <PanelCaption>
        Update sent <Ago at={job.finishedAt} as={agoLabel} />. Close your test app and open it again to see
        it.
      </PanelCaption>
      {link ? (
        <>
          <CopyLinkRow label="Or open this on your phone" url={link} />
          <Button size="xs" variant="ghost" onClick={() => openExternalUrl(link)}>
            <ExternalLink aria-hidden="true" />
            Open it here
          </Button>
        </>
      ) : null}
    </div>
  );
}
