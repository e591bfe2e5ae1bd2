import { useState } from 'react';
import type { RouteShot } from '@/common/apps/walkthrough';
import { useBusy } from '@/src/components/kit';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

/** Pictures of an app's pages, taken when somebody asks for them. */
export function usePhotographs<T extends { shots: RouteShot[] }>(path: string) {
  const call = useQuarnAction();
  const [taken, setTaken] = useState<T | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [busy, capture] = useBusy(async () => {
    setError(null);
    const reply = await call<T>({ path: `${path}/capture`, method: 'POST', body: {} });
    if (reply.ok) setTaken(reply.data);
    else setError(reply.error.message || 'The pages couldn’t be photographed. Try again.');
  });
  return { taken, error, busy, capture };
}
