import { useState } from 'react';
import type { RouteShot } from '@/common/apps/walkthrough';
import { useTry } from '@/src/components/kit';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

/** Pictures of an app's pages, taken when somebody asks for them. */
export function usePhotographs<T extends { shots: RouteShot[] }>(path: string) {
  const call = useQuarnAction();
  const [taken, setTaken] = useState<T | null>(null);
  const [busy, capture, error] = useTry(async () => {
    const reply = await call<T>({ path: `${path}/capture`, method: 'POST', body: {} });
    if (!reply.ok) return reply.error.message || 'The pages couldn’t be photographed. Try again.';
    setTaken(reply.data);
  });
  return { taken, error, busy, capture };
}
