'use client';

import { usePathname, useRouter } from 'next/navigation';
import { useCallback } from 'react';
import { to } from '@/common/daemon/routes';
import { TaskDetail } from '@/common/records/project-task';
import { channelTaskHref, currentProjectChannelId, taskHref } from '@/src/components/common/page-links.pure';
import { usualChannel } from '@/src/components/conversation/usual-channel';
import { useBusyWith } from '@/src/components/kit';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

export interface OpenTask {
  taskId: string;
  channelId?: string | null;
  title?: string | null;
}

/** Leads to a task in its channel. A task that was filed straight onto the board gets one first. */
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

  const findChannel = useCallback(
    async (taskId: string): Promise<string | null> => {
      const path = to('/project-tasks/:taskId', { taskId });
      // Not every list that a task is opened from tells its channel.
      const { ok, data } = await call({ path, reads: TaskDetail });
      if (!ok) return null;
      if (data.channelId) return data.channelId;
      // Without one the task is shown on a page of its own.
      const channel = await usualChannel(projectId).catch(() => null);
      if (!channel) return null;
      await call({ path, method: 'PATCH', body: { channelId: channel.id } });
      return channel.id;
    },
    [projectId, call],
  );

  const openTask = useCallback(
    async ({ taskId, channelId, title }: OpenTask) => {
      const channel = channelId || (await during(taskId, findChannel(taskId)));
      onLeave?.();
      const href = channel
        ? channelTaskHref(projectId, channel, taskId, title)
        : taskHref({ id: taskId }, projectId);
      if (navigate) navigate(href);
      else router.push(href);
    },
    [projectId, router, findChannel, during, onLeave, navigate],
  );

  return { openTask, routing, currentChannel: currentProjectChannelId(path, projectId) };
}
