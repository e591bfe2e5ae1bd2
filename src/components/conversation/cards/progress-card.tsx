'use client';

import {
  CircleCheck,
  CircleX,
  Clock,
  LoaderCircle,
  type LucideIcon,
  RotateCw,
  SkipForward,
  TriangleAlert,
  Workflow,
} from 'lucide-react';
import { formatDuration } from '@/common/text/duration.pure';
import { Button, cn } from '@/src/components/kit';
import { cardFlag, cardNumber, cardRecord, cardRecords, cardText } from './card-data.pure';
import { CardCode, GenUIActions, GenUICard, GenUICardHeader, Mark, useAnswer } from './card-kit';
import { type GenUICardProps, isInteractive } from './types';

/**
 * Turns the agent's loose data into typed fields once per render, and the rest of the card draws
 * from that result instead of from data. The status of a stage or substep stays free text here, so
 * whoever looks one up must cope with words it doesn't know. A stage may come without duration_ms
 * or progress_percent, which is why the code below tests both against undefined or gives a
 * default.
 */
const readCard = cardRecord({
  title: cardText,
  description: cardText,
  stages: cardRecords({
    id: cardText,
    name: cardText,
    status: cardText,
    duration_ms: cardNumber,
    description: cardText,
    progress_percent: cardNumber,
    output: cardText,
    error: cardText,
    substeps: cardRecords({ name: cardText, status: cardText, detail: cardText }),
  }),
  show_duration: cardFlag,
  wait_for_action: cardFlag,
  allow_retry_failed: cardFlag,
  allow_cancel: cardFlag,
});
/**
 * Derived from the reader, so a field added to the stages above reaches About without a second
 * declaration.
 */
type Stage = ReturnType<typeof readCard>['stages'][number];

/**
 * The entry for pending must stay: StatusIcon falls back to it for any status that has no entry of
 * its own.
 */
const STATUS: Readonly<Record<string, [icon: LucideIcon, tone: string]>> = {
  pending: [Clock, 'text-faint'],
  running: [LoaderCircle, 'text-link'],
  completed: [CircleCheck, 'text-success'],
  failed: [CircleX, 'text-danger'],
  skipped: [SkipForward, 'text-faint'],
  warning: [TriangleAlert, 'text-warning'],
};

/**
 * Serves stages and substeps alike. The icon is the only place where their status is told, so it
 * carries the status as its label for screen readers.
 */
function StatusIcon({ status, className }: { status: string; className?: string }) {
  // The status is the agent's own text. Object.hasOwn keeps a word such as "constructor" from
  // finding something inherited from Object.prototype. An unlisted word such as "queued" is drawn
  // and also read out as pending.
  const known = Object.hasOwn(STATUS, status) ? status : 'pending';
  // The assertion holds because known is either a key of STATUS or the literal pending.
  const [Icon, tone] = STATUS[known]!;
  return (
    <Icon
      role="img"
      aria-label={known}
      className={cn('size-3.5 shrink-0', tone, known === 'running' && 'animate-spin', className)}
    />
  );
}

