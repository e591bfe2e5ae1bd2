import type { Change } from '@/common/daemon/kinds';
import { pageChannels } from './page-channels';

type Hearer = (change: Change) => void;
const hearers = new Set<Hearer>();

/** Tells every window that something was written, so that it reads what it shows of that again. */
export function announceChange(...changes: readonly Change[]): void {
  for (const change of changes) {
    pageChannels().broadcast('quarn:changed', change);
    for (const hear of hearers) hear(change);
  }
}

/** For what this process itself has read, and works by. Returns the function that stops hearing. */
export function hearChanges(hearer: Hearer): () => void {
  hearers.add(hearer);
  return () => void hearers.delete(hearer);
}
