import { LoaderCircle } from 'lucide-react';
import { cn } from './cn';

/** Something is under way; `label` says what, beside the wheel. */
export function Spinner({
  label,
  percent,
  className,
}: {
  label?: string;
  /** How much of it is done: seen, and not read aloud at each step. */
  percent?: number;
  className?: string;
}) {
  return (
    <span
      role="status"
      className={cn('inline-flex items-center gap-2 text-muted-foreground text-sm', className)}
    >
      <LoaderCircle aria-hidden="true" className="size-4 animate-spin" />
      {label ?? <span className="sr-only">Loading</span>}
      {percent ? <span aria-live="off">{Math.round(percent)} %</span> : null}
    </span>
  );
}
