'use client';

import { useCallback, useState } from 'react';
import { toast } from 'sonner';
import { useIsHere } from './use-is-here';

/** Why what was asked for here has failed. Whoever has left meanwhile hears of it in a notice, and reads it once back. */
export function useFailure() {
  const [failure, setFailure] = useState<string | null>(null);
  const isHere = useIsHere();
  const tell = useCallback(
    (reason: string | null) => {
      setFailure(reason);
      if (reason && !isHere()) toast.error(reason);
    },
    [isHere],
  );
  return [failure, tell] as const;
}
