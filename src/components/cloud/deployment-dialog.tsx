'use client';

import type { ReactNode } from 'react';
import { toStage } from '@/common/apps/deploy-status.pure';
import { readTime, type TimeValue } from '@/common/text/relative-time.pure';
import { BuildLogPanel, DeployStageBar } from '@/src/components/apps/published/build-status';
import {
  EnvironmentBadge,
  PublishStatusIcon,
  publishedAgo,
} from '@/src/components/apps/published/published-sites';
import { Ago } from '@/src/components/common/ago';
import { openExternalUrl } from '@/src/components/common/open-links';
import { Button, CopyButton, ErrorNote, Modal, Mono } from '@/src/components/kit';
import { useBuildLog } from '@/src/quarn-client/use-publishing';
import { DeployUrlRow } from './deploy-status';
import type { HistoryRow } from './deployment-history.pure';

/**
 * What both views need. `projectId` is added only where it is used, for reading the build log.
 */
interface Props {
  row: HistoryRow;
  /** Where it can be seen; nothing while it is built, or when that failed. */
  url: string | null;
  onClose: () => void;
}

/** One deployment: in plain words, or with all that is known of it. */
export function DeploymentDialog({
  advanced,
  projectId,
  ...props
}: Props & { advanced: boolean; projectId: string }) {
  // Two components rather than one with conditions: `Details` calls `useBuildLog` and hooks can't
  // be called conditionally, so this way the plain view reads no log.
  return advanced ? <Details projectId={projectId} {...props} /> : <Summary {...props} />;
}

function Summary({ row: { state, webAppName, created_at, message }, url, onClose }: Props) {
  return (
    <Modal
      width="narrow"
      title={
        <span className="flex items-center gap-2">
          <PublishStatusIcon tone={state.tone} />
          {[state.word, webAppName].filter(Boolean).join(' · ')}
        </span>
      }
      description={<Ago at={created_at} as={(at, now) => publishedAgo(at, state, now)} />}
      onClose={onClose}
    >
      {url ? (
        <div className="flex items-center gap-2 rounded-md border bg-surface py-1.5 pr-1.5 pl-3">
          <Mono className="min-w-0 flex-1 truncate">{url.replace(/^https?:\/\//i, '')}</Mono>
          <CopyButton iconOnly label="Copy link" text={url} />
          <Button size="xs" onClick={() => openExternalUrl(url)}>
            Open
          </Button>
        </div>
      ) : state.tone === 'failed' ? (
        message ? (
          <ErrorNote className="whitespace-pre-wrap" reason={message} />
        ) : (
          'This publish didn’t complete.'
        )
      ) : (
        'Your site is still publishing — check back in a moment.'
      )}
    </Modal>
  );
}

/**
 * Shows the record itself. The commit and the trigger are left out when they are empty, while the
 * two times are always listed, with a dash where one can't be read.
 */
function Details({ projectId, row, url, onClose }: Props & { projectId: string }) {
  const { version, environment, webAppName, status, message, git_sha, trigger_type, triggered_by } = row;
  const stage = toStage(status);
  // The row itself is passed as the build whose log is wanted, with the app's id taken from the
  // same row.
  const logs = useBuildLog(projectId, row.web_app_id, row);
  // In the trigger fact, `filter(Boolean)` drops a missing `triggered_by`, so the type then stands
  // alone without a dangling dot.
  return (
    <Modal
      title={
        <span className="flex items-center gap-2">
          v{version}
          <EnvironmentBadge environment={environment} />
        </span>
      }
      description={webAppName}
      onClose={onClose}
    >
      <div className="space-y-4">
        <DeployStageBar stage={stage} environment={environment} />
        <DeployUrlRow url={url} />
        <dl className="grid grid-cols-[auto_1fr] gap-x-6 gap-y-1 text-sm">
          <Fact name="Created">{momentOf(row.created_at)}</Fact>
          <Fact name="Updated">{momentOf(row.updated_at)}</Fact>
          {git_sha ? (
            <Fact name="Commit">
              <Mono className="break-all">{git_sha}</Mono>
            </Fact>
          ) : null}
          {trigger_type ? (
            <Fact name="Trigger">{[trigger_type, triggered_by].filter(Boolean).join(' · ')}</Fact>
          ) : null}
        </dl>
        {message ? <ErrorNote className="whitespace-pre-wrap" reason={message} /> : null}
        <BuildLogPanel logs={logs} stage={stage} empty="No logs yet." />
      </div>
    </Modal>
  );
}

/**
 * Gives the time in the reader's own locale and time zone. `readTime` yields NaN for what it can't
 * read; unchecked, that would be printed as "Invalid Date".
 */
const momentOf = (value: TimeValue) => {
  const time = readTime(value);
  return Number.isNaN(time) ? '—' : new Date(time).toLocaleString();
};

/**
 * A fragment and not a wrapping element: `dt` and `dd` must be direct children of the grid to fall
 * into its two columns. A wrapper would put both into a single cell.
 */
function Fact({ name, children }: { name: string; children: ReactNode }) {
  return (
    <>
      <dt className="text-muted-foreground">{name}</dt>
      <dd className="min-w-0">{children}</dd>
    </>
  );
}
