import { ChevronDown, ChevronRight } from 'lucide-react';
import { cn } from './cn';

/** Stands on what unfolds, and turns down while that is open. */
export const FoldMark = ({ open, className }: { open: boolean; className?: string }) => (
  <ChevronRight aria-hidden="true" className={cn('transition-transform', className, open && 'rotate-90')} />
);

/** The same at the end of what it stands on: it turns up. */
export const FoldArrow = ({ open, className }: { open: boolean; className?: string }) => (
  <ChevronDown aria-hidden="true" className={cn('transition-transform', className, open && 'rotate-180')} />
);
