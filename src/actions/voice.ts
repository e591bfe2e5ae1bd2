import { pageActions } from './page-actions';
import type * as server from './server/voice';

export const { checkTalking, getVoiceConversation, getVoiceConversations } =
  pageActions<typeof server>('voice');
