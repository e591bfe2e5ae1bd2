import { pageActions } from './page-actions';
import type * as server from './server/voice';

export type { VoiceConversation, VoiceMessage } from './server/voice';

export const {
  createVoiceConversation,
  getVoiceConversation,
  getVoiceConversations,
  addVoiceMessage,
  linkVoiceTask,
} = pageActions<typeof server>('voice');
