'use client';

import { useCallback } from 'react';
import type { Channel } from '@/common/records/channel';
import { CloudError } from '@/src/actions/cloud-error';
import {
  createProjectChannelResult,
  deleteProjectChannel,
  listProjectChannels,
  renameProjectChannel,
} from '@/src/actions/project-channels';
import { sendOnce } from '@/src/actions/sent-once';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { stopPathOf } from '@/src/quarn-client/talk-place.pure';

/** No two channels of a project have one name. */
async function createChannel(projectId: string, name: string) {
  const sent = await sendOnce<Channel, Awaited<ReturnType<typeof createProjectChannelResult>>>(
    `${projectId} ${name}`,
    () => createProjectChannelResult(projectId, name),
    async () => (await listProjectChannels(projectId)).data?.find((channel) => channel.name === name),
  );
  return 'refusal' in sent ? sent.refusal : { data: sent.data, error: null };
}

/** A project's channels, and what can be done to them. Each change answers what went wrong, or null. */
export function useProjectChannels(projectId: string | null) {
  const { data, error, loading, reload } = useCloudRead(
    projectId ? `project-channels?project=${projectId}` : null,
    async () => {
      const answer = await listProjectChannels(projectId!);
      // Thrown, so that a failed refresh leaves the list as it stands.
      if (answer.error !== null) throw new CloudError(answer.error, answer.status);
      return answer.data;
    },
    { about: { kind: 'channels', of: { projectId } } },
  );
  const settle = useCallback(
    <T extends { error: string | null }>(outcome: T): T => {
      if (outcome.error === null) reload();
      return outcome;
    },
    [reload],
  );
  const id = projectId ?? '';
  return {
    channels: data ?? [],
    error: error?.message ?? null,
    loading,
    reload,
    create: async (name: string) => settle(await createChannel(id, name)),
    rename: async (channelId: string, name: string) =>
      settle(await renameProjectChannel(id, channelId, name)).error,
    async remove(channelId: string) {
      // Nobody could read what an agent still answers there, nor end it.
      await askDaemon({ path: stopPathOf({ channelId }), method: 'POST' });
      return settle(await deleteProjectChannel(id, channelId)).error;
    },
  };
}
