'use client';

import { catchError } from 'next/error';
import { cn, ErrorNote } from '@/src/components/kit';

/** A part of the frame. When it fails while it is drawn, the page and the other parts stay. */
export const FramePart = catchError(
  ({ name, className }: { name: string; className?: string }, { reset }) => (
    <ErrorNote className={cn('m-2', className)} reason={`${name} has stopped working.`} onRetry={reset} />
  ),
);
