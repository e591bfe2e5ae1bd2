/*
 * Runs `take` when `capture` is called and keeps the pictures it brought. They live in the
 * component's state, so they are gone once it unmounts.
 */
import { useState } from 'react';
import type { RouteShot } from '@/common/apps/walkthrough';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { useTry } from '@/src/components/kit';

/** Pictures of an app's pages, taken when somebody asks for them. */
export function usePhotographs<T extends { shots: RouteShot[] }>(take: () => Promise<ApiFetchResult<T>>) {
  const [taken, setTaken] = useState<T | null>(null);
  const [busy, capture, error] = useTry('Pictures of the pages', async () => {
    const reply = await take();
    // Returns before `setTaken`, so a failed try leaves the earlier pictures in place.
    if (!reply.ok) return reply.error.message || 'The pages couldn’t be photographed. Try again.';
    setTaken(reply.data);
  });
  return { taken, error, busy, capture };
}
