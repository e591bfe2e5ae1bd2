import type { ReactNode } from 'react';
import { Button, useBusy } from '@/src/components/kit';

/** Says what doesn't happen while a workflow isn't active, and makes it so. */
export function InactiveNote({
  children,
  onActivate,
}: {
  children: ReactNode;
  onActivate: () => Promise<void>;
}) {
  const [busy, activate] = useBusy(onActivate);
  return (
    <div className="flex flex-wrap items-center justify-between gap-2 rounded-lg border p-3 text-sm">
      {children}
      <Button size="xs" loading={busy} onClick={() => void activate()}>
        Activate workflow
      </Button>
    </div>
  );
}
