'use client';

import { useCallback, useState } from 'react';
import { toast } from 'sonner';
import { useIsHere } from './use-is-here';

/**
 * Why what was asked for here has failed. Whoever has left meanwhile hears of it in a notice, and reads it once back. There the
 * reason alone would say nothing, so that `about` stands above it.
 */
export function useFailure(about: string) {
  const [failure, setFailure] = useState<string | null>(null);
  const isHere = useIsHere();
  const tell = useCallback(
    (reason: string | null) => {
      setFailure(reason);
      if (reason && !isHere()) toast.error(about, { description: reason });
    },
    [about, isHere],
  );
  return [failure, tell] as const;
}
