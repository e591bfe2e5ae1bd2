import type { ReactNode } from 'react';
import { cn } from '@/src/components/kit';

/** A name and its value at the two ends of a line; the sum of the lines above it stands out. */
export function DetailRow({
  label,
  value,
  strong = false,
}: {
  label: string;
  value: ReactNode;
  strong?: boolean;
}) {
  return (
    <div className={cn('flex justify-between gap-6 py-1', strong && 'mt-1 border-t pt-2 font-semibold')}>
      <dt className={strong ? '' : 'text-muted-foreground'}>{label}</dt>
      <dd className="min-w-0 whitespace-pre-line break-words text-right tabular-nums">{value}</dd>
    </div>
  );
}
