'use client';

import { useCallback } from 'react';
import {
  createProjectChannelResult,
  deleteProjectChannel,
  listProjectChannels,
  renameProjectChannel,
} from '@/src/actions/project-channels';
import { useCloudRead } from '@/src/actions/use-cloud-read';

/** A project's channels, and what can be done to them. Each change answers what went wrong, or null. */
export function useProjectChannels(projectId: string | null) {
  // Without a project the key is null. The non-null mark in the reader relies on nothing being
  // read then.
  const { data, loading, reload } = useCloudRead(projectId ? `channels ${projectId}` : null, () =>
    listProjectChannels(projectId!),
  );
  // Reads the list again only after a change that succeeded, and passes the outcome through
  // untouched, so that callers can build on it.
  const settle = useCallback(
    <T extends { error: string | null }>(outcome: T): T => {
      if (outcome.error === null) reload();
      return outcome;
    },
    [reload],
  );
  const id = projectId ?? '';
  return {
    channels: data?.data ?? [],
    error: data?.error ?? null,
    loading,
    reload,
    // Answers the whole outcome, not just the error, so the caller can get at the new channel too.
    // Renaming and removing answer only the error.
    create: async (name: string) => settle(await createProjectChannelResult(id, name)),
    rename: async (channelId: string, name: string) =>
      settle(await renameProjectChannel(id, channelId, name)).error,
    remove: async (channelId: string) => settle(await deleteProjectChannel(id, channelId)).error,
  };
}
