/*
 * Decides where in a webhook's configuration each credential lies, and picks the events that a
 * history has to show besides the tasks. Writing and looking up share one list of fixed keys:
 * those lie at the top level, all others under `app_config`. Nothing here changes its arguments.
 */
import type { AiAgentTask } from '@/common/records/ai-agent-task';
import type { ChatWebhookConfig, ChatWebhookTrigger, TriggerEvent } from '@/common/records/automation';
import type { ChatAppDefinition } from '@/src/components/connections/chat-app-catalogue';

/** Where the credentials of a chat app are kept, and what its history shows. */

const FIXED = ['bot_token', 'webhook_secret', 'verify_token'];

export function withCredential(config: ChatWebhookConfig, key: string, value: string): ChatWebhookConfig {
  // `bot_token` lands at the top level, `public_key` under `app_config`.
  if (FIXED.includes(key)) return { ...config, [key]: value };
  return { ...config, app_config: { ...config.app_config, [key]: value } };
}

export function hasCredential(
  { chat_webhook_config: config, app_event_config }: ChatWebhookTrigger,
  key: string,
): boolean {
  const fixed = FIXED.includes(key) && config?.[key];
  // Any of the three places will do, and an empty string counts as missing.
  return Boolean(config?.app_config?.[key] || app_event_config?.trigger_config?.[key] || fixed);
}

export const isChatAppComplete = (
  { allowSkipSecret, secretFields }: ChatAppDefinition,
  values: Readonly<Record<string, string>>,
): boolean => allowSkipSecret || secretFields.every(({ key, required }) => !required || values[key]?.trim());

export function newConfig(
  { slug, secretFields }: ChatAppDefinition,
  values: Readonly<Record<string, string>>,
): ChatWebhookConfig {
  return secretFields.reduce<ChatWebhookConfig>(
    (config, { key }) => {
      // Blank values are left out, so no empty credential is stored.
      const value = values[key]?.trim();
      return value ? withCredential(config, key, value) : config;
    },
    { app_type: slug },
  );
}

/** Events of which nothing came; the others are seen as their tasks. */
export function eventsWithoutTask(tasks: readonly AiAgentTask[], events: readonly TriggerEvent[]) {
  // Tasks without metadata add undefined, which matches no event's id.
  const taken = new Set(tasks.map(({ metadata }) => metadata?.trigger_event_id));
  return events.filter(({ id, status }) => ['skipped', 'failed'].includes(status) && !taken.has(id));
}
