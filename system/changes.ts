import type { Change } from '@/common/daemon/kinds';
import { pageChannels } from './page-channels';

/** Tells every window that something was written, so that it reads what it shows of that again. */
export function announceChange(...changes: readonly Change[]): void {
  for (const change of changes) pageChannels().broadcast('quarn:changed', change);
}
