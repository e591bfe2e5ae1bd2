import { AiAgentTask } from './ai-agent-task';
import { anyRecord, id, listIn, type Read, record, textOr, wordOf } from './schema';

export const VoiceMessage = record({
  role: wordOf('system', 'user', 'agent'),
  content: textOr(''),
  timestamp: textOr(''),
  metadata: anyRecord(),
});

/** A talk with the voice assistant, as the account keeps it, with the tasks that came of it. */
export const VoiceConversation = record({
  id: id(),
  status: textOr(''),
  created_at: textOr(''),
  messages: listIn(VoiceMessage),
  tasks: listIn(AiAgentTask),
});

export type VoiceMessage = Read<typeof VoiceMessage>;
export type VoiceConversation = Read<typeof VoiceConversation>;
