'use client';

import { ExternalLink } from 'lucide-react';
import { withoutAddress } from '@/common/apps/without-address.pure';
import type { AppRecord } from '@/common/records/app';
import { readTime, timeAgo } from '@/common/text/relative-time.pure';
import { Fact } from '@/src/components/apps/fact';
import { WaitingNote } from '@/src/components/apps/published/waiting-note';
import { AddressLink } from '@/src/components/apps/ship-ladder';
import { shortRef, versionTitle } from '@/src/components/apps/versions.pure';
import { Ago } from '@/src/components/common/ago';
import { openExternalUrl } from '@/src/components/common/open-links';
import {
  Button,
  CopyButton,
  InlineStatus,
  Modal,
  Mono,
  PrimaryAction,
  QuietAction,
} from '@/src/components/kit';
import type { Publishing } from '@/src/quarn-client/use-publishing';
import { type ReleaseReview, useReleaseReview } from './use-release-review';

/**
 * Adds a plain "s" for any count but 1: 1 gives "1 version", 3 gives "3 versions". It suits only
 * words with a regular plural.
 */
const counted = (count: number, one: string) => `${count} ${one}${count === 1 ? '' : 's'}`;

/** Shows what customers will get, and makes it live once it was read. */
export function ReleaseDialog({
  projectId,
  app,
  publishing,
  onClose,
  onConfirmed,
  onViewLogs,
}: {
  projectId: string;
  app: AppRecord;
  /**
   * Handed on to the review hook as well, so the `forget` called here belongs to the same
   * publishing that the hook works with.
   */
  publishing: Publishing;
  onClose: () => void;
  /**
   * Runs at each press of the main button, so also when somebody tries again after a failure.
   */
  onConfirmed?: () => void;
  /**
   * Without it the button for the logs is not drawn.
   */
  onViewLogs?: () => void;
}) {
  const review = useReleaseReview({ projectId, webAppId: app.id, publishing });
  const { phase, waitsUntil } = review;
  const done = phase === 'succeeded';
  // A release that waits for its turn does not count as starting. Otherwise the dialog would stay
  // busy, with its footer button disabled, for the whole wait.
  const starting = phase === 'dispatching' && !waitsUntil;
  const { lastProduction, brandedUrl, deploymentUrl } = review;
  // Needs a known production release that has no URL, and neither of the two addresses from the
  // review. While no release is known this is falsy, so nothing is said about a missing address.
  const isUnreachable = lastProduction && !lastProduction.url && !brandedUrl && !deploymentUrl;
  const released = `Production has been updated.${isUnreachable ? ` ${withoutAddress(app.type).words}` : ''}`;
  // Used when the modal itself is closed. Outside a wait it forgets the publishing, so that a
  // finished or failed attempt is dropped together with the dialog.
  const close = () => {
    // What was confirmed goes on, also while it waits for its turn.
    if (!waitsUntil) publishing.forget();
    onClose();
  };
  // The footer button, whether it reads Done, Close or Cancel. Unlike `close` it forgets a release
  // that is still waiting, too, so the two must not be merged.
  const cancel = () => {
    publishing.forget();
    onClose();
  };
  // The caller hears of it before the release begins. The promise is not awaited, because progress
  // and outcome are read from `review`: its phase, its `waitsUntil` and its problem.
  const confirm = () => {
    onConfirmed?.();
    void review.release();
  };
  // A waiting release borrows the note of 'running', whatever its phase, because it also goes on
  // after the dialog is closed. Once done, the main button is gone and the facts of the release
  // replace the review. The note about permanent addresses is left out when there is no address to
  // speak of.
  return (
    <Modal
      title={done ? `${app.name} is live` : `Release ${app.name}`}
      description={done ? released : 'Review what goes live before anything changes.'}
      busy={starting}
      onClose={close}
      footer={
        <>
          <p className="mr-auto min-w-0 text-faint text-xs">
            {done && isUnreachable ? null : noteFor(waitsUntil ? 'running' : phase)}
          </p>
          <QuietAction disabled={starting} onClick={cancel}>
            {done ? 'Done' : phase === 'running' ? 'Close' : 'Cancel'}
          </QuietAction>
          {done ? null : (
            <PrimaryAction
              loading={phase === 'dispatching' || phase === 'running'}
              disabled={!review.canDispatch}
              onClick={confirm}
            >
              {LABEL[phase]}
            </PrimaryAction>
          )}
        </>
      }
    >
      {done ? (
        <ReleasedFacts review={review} onViewLogs={onViewLogs} />
      ) : (
        <ReleaseReviewFacts review={review} app={app} />
      )}
    </Modal>
  );
}

/**
 * Keyed by phase, so a new phase doesn't compile until it has a label. The one for 'succeeded' is
 * empty because the button isn't drawn then.
 */
const LABEL: Record<ReleaseReview['phase'], string> = {
  idle: 'Release',
  dispatching: 'Starting…',
  running: 'Releasing…',
  awaiting_approval: 'Try again',
  failed: 'Try again',
  succeeded: '',
};

/**
 * Idle, dispatching and failed share the last sentence, since in each of them production still
 * needs a go-ahead.
 */
function noteFor(phase: ReleaseReview['phase']): string {
  if (phase === 'succeeded') {
    return 'The deployment address is permanent; the branded address always points at the newest release.';
  }
  if (phase === 'awaiting_approval') return 'Waiting on your approval.';
  return phase === 'running'
    ? 'It goes on when you close this.'
    : 'Releasing to production needs your approval.';
}

