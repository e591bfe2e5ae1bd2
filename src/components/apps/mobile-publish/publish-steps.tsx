'use client';

import { CircleCheck, ExternalLink } from 'lucide-react';
import { ToggleGroup } from 'radix-ui';
import type { ReactNode } from 'react';
import type { Platform } from '@/common/apps/builds';
import {
  isAppVersion,
  isBundleId,
  isNewBundleId,
  NOT_A_BUNDLE_ID,
} from '@/common/apps/mobile-identifier.pure';
import type { AppRecord } from '@/common/records/app';
import { plural } from '@/common/text/title-case.pure';
import { openExternalUrl } from '@/src/components/common/open-links';
import { Button, Card, ErrorNote, Form, PanelCaption, StatusDot } from '@/src/components/kit';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import { CopyLinkRow, LabelledField, PlatformToggle } from './publish-rows';
import {
  type InstallRouteId,
  listingSteps,
  notLiveWarning,
  offeredRoute,
  routesFor,
  STORES,
  servicesBeside,
  shareLinkOf,
} from './publishRoutes.pure';

/** One that was published all the same can't be opened in a browser: publishing it once more would change nothing. */
const whyNoLink = ({ status }: AppRecord) =>
  status === 'published'
    ? 'This app was published without an address, so there is no link to share. Choose another way, or ask your agent to make it open in a browser, too.'
    : 'This app has not been deployed yet, so there is no link to share. Ask the team to ship it first.';

/** The way back at the left, the way on at the right. */
export function StepButtons({ onBack, children }: { onBack?: () => void; children?: ReactNode }) {
  // The flexible span in the middle is rendered even without onBack. It takes up the free room, so
  // the children stay at the right edge whether or not there is a Back button.
  return (
    <div className="flex flex-wrap items-center gap-3 pt-1">
      {onBack ? (
        <Button variant="ghost" onClick={onBack}>
          Back
        </Button>
      ) : null}
      <span className="flex-1" />
      {children}
    </div>
  );
}

/**
 * Keeps no state: platform and route come in as props, and each press goes out through onPlatform
 * or onRoute. Whether one may go on is worked out anew at each render from the app's addresses.
 */
export function InstallRouteStep({
  app,
  platform,
  onPlatform,
  route: chosen,
  onRoute,
  onNext,
}: {
  app: AppRecord;
  platform: Platform;
  onPlatform: (platform: Platform) => void;
  /**
   * May be a way that the platform doesn't offer, such as 'direct' picked for Android before the
   * switch to iOS. Everything drawn here uses the resolved route below instead.
   */
  route: InstallRouteId;
  onRoute: (id: InstallRouteId) => void;
  /**
   * Carries no route. The caller holds the unresolved choice, so it has to put that through
   * offeredRoute as well if it is to go on with the way that was shown as chosen.
   */
  onNext: () => void;
}) {
  // With 'ios' and 'direct' this gives 'link', so that one card is always marked. The fallback
  // isn't reported through onRoute: as long as the prop stays 'direct', switching back to Android
  // marks 'direct' again.
  const route = offeredRoute(platform, chosen);
  // Only the link route needs an address that exists already. Without one, the reason is shown and
  // Continue is disabled; 'direct' and 'store' go on even for an app that was never deployed.
  const hasNoLink = route === 'link' && !shareLinkOf(app);
  return (
    <div className="space-y-3">
      <PlatformToggle platform={platform} onChange={onPlatform} />
      <ToggleGroup.Root
        type="single"
        aria-label="How people get it"
        className="grid gap-2 @lg:grid-cols-3"
        value={route}
        // Pressing the chosen one again would clear it.
        onValueChange={(id) => id && onRoute(id as InstallRouteId)}
      >
        {routesFor(platform).map(({ id, title, blurb, cost }) => (
          <ToggleGroup.Item
            key={id}
            value={id}
            className="bm-focus flex flex-col rounded-lg border bg-surface p-3 text-left transition-colors hover:border-input data-[state=on]:border-primary data-[state=on]:bg-primary-soft"
          >
            <span className="flex w-full items-center gap-2 font-medium">
              <span className="flex-1">{title}</span>
              {id === route ? <CircleCheck aria-hidden="true" className="size-4 shrink-0 text-link" /> : null}
            </span>
            <span className="mt-1 flex-1 text-muted-foreground text-sm">{blurb}</span>
            <span className="mt-2 text-faint text-xs">{cost}</span>
          </ToggleGroup.Item>
        ))}
      </ToggleGroup.Root>
      {platform === 'ios' ? (
        <PanelCaption>
          On iPhone there is no way to install an app without a developer account — Apple requires every
          device to be registered against one. Use the link, or the App Store.
        </PanelCaption>
      ) : null}
      {hasNoLink ? <p className="max-w-prose text-muted-foreground">{whyNoLink(app)}</p> : null}
      <StepButtons>
        <Button disabled={hasNoLink} onClick={onNext}>
          Continue
        </Button>
      </StepButtons>
    </div>
  );
}

