'use client';

import { Check, ChevronDown, ChevronRight } from 'lucide-react';
import { useEffect, useState } from 'react';
import { CardPicture, GenUIActions, useCardState } from '@/src/components/conversation/cards/card-kit';
import { useOwnReply } from '@/src/components/conversation/questions/requests/reply';
import { ACKNOWLEDGE_MS } from '@/src/components/conversation/questions/requests/request-lifecycle.pure';
import type { RichOptions } from '@/src/components/conversation/questions/requests/request-options.pure';
import { Badge, cn, Mono } from '@/src/components/kit';
import { AnswerButton, Note } from './body-parts';
import type { BodyProps } from './plain-bodies';
import { type RichBodyProps, STRIP } from './rich-bodies';

/** A notice that counts as read once it has been on screen for a moment. */
export function InformationBody({ reply }: BodyProps) {
  const [read, setRead] = useState(false);
  // The empty dependency list starts one timer per mount, so a render caused by a new read of the
  // request doesn't put it off. A card that goes away earlier clears it and gives no answer.
  useEffect(() => {
    const timer = setTimeout(() => setRead(true), ACKNOWLEDGE_MS);
    return () => clearTimeout(timer);
  }, []);
  // Turning read to true sends at once and then every 15 seconds. The interval goes on after
  // success until the body is unmounted, and send refuses those repeats.
  useOwnReply(read, { acknowledged: true }, reply);
  return <p className="text-faint text-xs">Auto-acknowledging...</p>;
}

/** Counts down from `seconds`, and anew when they change. */
function useCountdown(seconds: number): number {
  const [left, setLeft] = useState(seconds);
  useEffect(() => {
    // Written as a negation so that NaN is turned away together with zero and negative numbers; no
    // interval runs for them.
    if (!(seconds > 0)) return;
    setLeft(seconds);
    // The updater form is needed because the interval outlives the render that made it. From 5 the
    // count reaches 0 at the fifth tick; from 2.5 it goes 1.5, 0.5, 0, held there by the lower
    // bound.
    const timer = setInterval(() => setLeft((count) => Math.max(0, count - 1)), 1000);
    return () => clearInterval(timer);
  }, [seconds]);
  return left;
}

/**
 * The countdown and the button send this same answer, so an agent can't tell from it which of the
 * two it was.
 */
const ACKNOWLEDGED = { action: 'auto_dismiss', value: 'acknowledged' };

export function InfoBody({ options, reply }: RichBodyProps) {
  const { auto_dismiss_seconds: seconds = 0, result_summary: result, follow_up_actions: followUps } = options;
  const left = useCountdown(seconds);
  // Without the check on seconds, a report with no countdown would be answered as soon as it
  // appeared, since its count is 0 from the start.
  useOwnReply(seconds > 0 && left <= 0, ACKNOWLEDGED, reply);
  // A report with a countdown has no button, and one without waits for Got it. The follow-up
  // actions are labels only: pressing them does nothing. Each proof picture uses its thumbnail if
  // there is one, else the full address.
  return (
    <>
      {left > 0 ? (
        <p aria-live="off" className="text-faint text-xs tabular-nums">
          Auto-dismissing in {left}s
        </p>
      ) : null}
      <Progress progress={options.progress} />
      {result ? (
        <Note tone="success" className="space-y-1">
          {result.stats.map(({ at, label, value }) => (
            <p key={at} className="flex justify-between gap-4">
              <span className="text-muted-foreground">{label}</span>
              <span className="font-medium text-success tabular-nums">{value}</span>
            </p>
          ))}
          {result.proof_screenshots.map(({ at, label, url, thumbnail_url: thumbnail }) => (
            <figure key={at} className="space-y-1 pt-1">
              <figcaption className="text-xs">{label}</figcaption>
              <CardPicture url={thumbnail || url} alt={label} className={STRIP} />
            </figure>
          ))}
        </Note>
      ) : null}
      <ActionLog details={options.details} />
      {followUps.length > 0 ? (
        <div className="flex flex-wrap gap-1.5">
          {followUps.map(({ at, label }) => (
            <Badge key={at} variant="secondary" className="max-w-full shrink whitespace-normal break-words">
              {label}
            </Badge>
          ))}
        </div>
      ) : null}
      {seconds > 0 ? null : (
        <GenUIActions>
          <AnswerButton reply={reply} answer={ACKNOWLEDGED} name="read" variant="secondary">
            Got it
          </AnswerButton>
        </GenUIActions>
      )}
    </>
  );
}

/**
 * With no current step given, at is 0 and lies before the first place, so steps without a status
 * are all shown as still to come.
 */
function Progress({ progress: { steps, current_step: at = 0 } }: { progress: RichOptions['progress'] }) {
  if (steps.length === 0) return null;
  return (
    <ol className="space-y-1.5">
      {steps.map(({ label, status }, index) => {
        const place = index + 1;
        // A step's own status outweighs its place. Without one, a current step of 2 out of three
        // makes the first done, the second current and the third open. A status other than
        // completed or in_progress leaves the step open, with its number.
        const done = status === undefined ? place < at : status === 'completed';
        const current = status === undefined ? place === at : status === 'in_progress';
        return (
          <li key={place} aria-current={current ? 'step' : undefined} className="flex items-center gap-2">
            <span
              className={cn(
                'grid size-4.5 shrink-0 place-items-center rounded-full bg-muted text-2xs text-muted-foreground tabular-nums',
                done && 'bg-success/15 text-success',
                current && 'bg-primary-soft text-link',
              )}
            >
              {done ? <Check role="img" aria-label="Done" className="size-3" /> : place}
            </span>
            <span
              className={cn(
                'min-w-0 text-muted-foreground',
                done && 'text-faint line-through',
                current && 'font-medium text-foreground',
              )}
            >
              {label}
            </span>
          </li>
        );
      })}
    </ol>
  );
}

function ActionLog({
  details: { action_log: log, expand_label: label },
}: {
  details: RichOptions['details'];
}) {
  // Has to come before the early return below, or the number of hooks would change when the first
  // log entry arrives.
  const [open, setOpen] = useCardState('log', false);
  if (log.length === 0) return null;
  const Chevron = open ? ChevronDown : ChevronRight;
  // The entries are put into the page only while the log is open, and aria-expanded tells the
  // state to screen readers.
  return (
    <div>
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="bm-focus flex items-center gap-1 rounded-sm text-muted-foreground text-xs hover:text-foreground"
      >
        <Chevron aria-hidden="true" className="size-3.5" />
        {label || 'View details'}
      </button>
      {open ? (
        <Note tone="plain" className="mt-1.5 max-h-48 overflow-y-auto text-xs">
          {log.map(({ at, time, action }) => (
            <p key={at}>
              <Mono className="mr-2 text-faint tabular-nums">{time}</Mono>
              {action}
            </p>
          ))}
        </Note>
      ) : null}
    </div>
  );
}
