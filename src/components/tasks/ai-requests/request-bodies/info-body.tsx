'use client';

import { Check, ChevronDown, ChevronRight } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { Badge, cn, Mono } from '@/src/components/kit';
import { ACKNOWLEDGE_MS } from '@/src/components/tasks/ai-requests/request-lifecycle.pure';
import type { RichOptions } from '@/src/components/tasks/ai-requests/request-types';
import { Note, type Respond } from './body-parts';
import { type RichBodyProps, Strip } from './rich-bodies';

/** A notice that counts as read once it has been on screen for a moment. */
export function InformationBody({ respond }: { respond: Respond }) {
  // Holds the newest respond for the timer. The card creates a new function on each render, once a
  // second while its timeout is ticking, and listing that as a dependency of the effect would
  // restart the wait each time.
  const answer = useRef(respond);
  answer.current = respond;
  useEffect(() => {
    // Starts once, on mount. If the notice leaves the screen before the time is up, the cleanup
    // cancels the timer and no acknowledgement is sent.
    const timer = setTimeout(() => void answer.current({ acknowledged: true }), ACKNOWLEDGE_MS);
    return () => clearTimeout(timer);
  }, []);
  return <p className="text-faint text-xs">Auto-acknowledging...</p>;
}

/** Counts down and answers at zero, once. */
function useAutoDismiss(seconds: number, respond: Respond): number {
  const answer = useRef(respond);
  answer.current = respond;
  // Survives a change of seconds, so a countdown that has already answered cannot start again and
  // answer twice.
  const fired = useRef(false);
  const [left, setLeft] = useState(seconds);
  useEffect(() => {
    // Written as a negation so that NaN is turned away together with zero and negative numbers.
    // InfoBody passes 0 when the request sets no time, and such a notice stays without answering.
    if (!(seconds > 0) || fired.current) return;
    // The interval counts in this local variable, because the left it could see would be frozen at
    // the render that started the effect. The state only serves the display.
    let count = seconds;
    setLeft(count);
    const timer = setInterval(() => {
      // Starting from 3 the ticks give 2, 1 and 0, so the answer goes out after three seconds. A
      // fraction such as 2.5 gives 1.5, 0.5 and then 0, never a negative number.
      count = count <= 1 ? 0 : count - 1;
      setLeft(count);
      if (count > 0) return;
      clearInterval(timer);
      // Set before the answer is sent and never reset, so even an answer that fails is not
      // repeated by this hook.
      fired.current = true;
      void answer.current({ action: 'auto_dismiss', value: 'acknowledged' });
    }, 1000);
    return () => clearInterval(timer);
  }, [seconds]);
  return left;
}

/**
 * The only body here whose sole answer comes from a countdown: it has no answer buttons, and the
 * follow-up actions are shown as plain badges that cannot be pressed.
 */
export function InfoBody({ options, respond }: RichBodyProps) {
  // The hook returns the seconds left, and at 0 the countdown line disappears.
  const left = useAutoDismiss(options.auto_dismiss_seconds ?? 0, respond);
  const { progress, result_summary: result, details, follow_up_actions: followUps } = options;
  return (
    <>
      {left > 0 ? <p className="text-faint text-xs">Auto-dismissing in {left}s</p> : null}
      {progress ? <Progress {...progress} /> : null}
      {result ? (
        <Note tone="success">
          {result.stats.map(({ label, value }) => (
            <p key={label} className="flex justify-between gap-4">
              <span className="text-muted-foreground">{label}</span>
              <span className="font-medium text-success">{value}</span>
            </p>
          ))}
          {result.proof_screenshots?.map(({ label, url, thumbnail_url: thumbnail }) => (
            <div key={url} className="mt-2">
              <p className="mb-1 text-xs">{label}</p>
              <Strip src={thumbnail ?? url} alt={label} />
            </div>
          ))}
        </Note>
      ) : null}
      {details?.action_log?.length ? <ActionLog {...details} action_log={details.action_log} /> : null}
      {followUps?.length ? (
        <div className="flex flex-wrap gap-1.5">
          {followUps.map(({ label }) => (
            <Badge key={label} variant="secondary">
              {label}
            </Badge>
          ))}
        </div>
      ) : null}
    </>
  );
}

/**
 * Steps come in two shapes. Plain texts take their state from current_step, while objects carry a
 * status of their own and ignore it. The default of 0 leaves all text steps neither done nor
 * current.
 */
function Progress({ steps, current_step: at = 0 }: NonNullable<RichOptions['progress']>) {
  return (
    <ol className="space-y-1.5">
      {steps.map((step, index) => {
        // Counts from 1 to match current_step. With three text steps and current_step 2, the first
        // is done, the second is current and the third is still to come. To mark all three as
        // done, current_step has to be 4.
        const place = index + 1;
        const isText = typeof step === 'string';
        const done = isText ? place < at : step.status === 'completed';
        const current = isText ? place === at : step.status === 'in_progress';
        return (
          <li key={isText ? step : step.label} className="flex items-center gap-2">
            <span
              className={cn(
                'grid size-4.5 shrink-0 place-items-center rounded-full bg-muted text-2xs text-muted-foreground',
                done && 'bg-success/15 text-success',
                current && 'bg-primary-soft text-link',
              )}
            >
              {done ? <Check aria-label="Done" className="size-3" /> : place}
            </span>
            <span
              className={cn(
                'text-muted-foreground',
                done && 'text-faint line-through',
                current && 'font-medium text-foreground',
              )}
            >
              {isText ? step : step.label}
            </span>
          </li>
        );
      })}
    </ol>
  );
}

/**
 * Shown only for a log with at least one entry, which InfoBody checks first. The entries are
 * rendered only while the log is open.
 */
function ActionLog({
  action_log: log,
  expand_label: label = 'View details',
}: {
  /**
   * InfoBody passes this separately after spreading the details, because its length check narrows
   * the property but not the whole object.
   */
  action_log: { time: string; action: string }[];
  expand_label?: string;
}) {
  const [open, setOpen] = useState(false);
  return (
    <div>
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="bm-focus flex items-center gap-1 rounded-sm text-muted-foreground text-xs hover:text-foreground"
      >
        {open ? <ChevronDown className="size-3.5" /> : <ChevronRight className="size-3.5" />}
        {label}
      </button>
      {open ? (
        <Note tone="plain" className="mt-1.5 max-h-48 overflow-y-auto text-xs">
          {log.map(({ time, action }) => (
            <p key={`${time} ${action}`}>
              <Mono className="mr-2 text-faint tabular-nums">{time}</Mono>
              {action}
            </p>
          ))}
        </Note>
      ) : null}
    </div>
  );
}