/**
 * What the fields hold at the moment, half-typed text included. Nothing in the type says that a
 * value is valid; StoreDetailsStep checks that at each render.
 */
export interface StoreDetails {
  name: string;
  version: string;
  bundleId: string;
}

/**
 * A controlled form: each field sends back the whole of info with its own key replaced, so the
 * caller has to store the object it gets, or the next keystroke starts from old values. Saving is
 * the caller's work too. Submitting calls onNext, and the outcome returns as saving and error.
 */
export function StoreDetailsStep({
  platform,
  onPlatform,
  info,
  ownBundleId,
  onChange,
  testAppRuntime,
  icon,
  isReady,
  saving,
  error,
  onBack,
  onNext,
}: {
  platform: Platform;
  onPlatform: (platform: Platform) => void;
  info: StoreDetails;
  /**
   * Null as long as the app has no identifier. The typed one can't equal null, so then it has to
   * pass isNewBundleId.
   */
  ownBundleId: string | null;
  onChange: (info: StoreDetails) => void;
  /**
   * The version that the test app was built as, or null if there is none, in which case no warning
   * about it appears.
   */
  testAppRuntime: string | null;
  /** Shows the app's icon, and what its store would object to. */
  icon: ReactNode;
  /**
   * A condition of the caller's, on top of the fields: Continue needs both. No text here says why
   * it is false, so the reason has to show elsewhere, for instance in the icon node.
   */
  isReady: boolean;
  saving: boolean;
  error: string | null;
  onBack: () => void;
  onNext: () => void;
}) {
  // An identifier passes on either of two grounds: it is fit to be a new one, or it is the app's
  // own and still well formed. The second keeps an app with an older identifier from being forced
  // to change it.
  const { name, version, bundleId } = info;
  // One that the app has is permanent, unless no store can have taken it.
  const isUsable = isNewBundleId(bundleId) || (bundleId === ownBundleId && isBundleId(bundleId));
  // The name is trimmed for the check alone, so '   ' counts as missing, while onChange passes on
  // the text as typed. A missing name holds back Continue without an error under its field.
  const isComplete = isUsable && isAppVersion(version) && Boolean(name.trim());
  // Plain text comparison, not one of higher and lower: with a test app of 1.0.0, both 1.1.0 and
  // 0.9.0 bring up the warning, and so does a half-typed '1.'. An empty field doesn't. The warning
  // leaves Continue alone, as a release may well leave the test app behind.
  const outgrown = testAppRuntime && version && version !== testAppRuntime;
  return (
    <Form className="space-y-4" onSubmit={onNext}>
      <PlatformToggle platform={platform} onChange={onPlatform} />
      {icon}
      <div className="grid gap-4 @lg:grid-cols-[2fr_1fr_2fr]">
        <LabelledField
          label="App name"
          hint="Shown on the store listing. Keep it under 30 characters."
          value={name}
          onChange={(text) => onChange({ ...info, name: text })}
        />
        <LabelledField
          label="Version"
          hint="major.minor.patch"
          error={version && !isAppVersion(version) ? 'Use a form like 1.0.0' : undefined}
          value={version}
          onChange={(text) => onChange({ ...info, version: text })}
        />
        <LabelledField
          mono
          label="Bundle identifier"
          hint="Permanent. Once published, changing this creates a different app."
          error={bundleId && !isUsable ? NOT_A_BUNDLE_ID : undefined}
          value={bundleId}
          onChange={(text) => onChange({ ...info, bundleId: text })}
        />
      </div>
      {outgrown ? (
        <p className="max-w-prose text-sm text-warning">
          Your test app was built as {testAppRuntime}. After this it will stop receiving updates until you
          build it again — the card under the phone preview will offer that. Fine for a release; just not
          invisible.
        </p>
      ) : null}
      {error ? <ErrorNote reason={error} /> : null}
      <StepButtons onBack={onBack}>
        <PanelCaption>Saved into your app when you continue.</PanelCaption>
        <Button type="submit" disabled={!isComplete || !isReady} loading={saving}>
          {saving ? 'Saving' : 'Continue'}
        </Button>
      </StepButtons>
    </Form>
  );
}

