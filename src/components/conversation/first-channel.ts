import { createProjectChannelResult, listProjectChannels } from '@/src/actions/project-channels';
import { DEFAULT_CHANNEL_NAME, fallbackChannel } from '@/src/components/common/page-links.pure';

/** Where new work is talked about. Only a project that is known to have no channel gets its first one. */
export async function findFirstChannel(projectId: string) {
  const channels = await listProjectChannels(projectId);
  if (channels.data === null) return channels;
  const first = fallbackChannel(channels.data);
  if (first) return { data: first, error: null };
  return createProjectChannelResult(projectId, DEFAULT_CHANNEL_NAME);
}
