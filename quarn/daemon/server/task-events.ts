import type { TaskChangedEvent } from '@/common/channels/quarn';
import { pageChannels } from '@/system/page-channels';
import { refreshConsoleFeed } from './local-work';

/**
 * Tells every window that a task or step changed, so that it reads it again before its next poll. Call it
 * once the write has landed, with the row that changed.
 */
export function emitTaskChanged(event: TaskChangedEvent): void {
  if (!event.taskId) return;
  refreshConsoleFeed();
  pageChannels().broadcast('quarn:tasks:changed', event);
}
