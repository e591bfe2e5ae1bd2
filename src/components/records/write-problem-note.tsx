/*
 * Renders why a write wasn't saved: an error note for a reason, a status line for an approval
 * still awaited, and nothing when there is no problem.
 */
import { ShieldAlert } from 'lucide-react';
import { ErrorNote } from '@/src/components/kit';
import type { WriteProblem } from './use-write';

export function WriteProblemNote({ problem }: { problem: WriteProblem | null }) {
  if (!problem) return null;
  if ('reason' in problem) return <ErrorNote compact reason={problem.reason} className="text-xs" />;
  return (
    <p role="status" className="flex items-start gap-1.5 text-warning text-xs">
      <ShieldAlert aria-hidden="true" className="mt-px size-3.5 shrink-0" />
      <span className="min-w-0">{problem.awaiting}</span>
    </p>
  );
}
