'use client';

import { usePathname, useRouter } from 'next/navigation';
import { useCallback } from 'react';
import { to } from '@/common/daemon/routes';
import { TaskDetail } from '@/common/records/project-task';
import {
  aiTaskHref,
  channelTaskHref,
  currentProjectChannelId,
  taskHref,
} from '@/src/components/common/page-links.pure';
import { usualChannel } from '@/src/components/conversation/usual-channel';
import { useBusyWith } from '@/src/components/kit';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

export interface OpenTask {
  taskId: string;
  channelId?: string | null;
  title?: string | null;
}

/**
 * Leads to a task in its channel. A task that was filed straight onto the board gets one first; one that the project doesn't
 * know is an AI task, which has its own page.
 */
export function useOpenTask(
  projectId: string,
  onLeave?: () => void,
  /** Goes there some other way: a small window leads to the main one. */
  navigate?: (href: string) => void,
) {
  const router = useRouter();
  const path = usePathname();
  const call = useQuarnAction();
  const [routing, during] = useBusyWith();

  const findPage = useCallback(
    async ({ taskId, channelId, title }: OpenTask): Promise<string> => {
      const inChannel = (id: string) => channelTaskHref(projectId, id, taskId, title);
      if (channelId) return inChannel(channelId);
      const path = to('/project-tasks/:taskId', { taskId });
      // Not every list that a task is opened from tells its channel.
      const { ok, status, data } = await call({ path, reads: TaskDetail });
      if (status === 404) return aiTaskHref(taskId);
      if (ok && data.channelId) return inChannel(data.channelId);
      // Without one the task is shown on a page of its own.
      const channel = ok ? await usualChannel(projectId).catch(() => null) : null;
      if (!channel) return taskHref({ id: taskId }, projectId);
      await call({ path, method: 'PATCH', body: { channelId: channel.id } });
      return inChannel(channel.id);
    },
    [projectId, call],
  );

  const openTask = useCallback(
    async (task: OpenTask) => {
      const href = await during(task.taskId, findPage(task));
      onLeave?.();
      if (navigate) navigate(href);
      else router.push(href);
    },
    [router, findPage, during, onLeave, navigate],
  );

  return { openTask, routing, currentChannel: currentProjectChannelId(path, projectId) };
}
