/*
 * Shows a line of feedback whose `kind` sets its colours, icon and ARIA role together.
 */
import { CircleAlert, CircleCheck } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '@/src/components/kit';

/**
 * The keys are also the allowed kinds, through `keyof typeof`.
 */
const LOOK = {
  ok: 'border-success/30 bg-success/8 text-success',
  warn: 'border-warning/30 bg-warning/8 text-warning',
  error: 'border-danger/30 bg-danger/8 text-danger',
};

/** How something went, in a line of its own. */
export function DesignNotice({ kind, children }: { kind: keyof typeof LOOK; children: ReactNode }) {
  // A warning shares its icon with an error, but only an error gets the `alert` role.
  const Icon = kind === 'ok' ? CircleCheck : CircleAlert;
  return (
    <p
      role={kind === 'error' ? 'alert' : 'status'}
      className={cn('flex gap-2 rounded-md border px-3 py-2 text-sm', LOOK[kind])}
    >
      <Icon aria-hidden="true" className="mt-0.5 size-4 shrink-0" />
      <span className="min-w-0 break-words">{children}</span>
    </p>
  );
}
