'use client';

import { ShieldAlert } from 'lucide-react';
import { useEffect, useId, useLayoutEffect, useRef, useState } from 'react';
import { track } from '@/src/analytics/analytics';
import { Button } from '@/src/components/kit/button';
import { cn } from '@/src/components/kit/cn';
import { speak } from '@/src/components/kit/speak';
import { useBusyWith } from '@/src/components/kit/use-busy';
import {
  type ApprovalDecision,
  decisionAloud,
  factsOf,
  RISK_LABEL,
  timeLeftLabel,
} from './approval-decision.pure';

type Answer = 'approve' | 'deny';

const RISK_TONE = { low: 'text-muted-foreground', medium: 'text-warning', high: 'text-danger' } as const;

const told = new Set<string>();

/** A card that comes into a page isn't heard by itself, and one that moves into a dialog is no other question. */
function tellOnce(decision: ApprovalDecision): void {
  if (told.has(decision.id)) return;
  told.add(decision.id);
  speak(decisionAloud(decision));
}

/** One question of an agent: what happens, where, whether it can be undone, and how long it waits. */
export function DecisionCard({
  decision,
  onApprove,
  onDeny,
  onReview,
  reviewLabel = 'Review',
  surface = 'fallback',
  place = 0,
  takesFocus = false,
  className,
}: {
  decision: ApprovalDecision;
  onApprove: () => unknown;
  onDeny: () => unknown;
  onReview?: () => void;
  reviewLabel?: string;
  /** Where the card is shown; only analytics reads it. */
  surface?: string;
  /** Which of several questions it is, from above. */
  place?: number;
  /** In a window of its own the question is where the keyboard begins, and is read by that. */
  takesFocus?: boolean;
  className?: string;
}) {
  const { id, source, risk, action, expiresAt } = decision;
  // What follows the sentence is a command, a script or a path, to be read as it is written.
  const [sentence, ...wording] = decision.summary.split('\n');
  const titleId = useId();
  const wordsId = useId();
  const card = useRef<HTMLElement>(null);
  useEffect(() => {
    if (takesFocus) card.current?.focus({ preventScroll: true });
  }, [takesFocus]);
  const [answering, during] = useBusyWith<Answer>();
  const presentedAt = useRef(0);
  const settled = useSettled(place);
  const remaining = useTimeLeft(expiresAt);
  const expired = remaining !== undefined && remaining <= 0;

  // biome-ignore lint/correctness/useExhaustiveDependencies: another id is another presentation
  useEffect(() => {
    presentedAt.current = Date.now();
    track('approval_presented', { source, surface, risk, action });
  }, [id, source, risk, action, surface]);

  useEffect(() => {
    if (surface !== 'hud') tellOnce(decision);
  }, [surface, decision]);

  const answer = async (given: Answer) => {
    if (answering || expired || !settled) return;
    const elapsed_ms = Date.now() - presentedAt.current;
    track('approval_responded', { source, decision: given, action, elapsed_ms });
    const send = async () => (given === 'approve' ? onApprove() : onDeny());
    // After a failure the card can be used again.
    await during(given, send()).catch(() => {});
  };

  return (
    <section
      ref={card}
      tabIndex={-1}
      role="alertdialog"
      aria-labelledby={titleId}
      aria-describedby={wordsId}
      className={cn('flex flex-col p-4 outline-none', className)}
    >
      <p className={cn('flex items-center gap-1.5 font-medium text-xs', RISK_TONE[risk])}>
        <ShieldAlert aria-hidden="true" className="size-3.5" />
        {RISK_LABEL[risk]}
        {remaining !== undefined && !expired ? (
          <span aria-live="off" className="text-faint tabular-nums">
            · {timeLeftLabel(remaining)}
          </span>
        ) : null}
      </p>
      <p aria-live="polite" className="sr-only">
        {isEnding(remaining) ? 'Less than 30 seconds left' : null}
      </p>
      <h2 id={titleId} className="mt-1.5 font-semibold text-lg">
        {decision.title}
      </h2>
      {/* All of it describes the question: two commands differ only there. */}
      <div id={wordsId}>
        <p className="mt-0.5 text-muted-foreground text-sm [overflow-wrap:anywhere]">{sentence}</p>
        {wording.length > 0 ? <Wording text={wording.join('\n')} /> : null}
        <dl className="mt-3 grid grid-cols-[auto_1fr] gap-x-4 gap-y-1 text-sm">
          {factsOf(decision).map(([name, value]) => (
            <Fact key={name} name={name} value={value} />
          ))}
        </dl>
      </div>
      {expired ? (
        <p className="mt-4 text-muted-foreground text-sm">This expired and was declined automatically.</p>
      ) : (
        <div className="mt-4 flex gap-2">
          <Button
            size="sm"
            className="flex-1"
            disabled={answering !== null}
            // Tab leads there at once: a stop that it passed over would make the next one another button.
            aria-disabled={!settled || undefined}
            onClick={() => answer('approve')}
            loading={answering === 'approve'}
          >
            Approve
          </Button>
          <Button
            size="sm"
            variant="secondary"
            className="flex-1"
            disabled={answering !== null}
            aria-disabled={!settled || undefined}
            onClick={() => answer('deny')}
            loading={answering === 'deny'}
          >
            Deny
          </Button>
          {onReview ? (
            <Button size="sm" variant="ghost" disabled={answering !== null} onClick={onReview}>
              {reviewLabel}
            </Button>
          ) : null}
        </div>
      )}
    </section>
  );
}

/** An agent could fill the visible part with harmless lines, and not every system shows that a text can be scrolled. */
function Wording({ text }: { text: string }) {
  const box = useRef<HTMLPreElement>(null);
  const [hasMore, setHasMore] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another text has another height
  useLayoutEffect(() => {
    if (box.current) setHasMore(box.current.scrollHeight > box.current.clientHeight);
  }, [text]);
  return (
    <>
      <pre
        ref={box}
        className="mt-2 max-h-64 overflow-y-auto whitespace-pre-wrap rounded-md border bg-sunken px-3 py-2 text-xs [overflow-wrap:anywhere]"
      >
        {text}
      </pre>
      {hasMore ? (
        <p aria-hidden="true" className="mt-1 text-warning text-xs">
          There is more below. Scroll to read all of it.
        </p>
      ) : null}
    </>
  );
}

function Fact({ name, value }: { name: string; value: string }) {
  return (
    <>
      <dt className="text-faint">{name}</dt>
      <dd className="min-w-0 whitespace-pre-wrap [overflow-wrap:anywhere]">{value}</dd>
    </>
  );
}

/** Said once: a clock that is heard every second drowns the question. */
const isEnding = (remaining = Number.POSITIVE_INFINITY) => remaining > 0 && remaining <= 30_000;

const SETTLE_MS = 500;

/** Whether the question has stood here for a moment: a press under way was meant for whatever was here before it. */
function useSettled(place: number): boolean {
  const [settledAt, setSettledAt] = useState<number>();
  useEffect(() => {
    const timer = setTimeout(setSettledAt, SETTLE_MS, place);
    return () => clearTimeout(timer);
  }, [place]);
  return settledAt === place;
}

/** Milliseconds until then, told anew every second. */
function useTimeLeft(expiresAt: number | undefined): number | undefined {
  const [now, setNow] = useState(() => Date.now());
  useEffect(() => {
    if (!expiresAt) return;
    setNow(Date.now());
    const clock = setInterval(() => setNow(Date.now()), 1_000);
    return () => clearInterval(clock);
  }, [expiresAt]);
  return expiresAt ? expiresAt - now : undefined;
}
