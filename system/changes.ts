import type { Change } from '@/common/daemon/change.pure';
import { pageChannels } from './page-channels';

/** Tells every window that something was written, so that it reads what it shows of that again. */
export function announceChange(change: Change | undefined): void {
  if (change) pageChannels().broadcast('quarn:changed', change);
}
