'use client';

import { useEffect, useState } from 'react';
import { Spinner } from '@/src/components/kit/spinner';

const LONG_MS = 3500;

/**
 * Stands in place of a page until the cloud has said what belongs there. Whoever waits long learns why, and that
 * nothing is left to them to do.
 */
export function WaitingForCloud({ label }: { label?: string }) {
  const [long, setLong] = useState(false);
  useEffect(() => {
    const timer = setTimeout(setLong, LONG_MS, true);
    return () => clearTimeout(timer);
  }, []);
  return (
    <div className="flex flex-col items-center gap-3 text-center">
      {label || long ? <Spinner label={label ?? 'Connecting…'} className="text-base" /> : null}
      {long ? (
        <p className="max-w-xl text-muted-foreground text-sm">
          Brimlet’s cloud can’t be reached right now. Check your connection; Brimlet goes on trying.
        </p>
      ) : null}
    </div>
  );
}
