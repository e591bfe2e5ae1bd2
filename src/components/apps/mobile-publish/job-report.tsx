'use client';

import { useMemo } from 'react';
import type { DeployStage } from '@/common/apps/deploy-status.pure';
import { BuildLogPanel } from '@/src/components/apps/published/build-status';
import { Button, ErrorNote, InlineStatus, PanelCaption, Spinner } from '@/src/components/kit';
import { CopyCommandRow } from './publish-rows';

const STAGE = {
  running: 'building',
  succeeded: 'ready',
  failed: 'failed',
  cancelled: 'cancelled',
} satisfies Record<string, DeployStage>;

const ENDED = {
  succeeded: { status: 'success', label: 'Done' },
  failed: { status: 'failed', label: 'It failed' },
  cancelled: { status: 'idle', label: 'Cancelled' },
} as const;

interface Reported {
  status: keyof typeof STAGE;
  output: string;
  error?: string;
}

/** How a build fares: what it says as it says it, why it failed, and the way to end it. */
export function JobReport({
  job,
  takes,
  onCancel,
}: {
  job: Reported;
  /** How long it takes, such as "5 to 20 minutes". */
  takes?: string;
  onCancel?: () => void;
}) {
  const logs = useMemo(
    () =>
      job.output
        .replace(/\x1b\[[\d;]*m/g, '')
        .split('\n')
        .filter((line) => line.trim())
        .map((message) => ({ message })),
    [job.output],
  );
  return (
    <div className="space-y-3">
      <div className="flex min-h-6 items-center gap-3">
        {job.status === 'running' ? (
          <Spinner label="Working on it…" />
        ) : (
          <InlineStatus live {...ENDED[job.status]} />
        )}
        {job.status === 'running' && takes ? (
          <PanelCaption className="min-w-0 flex-1">It takes {takes}. You can go on working.</PanelCaption>
        ) : null}
        {job.status === 'running' && onCancel ? (
          <Button size="xs" variant="outline" onClick={onCancel}>
            Cancel the build
          </Button>
        ) : null}
      </div>
      {job.error ? <ErrorNote className="whitespace-pre-wrap" reason={job.error} /> : null}
      <NextStepByHand error={job.error} />
      <BuildLogPanel logs={logs} stage={STAGE[job.status]} />
    </div>
  );
}

/** Apple wants some steps done by a person, at a terminal: its command is to be copied, not typed. */
function NextStepByHand({ error }: { error?: string }) {
  const [, command] = /^ {2}(cd .+)$/m.exec(error ?? '') ?? [];
  return command ? <CopyCommandRow command={command} /> : null;
}
