'use client';

import { useState } from 'react';
import { BUILD_PROFILE, type MobileBuildJob, type Platform } from '@/common/apps/builds';
import { suggestBundleId } from '@/common/apps/mobile-identifier.pure';
import { to } from '@/common/daemon/routes';
import type { AppRecord } from '@/common/records/app';
import { changesTo } from '@/src/components/common/use-changes';
import { useEntered } from '@/src/components/common/use-entered';
import { ErrorNote, Spinner } from '@/src/components/kit';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { BuildHistory } from './build-history';
import { BuildStep } from './build-step';
import { IconCheck, useAppIcon } from './icon-check';
import { StepProgressBar } from './publish-rows';
import { InstallRouteStep, ShareLinkStep, type StoreDetails, StoreDetailsStep } from './publish-steps';
import { type InstallRouteId, offeredRoute, stepsOfRoute } from './publishRoutes.pure';
import { FOLLOWED, useAppAction } from './use-mobile';

/** Leads a phone app to the people who should have it: how, under which name, and the build. */
export function MobilePublishWizard({ app, projectId }: { app: AppRecord; projectId: string }) {
  // Polled by the FOLLOWED options, so the builds handed down stay current while one is running.
  const { data, error, reload } = useQuarnFetch(
    to('/apps/:appId/mobile/builds', { appId: app.id }),
    FOLLOWED,
  );
  // An error takes the place of the wizard just while there are no builds to show. Once data is
  // there, a failed fetch doesn't tear down the step someone is in.
  if (!data)
    return error ? (
      <ErrorNote reason={error.message} onRetry={reload} />
    ) : (
      <Spinner label="Looking for builds…" />
    );
  return <Wizard app={app} projectId={projectId} builds={data.builds} onBuilds={reload} />;
}

/**
 * A component of its own because its first state is read from the builds: it mounts when they are
 * there, so a running build can decide platform, route and step.
 */
function Wizard({
  app,
  projectId,
  builds,
  onBuilds,
}: {
  app: AppRecord;
  projectId: string;
  builds: readonly MobileBuildJob[];
  onBuilds: () => void;
}) {
  // Whoever comes back while something is built comes back to that.
  const [running] = useState(() =>
    builds.find(({ status, profile }) => status === 'running' && profile !== BUILD_PROFILE.testApp),
  );
  // Without a running build this is Android.
  const [platform, setPlatform] = useState<Platform>(running?.platform === 'ios' ? 'ios' : 'android');
  // A running store build leads back to the store route, another running one to the direct route.
  // With nothing running the choice starts at the link.
  const [chosen, setRoute] = useState<InstallRouteId>(
    running ? (running.profile === BUILD_PROFILE.store ? 'store' : 'direct') : 'link',
  );
  // Counts into the steps of the route; 2 is where the build step is expected, as onNext of the
  // details goes there too.
  const [at, setAt] = useState(running ? 2 : 0);
  /** What was typed of the details and isn't saved yet; it waits while something else is shown. */
  const [typed, setTyped] = useEntered<Partial<StoreDetails>>(`phone details ${app.id}`, {});
  // What was chosen is kept apart from what is offered: the platform can change the route in use
  // without overwriting the choice itself.
  const route = offeredRoute(platform, chosen);
  const steps = stepsOfRoute(route);
  // The steps depend on the route, which depends on the platform, so the position can point past
  // the end of a shorter list. It then falls back to the first step.
  const step = steps[at]?.id ?? 'route';
  // Fetched here because two steps need it: the details take the runtime of the test app, the
  // build takes the token and reloads this after connecting.
  const readiness = useQuarnFetch(to('/apps/:appId/mobile/updates/readiness', { appId: app.id }));

  return (
    <div className="@container space-y-4">
      <StepProgressBar steps={steps} current={at} />
      {step === 'route' ? (
        <InstallRouteStep
          app={app}
          platform={platform}
          route={route}
          onRoute={setRoute}
          onPlatform={setPlatform}
          onNext={() => setAt(1)}
        />
      ) : null}
      {step === 'route' ? <BuildHistory appId={app.id} /> : null}
      {step === 'share' ? <ShareLinkStep app={app} onBack={() => setAt(0)} /> : null}
      {step === 'details' ? (
        <DetailsStep
          app={app}
          projectId={projectId}
          platform={platform}
          onPlatform={setPlatform}
          typed={typed}
          onType={setTyped}
          testAppRuntime={readiness.data?.builtRuntime ?? null}
          onBack={() => setAt(0)}
          onNext={() => setAt(2)}
        />
      ) : null}
      {step === 'build' ? (
        <BuildStep
          app={app}
          projectId={projectId}
          platform={platform}
          route={route}
          builds={builds}
          onBuilds={onBuilds}
          connected={readiness.data?.token ?? null}
          onConnected={readiness.reload}
          onBack={() => setAt(1)}
        />
      ) : null}
    </div>
  );
}

