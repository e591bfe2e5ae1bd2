import { useState } from 'react';
import type { RouteShot } from '@/common/apps/walkthrough';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

/** Pictures of an app's pages, taken when somebody asks for them. */
export function usePhotographs<T extends { shots: RouteShot[] }>(path: string) {
  const call = useQuarnAction();
  const [taken, setTaken] = useState<T | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [busy, setBusy] = useState(false);
  const capture = async () => {
    setBusy(true);
    setError(null);
    const reply = await call<T>({ path: `${path}/capture`, method: 'POST', body: {} });
    setBusy(false);
    if (reply.ok) setTaken(reply.data);
    else setError(reply.error.message || 'The pages couldn’t be photographed. Try again.');
  };
  return { taken, error, busy, capture };
}
