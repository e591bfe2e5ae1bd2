'use client';

import { useCallback, useEffect, useState } from 'react';
import { useRetry } from '@/src/quarn-client/shared-read';

/**
 * Reads whenever `read` changes; null reads nothing. Of several reads under way only the latest counts. No answer is a
 * failure.
 */
export function useUsageRead<T>(read: (() => Promise<T | null>) | null) {
  const [state, setState] = useState<{ data: T | null; loading: boolean; failed: boolean }>({
    data: null,
    loading: true,
    failed: false,
  });
  const [again, setAgain] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a retry is the same read once more
  useEffect(() => {
    if (!read) return;
    let latest = true;
    // What went wrong stays on screen until the new answer tells.
    setState((before) => ({ ...before, loading: !before.failed }));
    read()
      .catch(() => null)
      .then((data) => latest && setState({ data, loading: false, failed: data === null }));
    return () => {
      latest = false;
    };
  }, [read, again]);
  const retry = useCallback(() => setAgain((count) => count + 1), []);
  useRetry(state.failed, retry);
  return { ...state, retry };
}
