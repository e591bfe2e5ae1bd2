import { hudContentOf } from '@/common/records/voice-hud-content';
import { pageChannels } from '@/system/page-channels';
import { paramTextOr } from './params.pure';
import type { CapabilityModule, ShowOnHud } from './types';

/**
 * How an agent reaches the user through the voice assistant, which lives in the pages. Nothing here waits: an answer
 * that the user speaks comes to the agent with the conversation.
 */
export const voiceAgent = (showOnHud: ShowOnHud) =>
  ({
    async speakToUser(params) {
      const message = paramTextOr(params.message, '');
      if (!message) return refused('message is required');
      showOnHud({ type: 'message', text: message, source: 'agent' });
      pageChannels().broadcast('voice-agent:speak', { message });
      return done;
    },

    async askUser(params) {
      const question = paramTextOr(params.question, '');
      if (!question) return refused('question is required');
      showOnHud({ type: 'message', text: question, source: 'agent' });
      pageChannels().broadcast('voice-agent:ask', { question, context: paramTextOr(params.context, '') });
      return done;
    },

    /** For the assistant alone: nothing is shown or said. */
    async updateContext(params) {
      const context = paramTextOr(params.context, '');
      if (!context) return refused('context is required');
      pageChannels().broadcast('voice-agent:context', { context });
      return done;
    },

    async showOnHud(params) {
      const kind = paramTextOr(params.content_type ?? params.type, '');
      if (!kind) return refused('content_type is required');
      const content = hudContentOf(kind, params);
      if (!content) return refused(`Unknown content_type: ${kind}`);
      showOnHud(content);
      return done;
    },
  }) satisfies CapabilityModule;

const done = { success: true };
const refused = (error: string) => ({ success: false, error });
