'use client';

import { Hammer, Rocket, Upload } from 'lucide-react';
import type { AppRecord } from '@/common/apps/app-record';
import { toStage } from '@/common/apps/deploy-status.pure';
import { BuildLogPanel, DeployStageBar } from '@/src/components/apps/published/build-status';
import { ShipLadder } from '@/src/components/apps/ship-ladder';
import { Button, ErrorNote, PanelCaption, PrimaryAction } from '@/src/components/kit';
import { useBuildLog } from '@/src/quarn-client/use-publishing';
import type { PublishStep } from './publish-state.pure';
import type { AppPublishing } from './use-app-publishing';
import { WaitingNote } from './waiting-note';

const STEP = {
  publish: { label: 'Publish to the test site', short: 'Publish', icon: Upload },
  release: { label: 'Release…', short: 'Release…', icon: Rocket },
  repair: { label: 'Ask Brimlet to fix it', short: 'Fix publishing', icon: Hammer },
} satisfies Record<PublishStep, object>;

/** The one thing to do next on the app's way to its customers. */
export function NextStep({
  step,
  short = false,
  onStep,
}: {
  step: PublishStep;
  short?: boolean;
  onStep: (step: PublishStep) => void;
}) {
  const { label, short: word, icon: Icon } = STEP[step];
  return (
    <PrimaryAction
      size="md"
      className={short ? 'h-8' : undefined}
      icon={<Icon aria-hidden="true" className="size-4" />}
      onClick={() => onStep(step)}
    >
      {short ? word : label}
    </PrimaryAction>
  );
}

/** Where the app's work stands, what is under way, and why something failed. */
export function PublishPanel({
  projectId,
  app,
  publishing,
  onStep,
}: {
  projectId: string;
  app: AppRecord;
  publishing: AppPublishing;
  onStep: (step: PublishStep) => void;
}) {
  const { state, ship, progress, sending, error, reload, forget } = publishing;
  const { moving = null, build, failure, next } = state ?? {};
  const shown = build ?? failure?.deployment;
  const logs = useBuildLog(projectId, shown);
  const stage = moving ? (build ? toStage(build.status) : 'queued') : failure ? 'failed' : null;

  if (error && !publishing.deployments) {
    return <ErrorNote reason={error.message || 'What was published couldn’t be read.'} onRetry={reload} />;
  }
  return (
    <div className="flex flex-wrap gap-x-10 gap-y-4">
      <div className="max-w-2xl grow basis-80 empty:hidden">
        <ShipLadder ship={ship} addresses={{ preview: app.previewUrl, production: app.productionUrl }} />
        {next ? (
          <div className="mt-3">
            <NextStep step={next} onStep={onStep} />
          </div>
        ) : null}
      </div>
      <div className="min-w-0 grow basis-80 space-y-3 empty:hidden">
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
        ) : stage ? (
          <DeployStageBar stage={stage} />
        ) : null}
        {moving && !sending?.waitsUntil ? (
          <PanelCaption>
            {(!build && progress?.phase && progress.message) || 'You can go on working meanwhile.'}
          </PanelCaption>
        ) : null}
        {failure ? <ErrorNote className="whitespace-pre-wrap" reason={failure.reason} /> : null}
        {next === 'repair' ? (
          <Button size="sm" variant="outline" onClick={() => onStep('publish')}>
            Publish again
          </Button>
        ) : null}
        {shown ? <BuildLogPanel key={shown.id} logs={logs} stage={stage} /> : null}
      </div>
    </div>
  );
}
