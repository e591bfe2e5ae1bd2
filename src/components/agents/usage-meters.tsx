'use client';

import type { AgentUsage, UsageWindow } from '@/common/agents/detection';
import { Button, cn, RefreshButton, Spinner } from '@/src/components/kit';
import { headlineWindow, observedLabel, remainingPercent, resetLabel, usageTone } from './usage-labels.pure';

/**
 * Both maps are keyed by what `usageTone` returns, so a new tone needs an entry in each. The class
 * names are written out whole because Tailwind finds them by scanning the source text.
 */
const BAR = { ok: 'bg-(--bm-success-dot)', warn: 'bg-(--bm-warning-dot)', critical: 'bg-(--bm-danger-dot)' };
const TEXT = { ok: 'text-success', warn: 'text-warning', critical: 'text-danger' };

/** How much of a window is left, as a bar. */
export function UsageBar({ window, className }: { window: UsageWindow; className?: string }) {
  // The width and the spoken value share this one rounded number, while the colour follows what is
  // used: at 92.4 used the bar is 8% wide and has the critical colour.
  const left = remainingPercent(window);
  return (
    <div
      role="progressbar"
      aria-label={`${window.label}: ${left}% remaining`}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={left}
      className={cn('h-1.5 overflow-hidden rounded-full bg-muted', className)}
    >
      <div
        className={cn('h-full transition-[width]', BAR[usageTone(window.usedPercent)])}
        style={{ width: `${left}%` }}
      />
    </div>
  );
}

/**
 * The tone is taken from the unrounded use, so two windows can both read "10% left" in different
 * colours: 89.6 used is still a warning, 90 is critical.
 */
const Left = ({ window }: { window: UsageWindow }) => (
  <span className={cn('shrink-0 text-xs tabular-nums', TEXT[usageTone(window.usedPercent)])}>
    {remainingPercent(window)}% left
  </span>
);

export function UsageWindowMeter({ window }: { window: UsageWindow }) {
  // Worked out against the clock at each render. It doesn't count down by itself between renders,
  // and without a readable date the line is left out.
  const reset = resetLabel(window.resetsAt);
  return (
    <div>
      <div className="mb-1 flex items-baseline justify-between gap-3">
        <span className="truncate">{window.label}</span>
        <Left window={window} />
      </div>
      <UsageBar window={window} />
      {reset ? <p className="mt-1 text-faint text-xs">{reset}</p> : null}
    </div>
  );
}

/**
 * What the card's meter and the full panel both take. They hand `busy` and `onAuthorize` on to the
 * note, which uses them only when permission is needed.
 */
interface ReadingProps {
  /**
   * Undefined means that no reading has arrived, which differs from a reading whose status says
   * that there is none. The card's meter then draws nothing.
   */
  usage: AgentUsage | undefined;
  /** The owner is being asked to let this agent's login be read. */
  busy: boolean;
  onAuthorize: () => void;
}

/** What stands in for a plan where there is none to read. */
const PAID_BY: Readonly<Record<string, string>> = {
  opencode: 'Own provider keys',
  brimlet_code: 'Brimlet credits',
};

/** Why there are no bars, and the way to them where the owner only has to allow the reading. */
export function UsageUnavailableNote({
  usage,
  busy,
  onAuthorize,
  compact = false,
}: ReadingProps & { usage: AgentUsage; compact?: boolean }) {
  // Only this status gets a button. With any other, pressing for permission wouldn't be the way
  // forward, so the note is text alone.
  const asks = usage.status === 'needs_permission';
  const unsupported = usage.status === 'unsupported';
  if (compact) {
    // An unsupported agent that isn't in `PAID_BY` falls through to the general words, as does a
    // reading that is ok but has no windows. The compact form leaves out `usage.message`.
    if (!asks) {
      return (
        <p className="text-faint text-xs">{(unsupported && PAID_BY[usage.id]) || 'Usage unavailable'}</p>
      );
    }
    return (
      <Button variant="link" size="xs" className="-ml-2" onClick={onAuthorize} loading={busy}>
        Show usage
      </Button>
    );
  }
  // Used only when the reading brings no message of its own. A reading that needs permission and
  // has no message gets the second sentence, with the button below it.
  const reason = unsupported ? "This agent doesn't report plan limits." : "Usage isn't available right now.";
  return (
    <div className="space-y-2">
      <p className="text-muted-foreground">{usage.message || reason}</p>
      {asks ? (
        <Button variant="outline" size="xs" onClick={onAuthorize} loading={busy}>
          Show my usage
        </Button>
      ) : null}
    </div>
  );
}

