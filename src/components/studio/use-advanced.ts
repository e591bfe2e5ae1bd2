'use client';

import { useRemembered } from '@/src/quarn-client/remembered';

const STORAGE = 'brimlet:studio-mode';

const modeOf = (stored: string | null) => (stored === 'advanced' ? 'advanced' : 'simple');

/** Whether the studio shows what only some people need. The browser remembers it. */
export function useAdvanced() {
  const [mode, choose] = useRemembered(STORAGE, modeOf);
  const change = (isAdvanced: boolean) => choose(isAdvanced ? 'advanced' : 'simple');
  return [mode === 'advanced', change] as const;
}
