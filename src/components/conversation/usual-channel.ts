import type { Channel } from '@/common/records/channel';
import { createProjectChannelResult, listProjectChannels } from '@/src/actions/project-channels';
import { DEFAULT_CHANNEL_NAME, fallbackChannel } from '@/src/components/common/page-links.pure';

/** Where a project's team is asked when no channel was chosen; made where there is none. Fails with the reason. */
export async function usualChannel(projectId: string): Promise<Channel> {
  const { data: channels, error } = await listProjectChannels(projectId);
  // A list that can't be read isn't an empty one: another channel would be made each time.
  if (!channels) throw new Error(error);
  const known = fallbackChannel(channels);
  if (known) return known;
  const made = await createProjectChannelResult(projectId, DEFAULT_CHANNEL_NAME);
  if (!made.data) throw new Error(made.error);
  return made.data;
}
