'use client';

import { usePathname, useRouter } from 'next/navigation';
import { useCallback, useState } from 'react';
import { createProjectChannelResult, listProjectChannels } from '@/src/actions/project-channels';
import {
  channelTaskHref,
  currentProjectChannelId,
  DEFAULT_CHANNEL_NAME,
  fallbackChannel,
  projectHref,
} from '@/src/components/common/page-links.pure';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

export interface OpenTask {
  taskId: string;
  channelId?: string | null;
  title?: string | null;
}

/** Leads to a task in its channel. A task that was filed straight onto the board gets one first. */
export function useOpenTask(projectId: string, onLeave?: () => void) {
  const router = useRouter();
  const path = usePathname();
  const call = useQuarnAction();
  // The id of the task whose channel is still being looked for, or null. A task that comes with
  // its channel never sets it.
  const [routing, setRouting] = useState<string | null>(null);

  const openTask = useCallback(
    async ({ taskId, channelId, title }: OpenTask) => {
      // With a known channel no request is needed, so the page changes at once.
      if (channelId) {
        onLeave?.();
        return router.push(channelTaskHref(projectId, channelId, taskId, title));
      }
      setRouting(taskId);
      const channels = (await listProjectChannels(projectId)).data ?? [];
      // A channel that exists is preferred. A new one under the default name is created only if
      // fallbackChannel finds none.
      const channel =
        fallbackChannel(channels) ?? (await createProjectChannelResult(projectId, DEFAULT_CHANNEL_NAME)).data;
      // The task is filed in the channel before the page changes, and the request is awaited, so
      // that the channel's page isn't opened ahead of it.
      if (channel) {
        const body = { channelId: channel.id };
        await call({ path: `/project-tasks/${encodeURIComponent(taskId)}`, method: 'PATCH', body });
      }
      setRouting(null);
      // Runs just before the page changes, as on the short path above, so the caller can close
      // what it has open.
      onLeave?.();
      // If no channel could be had, the task's own page in the project is opened instead.
      router.push(
        channel
          ? channelTaskHref(projectId, channel.id, taskId, title)
          : projectHref(projectId, `tasks/${encodeURIComponent(taskId)}`),
      );
    },
    [projectId, router, call, onLeave],
  );

  return { openTask, routing, currentChannel: currentProjectChannelId(path, projectId) };
}
