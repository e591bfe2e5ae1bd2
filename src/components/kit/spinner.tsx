import { LoaderCircle } from 'lucide-react';
import { cn } from './cn';

/** Something is under way; `label` says what, beside the wheel. */
export function Spinner({ label, className }: { label?: string; className?: string }) {
  return (
    <span
      role="status"
      className={cn('inline-flex items-center gap-2 text-muted-foreground text-sm', className)}
    >
      <LoaderCircle aria-hidden="true" className="size-4 animate-spin" />
      {label ?? <span className="sr-only">Loading</span>}
    </span>
  );
}