/**
 * Keeps what is unknown apart from what is known to be nothing. For the changes, undefined reads
 * "Not reported", 0 reads "Nothing new since the live release" and 3 reads "3 versions since the
 * live release"; the variables follow the same pattern.
 */
function ReleaseReviewFacts({ review, app }: { review: ReleaseReview; app: AppRecord }) {
  // Null once the live state is known, so that `??` in the rows below goes on to the definite
  // wording, such as "Nothing released yet". Before that, "Not checked" wins and no absence is
  // claimed.
  const unknown = review.isLiveKnown ? null : 'Not checked';
  const { pendingVersion, unreleasedCount, envCount, lastProduction, previousProduction, phase } = review;
  // With `||` an empty production URL falls through to the branded one as well. If both are
  // missing, the row tries the kept name and only then says that no address is there.
  const address = app.productionUrl || review.brandedUrl;
  // The box under the list hides itself through `empty:hidden` when none of its notes applies, so
  // each of them has to render null and not an empty element. A problem keeps its line breaks, and
  // is shown as a warning instead of an error while approval is awaited.
  return (
    <>
      <dl className="divide-y border-y text-sm">
        <Fact label="Deploying">
          {pendingVersion ? (
            <>
              <Mono className="shrink-0 text-muted-foreground">{shortRef(pendingVersion.ref)}</Mono>
              <span className="truncate">{versionTitle(pendingVersion, review.preview)}</span>
            </>
          ) : (
            'Latest build'
          )}
        </Fact>
        <Fact label="Changes">
          {unreleasedCount === undefined
            ? 'Not reported'
            : unreleasedCount === 0
              ? 'Nothing new since the live release'
              : `${counted(unreleasedCount, 'version')} since the live release`}
        </Fact>
        <Fact label="Target">Production</Fact>
        <Fact label="Public address">
          {address ? <AddressLink url={address} /> : review.keptName || (unknown ?? 'Not attached yet')}
        </Fact>
        <Fact label="Domain">{review.domainSummary}</Fact>
        <Fact label="Environment">
          {envCount === undefined
            ? 'Not checked'
            : envCount === 0
              ? 'No variables set'
              : `${counted(envCount, 'variable')} set`}
        </Fact>
        <Fact label="Database changes">Not reported — check Data before releasing</Fact>
        <Fact label="Currently live">
          {lastProduction
            ? `Released ${timeAgo(lastProduction.created_at)}`
            : (unknown ?? 'Nothing released yet')}
        </Fact>
        {previousProduction ? (
          <Fact label="Previous release">
            <Ago at={previousProduction.created_at} />
            {previousProduction.git_sha ? (
              <>
                {' · '}
                <Mono className="text-muted-foreground">{shortRef(previousProduction.git_sha)}</Mono>
              </>
            ) : null}
          </Fact>
        ) : null}
      </dl>
      <div className="mt-3 space-y-2 empty:hidden">
        {review.previewMissing ? (
          <InlineStatus
            status="waiting"
            label="Create and review a preview before releasing it to production."
          />
        ) : null}
        {review.waitsUntil ? <WaitingNote until={review.waitsUntil} what="It goes live" /> : null}
        {review.problem ? (
          <p
            role="alert"
            className={`whitespace-pre-wrap text-sm [overflow-wrap:anywhere] ${phase === 'awaiting_approval' ? 'text-warning' : 'text-danger'}`}
          >
            {review.problem}
          </p>
        ) : null}
        {phase === 'running' ? <InlineStatus live status="working" label="Building and promoting…" /> : null}
      </div>
    </>
  );
}

/**
 * Takes the place of the review once the phase is 'succeeded'. The rows say so in words when an
 * address is missing, as a release can succeed without one.
 */
function ReleasedFacts({ review, onViewLogs }: { review: ReleaseReview; onViewLogs?: () => void }) {
  const { brandedUrl, deploymentUrl, releasedAt } = review;
  // The branded address comes first, and that of the deployment stands in for it. With neither,
  // Open and Copy link are both disabled, and the empty text merely gives the copy button the
  // string it expects.
  const address = brandedUrl ?? deploymentUrl;
  // Only the time of day is shown, in the reader's own locale. Without a reported time it reads
  // "Just now".
  return (
    <>
      <dl className="divide-y border-y text-sm">
        <Fact label="Released">
          {releasedAt ? new Date(readTime(releasedAt)).toLocaleTimeString() : 'Just now'}
        </Fact>
        <Fact label="Your app's address">
          {brandedUrl ? <AddressLink url={brandedUrl} /> : 'No branded address attached'}
        </Fact>
        <Fact label="This deployment">
          {deploymentUrl ? <AddressLink url={deploymentUrl} /> : 'Not reported by the build'}
        </Fact>
      </dl>
      <div className="-ml-2 mt-3 flex gap-1">
        <Button size="sm" variant="ghost" disabled={!address} onClick={() => openExternalUrl(address)}>
          <ExternalLink aria-hidden="true" />
          Open
        </Button>
        <CopyButton size="sm" disabled={!address} text={address ?? ''} label="Copy link" />
        {onViewLogs ? (
          <Button size="sm" variant="ghost" onClick={onViewLogs}>
            View logs
          </Button>
        ) : null}
      </div>
    </>
  );
}
