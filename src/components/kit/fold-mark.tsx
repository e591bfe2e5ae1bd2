import { ChevronRight } from 'lucide-react';
import { cn } from './cn';

/** Stands on what unfolds, and turns down while that is open. */
export const FoldMark = ({ open, className }: { open: boolean; className?: string }) => (
  <ChevronRight aria-hidden="true" className={cn('transition-transform', className, open && 'rotate-90')} />
);
