/*
 * Creates the `voice` actions by passing each export's name to `looks`.
 */
import { pageActions } from './page-actions';

const { looks } = pageActions('voice');

export const checkTalking = looks('checkTalking');
export const getVoiceConversation = looks('getVoiceConversation');
export const getVoiceConversations = looks('getVoiceConversations');
