import { ChevronDown, ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from './cn';

/** Stands on what unfolds, and turns down while that is open. */
export const FoldMark = ({ open, className }: { open: boolean; className?: string }) => (
  <ChevronRight aria-hidden="true" className={cn('transition-transform', className, open && 'rotate-90')} />
);

/** The same at the end of what it stands on: it turns up. */
export const FoldArrow = ({ open, className }: { open: boolean; className?: string }) => (
  <ChevronDown aria-hidden="true" className={cn('transition-transform', className, open && 'rotate-180')} />
);

/** Stays in view of a folded `details` that is a "group". */
export const FoldSummary = ({ className, children }: { className?: string; children: ReactNode }) => (
  <summary className={cn('bm-focus flex w-fit list-none items-center gap-1 rounded-sm', className)}>
    <ChevronRight aria-hidden="true" className="size-3.5 transition-transform group-open:rotate-90" />
    {children}
  </summary>
);
