import { listOf } from '@/common/records/schema';
import { VoiceConversation } from '@/common/records/voice-conversation';
import { cloudRequest, pathSegment } from './core-api';

/** Talks with the voice assistant, as the account keeps them. */

const ROOT = '/v1/voice-conversations';
const one = (id: string) => `${ROOT}/${pathSegment(id)}`;

export function getVoiceConversation(id: string): Promise<VoiceConversation> {
  return cloudRequest(one(id), { reads: VoiceConversation });
}

/** Whether this computer has the key of the service that talks. */
export const checkTalking = async (): Promise<boolean> => Boolean(process.env.ELEVENLABS_API_KEY);

/** The newest first. */
export function getVoiceConversations(
  projectId: string,
  where: { is_collab?: boolean; directory?: string; limit?: number } = {},
): Promise<VoiceConversation[]> {
  return cloudRequest(ROOT, { reads: listOf(VoiceConversation), query: { project_id: projectId, ...where } });
}
