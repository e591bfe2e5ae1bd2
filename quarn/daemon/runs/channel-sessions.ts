import { recordOf } from '@/common/daemon/json.pure';
import { dictionary, id, type Read, readAs, record, textOr } from '@/common/records/schema';
import { brimletFile } from '@/system/home-paths';
import { readJsonFile, updateJsonFile } from '@/system/json-file';
import { conversationSessionKey } from './run-identity.pure';

/**
 * In which session each agent goes on in a project channel. The cloud keeps that of conversations; a channel has no such
 * record, so this computer keeps it, also for the next start.
 */
const ChannelSession = record({
  id: id(),
  /** The latest message it was given. */
  heard: textOr(''),
});
type ChannelSession = Read<typeof ChannelSession>;

/** By teammate and tool: two teammates on one tool never read each other's context. */
const OfChannel = dictionary(ChannelSession);

const file = () => brimletFile('channel-sessions.json');

export async function channelResumeSession(
  channelId: string,
  agentId: string,
  role?: string,
): Promise<ChannelSession | undefined> {
  const own = readAs(OfChannel, recordOf(await readJsonFile(file()))[channelId]);
  return own?.[conversationSessionKey(agentId, role)];
}

export const keepChannelSession = (
  channelId: string,
  agentId: string,
  role: string | undefined,
  session: ChannelSession,
) =>
  updateJsonFile(file(), (stored) => {
    const all = recordOf(stored);
    const own = { ...recordOf(all[channelId]), [conversationSessionKey(agentId, role)]: session };
    return { ...all, [channelId]: own };
  });
