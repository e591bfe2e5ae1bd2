import { getAiAutomationTriggers } from '@/src/actions/automations';
import { useCloudRead } from '@/src/actions/use-cloud-read';

/** The chat apps of an automation. Each automation has its own read, so that a slow one keeps none of the others waiting. */
export const useTriggers = (automationId: string) =>
  useCloudRead(
    `automations/${automationId}/triggers`,
    async () => {
      const triggers = await getAiAutomationTriggers(automationId);
      return triggers.filter((one) => one.trigger_type === 'chat_webhook');
    },
    { about: { kind: 'automations' } },
  );
