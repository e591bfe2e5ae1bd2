import type { AiAgentTask } from '@/common/records/ai-agent-task';
import { cloudRequest, segment } from './core-api';

/** Talks with the voice assistant, as the account keeps them. */

export interface VoiceMessage {
  role: 'user' | 'agent' | 'system';
  content: string;
  timestamp: string;
  metadata?: Record<string, unknown> | null;
}

export interface VoiceConversation {
  id: string;
  status: string;
  created_at: string;
  messages: VoiceMessage[];
  tasks: AiAgentTask[];
}

const ROOT = '/v1/voice-conversations';
const one = (id: string) => `${ROOT}/${segment(id)}`;

export function getVoiceConversation(id: string): Promise<VoiceConversation> {
  return cloudRequest(one(id));
}

/** Whether this computer has the key of the service that talks. */
export const checkTalking = async (): Promise<boolean> => Boolean(process.env.ELEVENLABS_API_KEY);

/** The newest first. */
export function getVoiceConversations(
  projectId: string,
  where: { is_collab?: boolean; directory?: string; limit?: number } = {},
): Promise<VoiceConversation[]> {
  return cloudRequest(ROOT, { query: { project_id: projectId, ...where } });
}