/** Work in stages, as it goes on. */
export function GenUIProgressCard({ data, state, stepStatus, onAction }: GenUICardProps) {
  // Stages are read afresh with each render, so the badge, the colour, the total and the buttons
  // below all follow from the same data and keep no state of their own.
  const card = readCard(data);
  const { stages, show_duration: timed } = card;
  // One pending serves the whole card: while an answer is on its way, each Retry button and Cancel
  // are disabled together.
  const { pending, answer } = useAnswer(onAction);
  // Running comes first for the badge, but failed comes first for the colour of the card. With one
  // stage failed and another still running, the card is in the danger variant and its badge says
  // Running.
  const running = stages.some(({ status }) => status === 'running');
  const failed = stages.some(({ status }) => status === 'failed');
  // Skipped counts as done, while a stage with a warning does not: completed, skipped gives true,
  // and completed, warning gives false. A failed stage rules this out as well, so failed and
  // complete never hold together. With no stages, every() yields true.
  const complete = stages.every(({ status }) => status === 'completed' || status === 'skipped');
  // Adds up the stages' own times, so stages that ran side by side each count in full. A stage
  // without a time adds 0: 1200, none and 800 make 2000. The sum is shown only when durations are
  // wanted, it is above 0 and all stages are done.
  const total = stages.reduce((sum, { duration_ms: time = 0 }) => sum + time, 0);
  // Both kinds of button need this. Retry also needs a failed stage and allow_retry_failed, and it
  // sends that stage's id so the agent knows which one is meant. Cancel also needs allow_cancel
  // and a stage that is still running.
  const interactive = isInteractive({ state, stepStatus }) && card.wait_for_action;
  return (
    <GenUICard aria-label={card.title} variant={failed ? 'danger' : complete ? 'success' : 'default'}>
      <GenUICardHeader
        icon={<Workflow />}
        title={card.title}
        description={card.description}
        badge={
          running ? (
            <Mark icon={<LoaderCircle className="animate-spin" />} label="Running" className="text-link" />
          ) : complete ? (
            <Mark icon={<CircleCheck />} label="Complete" className="text-success" />
          ) : failed ? (
            <Mark icon={<CircleX />} label="Failed" className="text-danger" />
          ) : null
        }
      />
      <ol>
        {stages.map((stage, index) => (
          <li key={stage.at} className="flex gap-2.5">
            <span className="flex flex-col items-center">
              <span className="grid size-6 place-items-center rounded-full bg-muted">
                <StatusIcon status={stage.status} />
              </span>
              {index < stages.length - 1 ? (
                <span
                  className={cn(
                    'min-h-4 w-px flex-1',
                    stage.status === 'completed' ? 'bg-(--bm-success-dot)' : 'bg-input',
                  )}
                />
              ) : null}
            </span>
            <div className="min-w-0 flex-1 space-y-1.5 pt-0.5 pb-3">
              <About stage={stage} timed={timed} />
              {stage.status === 'failed' && card.allow_retry_failed && interactive ? (
                <Button
                  size="xs"
                  variant="ghost"
                  disabled={pending}
                  onClick={() => answer('execute', { retry_stage_id: stage.id })}
                >
                  <RotateCw aria-hidden="true" />
                  Retry
                </Button>
              ) : null}
            </div>
          </li>
        ))}
      </ol>
      {timed && total > 0 && complete ? (
        <p className="text-muted-foreground text-xs tabular-nums">Total: {formatDuration(total)}</p>
      ) : null}
      {interactive && card.allow_cancel && running ? (
        <GenUIActions>
          <Button size="sm" variant="destructive" disabled={pending} onClick={() => answer('cancel')}>
            Cancel Pipeline
          </Button>
        </GenUIActions>
      ) : null}
    </GenUICard>
  );
}

/**
 * The text of one stage beside its icon. Output and error appear whenever they hold text, whatever
 * the status says, but the bar goes as soon as the stage is no longer running.
 */
function About({ stage, timed }: { stage: Stage; timed: boolean }) {
  // Time and percent are compared with undefined further down, because 0 is a real value for both:
  // a stage at 0 percent still gets its empty bar. The width of the bar is held between 0 and 100,
  // so 130 fills it and -5 leaves it empty.
  const { name, status, duration_ms: time, description, progress_percent: percent, output, error } = stage;
  return (
    <>
      <p className="flex items-baseline gap-2">
        <span className="min-w-0 font-medium">{name}</span>
        {timed && time !== undefined ? (
          <span className="shrink-0 text-faint text-xs tabular-nums">{formatDuration(time)}</span>
        ) : null}
      </p>
      {description ? <p className="text-muted-foreground text-xs">{description}</p> : null}
      {status === 'running' && percent !== undefined ? (
        <div
          role="progressbar"
          aria-label={name}
          aria-valuenow={percent}
          className="h-1 overflow-hidden rounded-full bg-secondary"
        >
          <div
            className="h-full rounded-full bg-primary transition-[width] duration-300"
            style={{ width: `${Math.min(100, Math.max(0, percent))}%` }}
          />
        </div>
      ) : null}
      {output ? <CardCode className="max-h-24">{output}</CardCode> : null}
      {error ? (
        <p className="whitespace-pre-wrap rounded-md border border-danger/30 bg-danger/8 px-2.5 py-1.5 text-danger text-xs">
          {error}
        </p>
      ) : null}
      {stage.substeps.length > 0 ? (
        <ul className="space-y-1 text-xs">
          {stage.substeps.map((step) => (
            <li key={step.at} className="flex gap-1.5">
              <StatusIcon status={step.status} className="mt-0.5 size-3" />
              <span className="min-w-0">
                {step.name}
                {step.detail ? <span className="text-muted-foreground"> — {step.detail}</span> : null}
              </span>
            </li>
          ))}
        </ul>
      ) : null}
    </>
  );
}
