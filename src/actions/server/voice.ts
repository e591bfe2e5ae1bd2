import type { AiAgentTask } from '@/common/tasks/ai-agent-task';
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

export interface NewVoiceConversation {
  project_id: string;
  sub_agent_id?: string;
  voice_agent_id: string;
  metadata: { device_id?: string; platform?: string };
  is_collab?: boolean;
  directory?: string;
}

const ROOT = '/v1/voice-conversations';
const one = (id: string) => `${ROOT}/${segment(id)}`;

export type CreatedConversation =
  | { success: true; data: VoiceConversation; error?: undefined }
  | { success: false; data?: undefined; error: string };

export async function createVoiceConversation(talk: NewVoiceConversation): Promise<CreatedConversation> {
  try {
    return { success: true, data: await cloudRequest(ROOT, { method: 'POST', body: talk }) };
  } catch (error) {
    return { success: false, error: (error as Error).message };
  }
}

export function getVoiceConversation(id: string): Promise<VoiceConversation> {
  return cloudRequest(one(id));
}

/** The newest first. */
export function getVoiceConversations(
  projectId: string,
  where: { is_collab?: boolean; directory?: string; limit?: number } = {},
): Promise<VoiceConversation[]> {
  return cloudRequest(ROOT, { query: { project_id: projectId, ...where } });
}

export function addVoiceMessage(id: string, message: Omit<VoiceMessage, 'timestamp'>): Promise<VoiceMessage> {
  return cloudRequest(`${one(id)}/messages`, { method: 'POST', body: message });
}

export function linkVoiceTask(id: string, taskId: string): Promise<unknown> {
  return cloudRequest(`${one(id)}/tasks`, { method: 'POST', body: { task_id: taskId } });
}
