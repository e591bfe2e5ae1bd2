/*
 * Shows the reason for a failure in one of two shapes: a small line for use under a field, or a
 * framed box that can carry a Retry button. Both have the role `alert`, so screen readers speak up
 * when one appears.
 */
import { CircleAlert, RotateCw } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from './cn';

/** Says what went wrong and, where trying again can help, offers that. */
export function ErrorNote({
  reason,
  onRetry,
  compact = false,
  className,
}: {
  reason: ReactNode;
  /**
   * Only the framed box draws the button for it; with `compact` it has no effect.
   */
  onRetry?: () => void;
  compact?: boolean;
  className?: string;
}) {
  // In both shapes `min-w-0` lets the text become narrower than its longest word, so that
  // `break-words` can break a long path or id instead of widening the row.
  if (compact) {
    return (
      <p role="alert" className={cn('flex items-start gap-1 text-2xs text-danger', className)}>
        <CircleAlert aria-hidden="true" className="mt-px size-3 shrink-0" />
        <span className="min-w-0 break-words">{reason}</span>
      </p>
    );
  }
  return (
    <div
      role="alert"
      className={cn(
        'flex items-start gap-2.5 rounded-md border border-danger/35 bg-danger/7 px-3 py-2.5 text-sm',
        className,
      )}
    >
      <CircleAlert aria-hidden="true" className="mt-px size-4 shrink-0 text-danger" />
      <span className="min-w-0 flex-1 break-words text-foreground">{reason}</span>
      {onRetry ? (
        <button
          type="button"
          onClick={onRetry}
          className="-my-0.5 bm-focus inline-flex h-6 shrink-0 items-center gap-1 rounded-full bg-danger/12 px-2.5 font-medium text-danger text-xs hover:bg-danger/20"
        >
          <RotateCw aria-hidden="true" className="size-3" />
          Retry
        </button>
      ) : null}
    </div>
  );
}
