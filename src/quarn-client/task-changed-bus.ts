import { quarnApi } from './desktop-api';

/** A task's id, "*" for all, nothing when it isn't known which. */
type Listener = (taskId?: string) => void;

const listeners = new Set<Listener>();
let unsubscribe: (() => void) | undefined;

/** Hears that a task changed: from the daemon, and from pages that changed one themselves. */
export function onTaskChanged(listener: Listener): () => void {
  listeners.add(listener);
  unsubscribe ??= quarnApi()?.onTasksChanged(({ taskId, parentTaskId }) => {
    announceTaskChanged(taskId);
    if (parentTaskId && parentTaskId !== taskId) announceTaskChanged(parentTaskId);
  });
  return () => {
    listeners.delete(listener);
    if (listeners.size > 0) return;
    unsubscribe?.();
    unsubscribe = undefined;
  };
}

export function announceTaskChanged(taskId?: string): void {
  for (const listener of [...listeners]) listener(taskId);
}