/**
 * The end of the link route, so there is a way back but none on. The notice about services depends
 * on the project alone and appears even when there is no link yet.
 */
export function ShareLinkStep({ app, onBack }: { app: AppRecord; onBack: () => void }) {
  // The production address wins over the preview. A preview has live set to false, which adds the
  // sentence that it changes with each shipment; with neither address, the reason from whyNoLink
  // takes the card's place.
  const link = shareLinkOf(app);
  return (
    <div className="max-w-2xl space-y-3">
      {app.projectId ? <ProjectServicesNotice appId={app.id} projectId={app.projectId} /> : null}
      {link ? (
        <Card className="space-y-3 p-4">
          <div>
            <h3 className="font-medium">Anyone with this link can try your app</h3>
            <p className="mt-1 text-muted-foreground">
              It opens in the browser on any phone — nothing to install, nothing to approve.
              {link.live
                ? null
                : ' This is the preview version. It changes every time the team ships, so send it to people who are helping you test rather than to customers.'}
            </p>
          </div>
          <CopyLinkRow label="Link" url={link.url} />
          <Button size="sm" variant="outline" onClick={() => openExternalUrl(link.url)}>
            <ExternalLink aria-hidden="true" />
            Open it
          </Button>
        </Card>
      ) : (
        <p className="max-w-prose text-muted-foreground">{whyNoLink(app)}</p>
      )}
      <StepButtons onBack={onBack} />
    </div>
  );
}

/** The services that the app talks to, and whether they are there for the people who get it. */
function ProjectServicesNotice({ appId, projectId }: { appId: string; projectId: string }) {
  // All apps of the project, this one among them. servicesBeside leaves out the app itself and
  // whatever isn't a service.
  const { apps } = useProjectApps(projectId);
  const services = servicesBeside(apps, appId);
  // Undefined when each service is live, and for an empty list too, so it can be worked out before
  // the check for emptiness.
  const warning = notLiveWarning(services);
  // An app with no services beside it gets no card at all. When all of them are live the list
  // stays, and only the warning goes.
  if (services.length === 0) return null;
  return (
    <Card className="p-3 text-sm">
      <h3 className="font-medium">The rest of this project</h3>
      <ul className="mt-1.5 space-y-1">
        {services.map(({ id, name, ready }) => (
          <li key={id} className="flex items-center gap-2">
            <StatusDot status={ready ? 'success' : 'waiting'} />
            <span className="min-w-0 truncate">{name}</span>
            <span className="text-faint">{ready ? 'live' : 'not live yet'}</span>
          </li>
        ))}
      </ul>
      {warning ? <p className="mt-2 text-warning">{warning}</p> : null}
    </Card>
  );
}

/** A build in a store is not yet an app in that store. */
export function StoreListingChecklist({ platform }: { platform: Platform }) {
  // Three steps that both stores share and two of the store's own, so the heading speaks of 5
  // things. It counts the list rather than naming a number, and follows when a step is added.
  const steps = listingSteps(platform);
  const { name, url, reviewTime } = STORES[platform];
  // Two fragments for one sentence. The first has a full stop inside it, so that the text around
  // it reads on: "Your build is in TestFlight. It is not on the App Store yet, and it will not be
  // until the listing below is finished and you submit it for review." Rewording either means
  // reading the whole again.
  const [where, next] =
    platform === 'ios'
      ? ['in TestFlight. It is not on the App Store yet', 'submit it for review']
      : ['on the internal testing track. It is not on Google Play yet', 'promote it to production'];
  return (
    <Card accent="attention" className="p-4">
      <h3 className="font-medium">Not finished yet — {plural(steps.length, 'thing')} only you can do</h3>
      <p className="mt-1 text-muted-foreground">
        Your build is {where}, and it will not be until the listing below is finished and you {next}.
      </p>
      <ol className="mt-3 list-inside list-decimal space-y-1.5 marker:text-faint">
        {steps.map(({ id, label, detail }) => (
          <li key={id}>
            <span className="font-medium">{label}</span>
            <span className="text-muted-foreground"> — {detail}</span>
          </li>
        ))}
      </ol>
      <div className="mt-3 flex flex-wrap items-center gap-3">
        <Button size="sm" variant="outline" onClick={() => openExternalUrl(url)}>
          <ExternalLink aria-hidden="true" />
          Open {name}
        </Button>
        <PanelCaption>After you submit, review is {reviewTime}.</PanelCaption>
      </div>
    </Card>
  );
}
