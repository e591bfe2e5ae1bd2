'use client';

import {
  Brain,
  Check,
  FilePen,
  type LucideIcon,
  MessageCircleQuestion,
  Rocket,
  Search,
  Settings2,
  Square,
  SquareTerminal,
  X,
} from 'lucide-react';
import { useMemo } from 'react';
import type { ConversationStep } from '@/common/records/conversation';
import { elapsedLabel } from '@/common/text/duration.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { plural } from '@/common/text/title-case.pure';
import { useTick } from '@/src/components/common/use-tick';
import { InlineMarkdown } from '@/src/components/conversation/cards/card-kit';
import { Button, cn } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { type ActivityKind, activityFrom, activityText, stallText } from './activity.pure';
import { stalledFor } from './manager-rules.pure';
import type { SubtaskState } from './timeline.pure';

/**
 * Being a full Record, this stops compiling when ActivityKind gains a kind that has no icon here.
 */
const ICONS: Record<ActivityKind, LucideIcon> = {
  thinking: Brain,
  asking: MessageCircleQuestion,
  planning: Brain,
  reading: Search,
  running: SquareTerminal,
  writing: FilePen,
  configuring: Settings2,
  publishing: Rocket,
};

/** What an agent does at this moment, and for how long. */
export function TaskActivity({
  steps,
  spoke,
  onStop,
  stopLabel = 'Stop',
}: {
  steps: readonly ConversationStep[];
  spoke?: boolean;
  onStop?: () => unknown;
  stopLabel?: string;
}) {
  // Steps tell the cloud's time.
  const { data: clock } = useQuarnFetch('/clock');
  // Adds the cloud's lead to the local clock, or 0 until that is known. With a lead of 3000 ms, a
  // step opened 2 s ahead of the local clock shows as 1 s old; without the correction it would lie
  // in the future and show no time.
  const now = useTick(true) + (clock?.aheadMs ?? 0);
  // The ticking clock draws this component again and again; the memo keeps that from working
  // through the steps each time.
  const activity = useMemo(() => activityFrom(steps, spoke), [steps, spoke]);
  // Whoever waits for an answer is right to be silent.
  const silence = activity.kind === 'asking' ? null : stalledFor(steps, now);
  // If this is NaN or still ahead of now, the comparison `opened <= now` below is false and the
  // elapsed time is left out.
  const opened = readTime(activity.openedAt);
  const Icon = ICONS[activity.kind];
  // Silence outranks the activity: it replaces the words and turns both icon and text to the
  // warning colour, while the icon still tells the kind. The seconds and the count stand outside
  // the status element, so a screen reader isn't made to announce every tick.
  return (
    <div className="mt-1.5 flex min-h-7 min-w-0 items-center gap-2 text-sm">
      <Icon
        aria-hidden="true"
        strokeWidth={1.75}
        className={cn(
          'size-4 shrink-0 animate-brimlet-blink',
          silence ? 'text-warning' : activity.settled ? 'text-faint' : 'text-link',
        )}
      />
      <span role="status" className={cn('truncate', silence ? 'text-warning' : 'text-muted-foreground')}>
        {silence ? stallText(silence) : activityText(activity)}
      </span>
      {opened <= now ? (
        <span
          aria-live="off"
          title="How long the current step has been open"
          className="shrink-0 text-faint text-xs tabular-nums"
        >
          {elapsedLabel(now - opened)}
        </span>
      ) : null}
      {activity.done > 0 ? (
        <span
          aria-live="off"
          title={`${plural(activity.done, 'step')} done in this turn`}
          className="flex shrink-0 items-center gap-0.5 text-faint text-xs tabular-nums"
        >
          <Check aria-hidden="true" className="size-3 text-success" />
          {activity.done}
        </span>
      ) : null}
      {onStop ? (
        <Button variant="ghost" size="xs" title="Stop this work" onClick={onStop} className="ml-1">
          <Square aria-hidden="true" className="fill-current" />
          {stopLabel}
        </Button>
      ) : null}
    </div>
  );
}

/** How work ended that is over. */
export function ResultLine({ tone, text }: SubtaskState) {
  // Without text nothing is drawn, not even the mark of a failure.
  if (!text) return null;
  // Failed and stopped share the warning colour, but only failed gets a cross. Done gets a check
  // in muted text, and any other tone is muted text alone.
  const attention = tone === 'failed' || tone === 'stopped';
  return (
    <p className={cn('flex items-start gap-1.5', attention ? 'text-warning' : 'text-muted-foreground')}>
      {tone === 'done' ? (
        <Check aria-hidden="true" className="mt-0.5 size-3.5 shrink-0 text-success" />
      ) : null}
      {tone === 'failed' ? <X aria-hidden="true" className="mt-0.5 size-3.5 shrink-0" /> : null}
      <span className="min-w-0 break-words">
        <InlineMarkdown text={text} />
      </span>
    </p>
  );
}