/** The window that limits an agent first, small enough for its card. */
export function HeadlineUsageMeter({ usage, ...permission }: ReadingProps) {
  if (!usage) return null;
  // Null for a status other than ok and for an empty list of windows; both end in the compact
  // note.
  const window = headlineWindow(usage);
  if (!window) return <UsageUnavailableNote usage={usage} {...permission} compact />;
  // May be null; the filter below then drops it together with its separator, so the label stands
  // alone.
  const reset = resetLabel(window.resetsAt);
  return (
    <div>
      <div className="flex items-center gap-2">
        <UsageBar window={window} className="flex-1" />
        <Left window={window} />
      </div>
      <p className="mt-0.5 truncate text-faint text-xs">
        {[window.label, reset].filter(Boolean).join(' · ')}
      </p>
    </div>
  );
}

/**
 * Null hides the row. Credits that are turned off are mentioned only if there is a balance to
 * speak of; those turned on show the balance, or "On" without one.
 */
function creditWords({ enabled, balanceLabel }: NonNullable<AgentUsage['credits']>): string | null {
  if (!enabled) return balanceLabel ? 'Off' : null;
  return balanceLabel || 'On';
}

/** Everything that an agent says about its owner's plan. */
export function PlanUsagePanel({
  loading,
  onRefresh,
  ...reading
}: ReadingProps & { loading: boolean; onRefresh: () => void }) {
  // `reading` stays whole beside these two, because the note at the end takes all of it.
  const { usage, busy } = reading;
  const box = 'rounded-lg border bg-surface p-3.5';
  // The spinner is only for the first reading. Once there is one, it stays in view during a
  // refresh, and just the button shows the work.
  if (!usage) {
    return loading ? (
      <div className={box}>
        <Spinner label="Reading plan usage…" />
      </div>
    ) : null;
  }
  // Missing credits pass through as a falsy value and hide the row just as null does.
  const credits = usage.credits && creditWords(usage.credits);
  const observed = observedLabel(usage.observedAt);
  return (
    <section aria-label="Plan usage" className={cn(box, 'space-y-3')}>
      <header className="flex items-center gap-2">
        <h4 className="font-medium">Plan usage</h4>
        {usage.planLabel ? <span className="text-muted-foreground">{usage.planLabel}</span> : null}
        <RefreshButton
          size="xs"
          className="ml-auto"
          label="Check usage again"
          title="Check again"
          refreshing={busy || loading}
          disabled={busy || loading}
          onClick={onRefresh}
        />
      </header>
      {usage.status === 'ok' ? (
        <>
          <div className="grid gap-x-6 gap-y-3 sm:grid-cols-2 [&>:only-child]:col-span-full">
            {usage.windows.map((window) => (
              <UsageWindowMeter key={window.key} window={window} />
            ))}
          </div>
          {credits ? (
            <p className="flex justify-between">
              <span>Usage credits</span>
              <span className="text-muted-foreground">{credits}</span>
            </p>
          ) : null}
          {observed ? <p className="text-faint text-xs">{observed}</p> : null}
        </>
      ) : (
        <UsageUnavailableNote {...reading} usage={usage} />
      )}
    </section>
  );
}
