import type { CapabilityParams } from '@/common/bridge/bridge-types';
import type { VoiceHudContent } from '@/common/bridge/voice-hud-content';
import { pageChannels } from '@/system/page-channels';
import { textOr } from './params.pure';
import { showOnHud } from './platform/desktop-services';
import type { CapabilityModule } from './types';

/**
 * How an agent reaches the user through the voice assistant, which lives in the pages. Nothing here waits: an answer
 * that the user speaks comes to the agent with the conversation.
 */
export const voiceAgent = {
  async speakToUser(params) {
    const message = textOr(params.message, '');
    if (!message) return refused('message is required');
    showOnHud({ type: 'message', text: message, source: 'agent' });
    pageChannels().broadcast('voice-agent:speak', { message });
    return done;
  },

  async askUser(params) {
    const question = textOr(params.question, '');
    if (!question) return refused('question is required');
    showOnHud({ type: 'message', text: question, source: 'agent' });
    pageChannels().broadcast('voice-agent:ask', { question, context: textOr(params.context, '') });
    return done;
  },

  /** For the assistant alone: nothing is shown or said. */
  async updateContext(params) {
    const context = textOr(params.context, '');
    if (!context) return refused('context is required');
    pageChannels().broadcast('voice-agent:context', { context });
    return done;
  },

  async showOnHud(params) {
    const kind = textOr(params.content_type ?? params.type, '');
    if (!kind) return refused('content_type is required');
    const content = hudContent(kind, params);
    if (!content) return refused(`Unknown content_type: ${kind}`);
    showOnHud(content);
    return done;
  },
} satisfies CapabilityModule;

const done = { success: true };
const refused = (error: string) => ({ success: false, error });

/** The fields come in the spelling of the tools, and as whatever the agent wrote. */
function hudContent(kind: string, params: CapabilityParams): VoiceHudContent | undefined {
  const text = (name: string) => textOr(params[name], undefined);
  switch (kind) {
    case 'task_progress':
      return {
        type: kind,
        taskName: text('task_name') ?? 'Task',
        currentStep: Number(params.current_step) || 0,
        totalSteps: Number(params.total_steps) || 0,
        stepDescription: text('step_description') ?? '',
        status: text('status') ?? 'in_progress',
      } as VoiceHudContent;
    case 'step_result':
      return {
        type: kind,
        stepName: text('step_name') ?? 'Step',
        status: params.status === 'failed' ? 'failed' : 'completed',
        resultText: text('result_text') ?? '',
        screenshotUrl: text('screenshot_url'),
        stepType: text('step_type'),
        description: text('description'),
        metadata: params.metadata as Record<string, unknown> | undefined,
        stepResults: params.step_results,
        errorMessage: text('error_message'),
      };
    case 'artifact':
      return {
        type: kind,
        artifactType: text('artifact_type') ?? 'text',
        title: text('title') ?? 'Artifact',
        content: text('content') ?? '',
        imageUrl: text('image_url'),
        url: text('url'),
        mimeType: text('mime_type'),
      } as VoiceHudContent;
    case 'message':
      return {
        type: kind,
        text: text('text') ?? text('message') ?? '',
        source: text('source') ?? 'system',
      } as VoiceHudContent;
    case 'clear':
      return { type: kind };
  }
}
