'use client';

import { useEffect, useRef, useState } from 'react';
import { taskTitle } from '@/common/tasks/ai-agent-task';
import type { ThreadEntry } from '@/src/components/conversation/use-ai-task';
import { type ChatNotification, newsOfStatus } from './notifications.pure';

/** Notes down, newest first, what the tasks of a thread come to. What was so at the first look is no news. */
export function useChatNotifications(entries: readonly ThreadEntry[]) {
  const [notifications, setNotifications] = useState<readonly ChatNotification[]>([]);
  // Last status seen for each task id. As a ref it outlives renders, and writing to it causes
  // none.
  const known = useRef(new Map<string, string>());
  useEffect(() => {
    for (const { task, steps, artifacts } of entries) {
      const before = known.current.get(task.id);
      known.current.set(task.id, task.status);
      // A task met for the first time has no `before`, so it is only recorded. Going from
      // 'waiting_human' to 'completed' is news; the same status again is not, however often
      // `entries` changes.
      const news = before && before !== task.status ? newsOfStatus(task.status, taskTitle(task)) : null;
      if (!news) continue;
      const notification: ChatNotification = {
        ...news,
        id: crypto.randomUUID(),
        timestamp: new Date().toISOString(),
        read: false,
        meta: { stepCount: steps.length, artifactCount: artifacts.length },
      };
      // Several tasks may change in one pass, so each update builds on the one before it instead
      // of on the list of this render.
      setNotifications((others) => [notification, ...others]);
    }
  }, [entries]);
  return {
    notifications,
    markAllRead: () => setNotifications((all) => all.map((one) => ({ ...one, read: true }))),
    clear: () => setNotifications([]),
    dismiss: (id: string) => setNotifications((all) => all.filter((one) => one.id !== id)),
  };
}