function DetailsStep({
  app,
  projectId,
  platform,
  onPlatform,
  typed,
  onType,
  testAppRuntime,
  onBack,
  onNext,
}: {
  app: AppRecord;
  projectId: string;
  platform: Platform;
  onPlatform: (platform: Platform) => void;
  typed: Partial<StoreDetails>;
  onType: (typed: Partial<StoreDetails>) => void;
  testAppRuntime: string | null;
  onBack: () => void;
  onNext: () => void;
}) {
  const { data, error, reload } = useQuarnFetch(to('/apps/:appId/mobile/app-config', { appId: app.id }));
  // This hook and the next stand above the early returns, since React needs the same hooks in the
  // same order on each render.
  const icon = useAppIcon(app.id, platform);
  const { send, busy, error: refusal } = useAppAction();
  if (error) return <ErrorNote reason={error.message} onRetry={reload} />;
  if (!data) return <Spinner label="Reading the app’s settings…" />;
  const { name, version, androidPackage, iosBundleId } = data.config;
  // The ID this platform has comes first, then the one of the other store.
  const [own, other] = platform === 'ios' ? [iosBundleId, androidPackage] : [androidPackage, iosBundleId];
  // What the form shows before anything is typed. An empty name gives way to the app's own. With
  // no Android package but the iOS ID com.mybusiness.shop, the Android form starts with that; with
  // neither, an ID is suggested.
  const known: StoreDetails = {
    name: name || app.name,
    version,
    bundleId: own ?? other ?? suggestBundleId(name || app.name, app.id),
  };
  // Typed values lie over the known ones. Since typed holds nothing but differences, untouched
  // fields follow the settings when these are reloaded or the platform changes.
  const info = { ...known, ...typed };
  const save = async () => {
    const { name, version, bundleId } = info;
    const shown = { name: name.trim(), version };
    // What is sent is for both stores, and an app that is in both may have another one in each.
    const body = bundleId === own ? shown : { ...shown, bundleId };
    const path = to('/apps/:appId/mobile/app-config', { appId: app.id });
    const answer = await send('details', askDaemon({ path, method: 'PUT', body }));
    // Stays on this step with the typed details kept; the reason is shown through refusal.
    if ('error' in answer) return;
    reload();
    // These are saved now. Left in place, they would go on covering the settings just reloaded.
    onType({});
    onNext();
  };
  return (
    <StoreDetailsStep
      platform={platform}
      onPlatform={onPlatform}
      info={info}
      ownBundleId={own ?? other}
      testAppRuntime={testAppRuntime}
      onBack={onBack}
      onChange={(changed) => onType(changesTo(known, changed))}
      icon={<IconCheck app={app} projectId={projectId} platform={platform} check={icon} />}
      isReady={icon.isReady}
      saving={busy !== null}
      error={refusal}
      onNext={save}
    />
  );
}
