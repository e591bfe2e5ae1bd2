/*
 * Turns one DeckGuidance into a status card. The mode picks the icon and colours from a table, the
 * text fields fill the card, and the counts become one line of facts. The card keeps no state, so
 * it changes only when the caller renders it again. Its button needs a label from the guidance and
 * a handler from the caller; with either one missing the card is for reading only.
 */
import { ArrowRight, Check, CircleAlert, CloudOff, Hourglass } from 'lucide-react';
import { plural } from '@/common/text/title-case.pure';
import type { DeckGuidance } from '@/src/components/console/guidance.pure';
import { Button, cn } from '@/src/components/kit';
import type { Variant } from './marks';

/**
 * FlowGuidance takes its entry apart right after the lookup, with no fallback, so a mode without
 * an entry here would throw.
 */
const LOOK = {
  act: { icon: CircleAlert, tile: 'bg-(--bm-warning-dot)/15 text-warning', eyebrow: 'text-warning' },
  offline: { icon: CloudOff, tile: 'bg-(--bm-warning-dot)/15 text-warning', eyebrow: 'text-warning' },
  wait: { icon: Hourglass, tile: 'bg-primary-soft text-link', eyebrow: 'text-faint' },
  ok: { icon: Check, tile: 'bg-(--bm-success-dot)/14 text-success', eyebrow: 'text-faint' },
};

/**
 * A part that doesn't apply is false and gets filtered out, so no separator is left behind. Mode
 * 'act' with no apps, no tasks and 3 of 5 steps gives "Daemon synced · 3/5 steps done".
 */
function facts({ mode, localApps, taskCount, subtaskDone, subtaskTotal }: DeckGuidance): string {
  return [
    mode === 'offline' ? 'Daemon unavailable' : 'Daemon synced',
    localApps > 0 && `${plural(localApps, 'app')} live`,
    taskCount > 0 && plural(taskCount, 'active task'),
    subtaskTotal > 0 && `${subtaskDone}/${subtaskTotal} steps done`,
  ]
    .filter(Boolean)
    .join(' · ');
}

/** The status card on top of the command center. */
export function FlowGuidance({
  guidance,
  variant = 'notch',
  onAction,
}: {
  guidance: DeckGuidance;
  variant?: Variant;
  onAction?: () => void;
}) {
  // The icon needs a capital letter, because JSX takes a lowercase name for an HTML tag.
  const { icon: Icon, tile, eyebrow } = LOOK[guidance.mode];
  return (
    <div
      role="status"
      // The main window tells its news wherever one is.
      aria-live={variant === 'deck' ? 'polite' : 'off'}
      className="flex items-start gap-3.5 rounded-lg border bg-surface p-4"
    >
      <span className={cn('grid size-9 shrink-0 place-items-center rounded-md', tile)}>
        <Icon aria-hidden="true" className="size-4.5" />
      </span>
      <div className="min-w-0 flex-1">
        <p className={cn('font-medium text-xs', eyebrow)}>{guidance.eyebrow}</p>
        <p className={cn('mt-0.5 truncate font-semibold', variant === 'deck' ? 'text-lg' : 'text-base')}>
          {guidance.title}
        </p>
        {guidance.detail ? (
          <p className="mt-0.5 line-clamp-2 text-muted-foreground">{guidance.detail}</p>
        ) : null}
        <p aria-live="off" className="mt-2 text-faint text-xs">
          {facts(guidance)}
        </p>
      </div>
      {guidance.actionLabel && onAction ? (
        <Button size="sm" variant={guidance.mode === 'act' ? 'default' : 'outline'} onClick={onAction}>
          {guidance.actionLabel} <ArrowRight />
        </Button>
      ) : null}
    </div>
  );
}
