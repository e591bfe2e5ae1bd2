/*
 * Draws one of five states as a dot or as a dot with words, and a tone as a pill. A status picks
 * its classes from two tables, one for the dot and one for the text; both are typed by Status, so
 * a new state doesn't compile until each has an entry. InlineStatus builds on StatusDot, while the
 * pill stands apart and takes its colour from the caller's tone.
 */
import type { LucideIcon } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { cn } from './cn';

export type Status = 'idle' | 'working' | 'waiting' | 'success' | 'failed';

const DOT: Record<Status, string> = {
  idle: 'bg-(--bm-text-tertiary)',
  working: 'bg-(--bm-blue) animate-brimlet-blink',
  waiting: 'bg-(--bm-warning-dot)',
  success: 'bg-(--bm-success-dot)',
  failed: 'bg-(--bm-danger-dot)',
};

/**
 * idle and working look the same here; only their dots differ.
 */
const TEXT: Record<Status, string> = {
  idle: 'text-muted-foreground',
  working: 'text-muted-foreground',
  waiting: 'text-warning',
  success: 'text-success',
  failed: 'text-danger',
};

/**
 * Hidden from screen readers, so the state must also stand in words beside it. A width or height
 * in style replaces size.
 */
export function StatusDot({
  status,
  size = 8,
  className,
  style,
  ...rest
}: ComponentProps<'span'> & { status: Status; size?: number }) {
  return (
    <span
      aria-hidden="true"
      data-status={status}
      className={cn('inline-block shrink-0 rounded-full', DOT[status], className)}
      style={{ width: size, height: size, ...style }}
      {...rest}
    />
  );
}

export function InlineStatus({
  status,
  label,
  detail,
  live = false,
  className,
  ...rest
}: Omit<ComponentProps<'div'>, 'children'> & {
  status: Status;
  label: ReactNode;
  /**
   * Anything falsy, such as '' or 0, leaves out the middle dot as well.
   */
  detail?: ReactNode;
  /** Announces changes to people who listen to the page. */
  live?: boolean;
}) {
  // The live attributes come before the spread, so a role from the caller wins over them.
  return (
    <div
      {...(live ? { role: 'status', 'aria-live': 'polite' as const } : {})}
      className={cn('flex min-w-0 items-center gap-2 text-sm', TEXT[status], className)}
      {...rest}
    >
      <StatusDot status={status} />
      <span className="truncate">
        <span>{label}</span>
        {detail ? (
          <span data-slot="detail">
            <span className="mx-1 text-faint">{' · '}</span>
            <span className="text-muted-foreground">{detail}</span>
          </span>
        ) : null}
      </span>
    </div>
  );
}

const PILL = {
  neutral: 'bg-muted text-muted-foreground',
  accent: 'bg-primary-soft text-link',
  success: 'bg-(--bm-success-dot)/14 text-success',
  warning: 'bg-(--bm-warning-dot)/16 text-warning',
  danger: 'bg-(--bm-danger-dot)/13 text-danger',
};

export type Tone = keyof typeof PILL;

/** One word of state on a soft ground of its meaning's colour. */
export function StatusPill({
  icon: Icon,
  label,
  tone = 'neutral',
  className,
  ...rest
}: Omit<ComponentProps<'span'>, 'children'> & { icon?: LucideIcon; label: ReactNode; tone?: Tone }) {
  return (
    <span
      className={cn(
        'inline-flex h-5 shrink-0 items-center gap-1 whitespace-nowrap rounded-full px-2 font-medium text-2xs',
        PILL[tone],
        className,
      )}
      {...rest}
    >
      {Icon ? <Icon aria-hidden="true" className="size-3" /> : null}
      {label}
    </span>
  );
}
