'use client';

import { Hammer, Rocket, Upload } from 'lucide-react';
import { isReadyStatus, toStage } from '@/common/apps/deploy-status.pure';
import { to } from '@/common/daemon/routes';
import { fileNameOf } from '@/common/files/path-text.pure';
import type { AppRecord } from '@/common/records/app';
import { AppAddresses } from '@/common/records/deployment';
import { useUnsavedIn } from '@/src/components/apps/code-panel/code-drafts';
import { BuildLogPanel, DeployStageBar } from '@/src/components/apps/published/build-status';
import { NoAddress } from '@/src/components/apps/published/no-address';
import { WaitingNote } from '@/src/components/apps/published/waiting-note';
import { AddressLink, ShipLadder } from '@/src/components/apps/ship-ladder';
import { Button, cn, ErrorNote, PanelCaption, PrimaryAction } from '@/src/components/kit';
import { useBuildLog } from '@/src/quarn-client/use-publishing';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import type { PublishState, PublishStep } from './publish-state.pure';
import type { AppPublishing } from './use-app-publishing';

/**
 * `satisfies` demands a row for each step yet keeps the exact type of its fields, so `icon` can
 * still be used as a component.
 */
const STEP = {
  publish: { label: 'Publish to the test site', short: 'Publish', icon: Upload },
  release: { label: 'Release…', short: 'Release…', icon: Rocket },
  repair: { label: 'Ask Brimlet to fix it', short: 'Fix publishing', icon: Hammer },
} satisfies Record<PublishStep, object>;

/** The one thing to do next on the app's way to its customers. */
export function NextStep({
  step,
  short = false,
  resting = false,
  unseen = false,
  onStep,
}: {
  step: PublishStep;
  /**
   * Shows the brief word in a lower button, while the full label is still what a screen reader
   * announces.
   */
  short?: boolean;
  /** There is nothing to do with it now. It keeps its place, so that a second click meets nothing else. */
  resting?: boolean;
  /** The same step is offered elsewhere: here it would only look as if it couldn't be taken. */
  unseen?: boolean;
  onStep: (step: PublishStep) => void;
}) {
  // `short` is already the name of the prop, so the text from the table becomes `word`.
  const { label, short: word, icon: Icon } = STEP[step];
  // Both flags disable the button without removing it, so its neighbours don't move; `unseen`
  // makes it transparent as well. A short one goes on catching the pointer while disabled, so a
  // click doesn't fall through to what lies beneath. `|| undefined` drops `aria-hidden` instead of
  // writing it as false.
  return (
    <PrimaryAction
      className={cn(short && 'h-8 min-w-32 disabled:pointer-events-auto', unseen && 'disabled:opacity-0')}
      disabled={resting || unseen}
      aria-hidden={resting || unseen || undefined}
      icon={<Icon aria-hidden="true" className="size-4" />}
      aria-label={short ? label : undefined}
      onClick={() => onStep(step)}
    >
      {short ? word : label}
    </PrimaryAction>
  );
}

/** What comes next, and beside it what could be done as well. */
function Steps({ state, onStep }: { state: PublishState | null; onStep: (step: PublishStep) => void }) {
  // Until the state is known, no step is offered.
  if (!state) return null;
  // The step that comes next is left out of the other buttons, so it isn't offered twice. With
  // `next` at 'repair' and `canPublish` true, one sees 'Ask Brimlet to fix it' and beside it
  // 'Publish again'.
  const { next, canPublish, canRelease } = state;
  return (
    <div className="flex flex-wrap gap-2 empty:hidden">
      {next ? <NextStep step={next} onStep={onStep} /> : null}
      {canPublish && next !== 'publish' ? (
        <Button variant="outline" onClick={() => onStep('publish')}>
          {next === 'repair' ? 'Publish again' : STEP.publish.label}
        </Button>
      ) : null}
      {canRelease && next !== 'release' ? (
        <Button variant="outline" onClick={() => onStep('release')}>
          Release the test site…
        </Button>
      ) : null}
    </div>
  );
}

/** Where the app's work stands, what is under way, and why something failed. */
export function PublishPanel({
  projectId,
  app: record,
  folder,
  publishing,
  onStep,
}: {
  projectId: string;
  app: AppRecord;
  folder: string | null;
  publishing: AppPublishing;
  onStep: (step: PublishStep) => void;
}) {
  const { state, ship, progress, sending, error, reload, forget } = publishing;
  const webInfo = to('/projects/:projectId/web-apps/:appId/web-info', { projectId, appId: record.id });
  // Until this has answered, `named` is undefined and the addresses of the record hold. The two
  // are settled separately: an answer with just a live address leaves that of the test site as
  // recorded.
  const { data: named } = useQuarnFetch(webInfo, { reads: AppAddresses });
  // Once its owner has given it an address, that is the one to pass on.
  const app = {
    ...record,
    previewUrl: named?.preview_url ?? record.previewUrl,
    productionUrl: named?.production_url ?? record.productionUrl,
  };
  // Without a state nothing is moving and nothing can be published, and `build` and `failure` are
  // undefined.
  const { moving = null, build, failure, canPublish = false } = state ?? {};
  // A build under way comes before one that failed. A failure that never got as far as a build
  // leaves this undefined, and then there is no log to show.
  const shown = build ?? failure?.deployment;
  // Called with or without a build, and ahead of the early return below, as React needs the same
  // hooks in the same order at each render.
  const logs = useBuildLog(projectId, app.id, shown);
  // The first ready one counts as the latest, which relies on the list running from new to old, as
  // `readPublishState` does too.
  const latest = publishing.deployments?.find(({ status }) => isReadyStatus(status));
  // A build is ready, but neither it nor the app has an address to open it by.
  const isUnreachable = latest && !latest.url && !app.previewUrl && !app.productionUrl;
  // Something on its way without a build yet counts as 'queued'; with one, the build's own status
  // decides. At rest, a failed build gives 'failed', while a failure without a build gives null:
  // its reason is shown, but the bar has no stage to point at.
  const stage = moving ? (build ? toStage(build.status) : 'queued') : failure?.deployment ? 'failed' : null;

  // If the publications can't be read, the stages and steps would rest on nothing, so the reason
  // with a retry takes their place. The addresses known so far stay within reach.
  if (error) {
    return (
      <div className="space-y-3">
        <ErrorNote reason={error.message || 'What was published couldn’t be read.'} onRetry={reload} />
        <SiteLinks app={app} />
      </div>
    );
  }
  // The steps appear in one column or the other: beside the reason when something failed, else
  // under the ladder. While a sending still waits for its time, a note with 'Cancel' replaces the
  // stage bar. The log is keyed by the build's id, so another build starts with a fresh panel and
  // nothing of the previous one's local state. The comparison gives way to plain words just when
  // `ship` says 'unknown'; a `ship` that isn't there yet still gets the ladder.
  return (
    <div className="flex flex-wrap gap-x-10 gap-y-4">
      {stage || failure ? (
        <div className="min-w-0 grow basis-80 space-y-3">
          {sending?.waitsUntil ? (
            <div className="flex items-center gap-2">
              <WaitingNote
                until={sending.waitsUntil}
                what={sending.environment === 'production' ? 'It goes live' : 'It is published'}
              />
              <Button size="xs" variant="ghost" onClick={forget}>
                Cancel
              </Button>
            </div>
          ) : (
            <DeployStageBar stage={stage} />
          )}
          {moving && !sending?.waitsUntil ? (
            <PanelCaption>
              {(!build && progress?.phase && progress.message) || 'You can go on working meanwhile.'}
            </PanelCaption>
          ) : null}
          {failure ? <ErrorNote className="whitespace-pre-wrap" reason={failure.reason} /> : null}
          {failure ? <Steps state={state} onStep={onStep} /> : null}
          {shown ? <BuildLogPanel key={shown.id} logs={logs} stage={stage} /> : null}
        </div>
      ) : null}
      <div className="max-w-2xl grow basis-80 space-y-3">
        {ship?.state !== 'unknown' ? (
          <ShipLadder ship={ship} addresses={{ preview: app.previewUrl, production: app.productionUrl }} />
        ) : moving ? null : (
          <NotCompared app={app} isOnline={Boolean(publishing.deployments?.length)} canPublish={canPublish} />
        )}
        {folder ? <LeftOut folder={folder} /> : null}
        {isUnreachable ? <NoAddress projectId={projectId} app={app} /> : null}
        {failure ? null : <Steps state={state} onStep={onStep} />}
      </div>
    </div>
  );
}

/** What is published comes from the folder, and what is being written isn't there yet. */
function LeftOut({ folder }: { folder: string }) {
  // Of each path just the file's name is shown, to keep the line short.
  const files = useUnsavedIn(folder).map(fileNameOf);
  if (files.length === 0) return null;
  return <p className="text-warning text-xs">Not saved yet, so it isn’t published: {files.join(', ')}</p>;
}

/** In place of the steps from here to the customers, where nobody can tell how far they were taken. */
function NotCompared({
  app,
  isOnline,
  canPublish,
}: {
  app: AppRecord;
  isOnline: boolean;
  canPublish: boolean;
}) {
  // Holds when neither case below applies: nothing is online and nothing can be published yet.
  let words = `Once ${app.name} has code, you publish it here.`;
  // Comes before `canPublish`, as both can be true at once, and then 'isn’t online yet' would be
  // the wrong thing to say.
  if (isOnline)
    words = `${app.name} wasn’t published from this folder, so what lies here can’t be compared with what is online.`;
  else if (canPublish) {
    words = `${app.name} isn’t online yet. See it on the test site first, then make it live for your customers.`;
  }
  return (
    <>
      <p className="max-w-prose text-muted-foreground">{words}</p>
      <SiteLinks app={app} />
    </>
  );
}

/**
 * Shared by the error view and `NotCompared`, the two places where the ladder with its addresses
 * isn't shown.
 */
function SiteLinks({ app: { previewUrl, productionUrl } }: { app: AppRecord }) {
  const links = [
    { label: 'Test site', url: previewUrl },
    { label: 'Live', url: productionUrl },
  ];
  // An address that is missing drops its whole row, label included; with neither, nothing is
  // drawn.
  return links.map(({ label, url }) =>
    url ? (
      <p key={label} className="flex gap-3">
        <span className="w-16 text-muted-foreground">{label}</span>
        <AddressLink url={url} />
      </p>
    ) : null,
  );
}
