/*
 * Checks the pure helpers against the real catalogue of chat apps, so a newly added app is covered
 * too, and then with small samples for exact results.
 */
import { expect, test } from 'vitest';
import type { AiAgentTask } from '@/common/records/ai-agent-task';
import type { ChatWebhookTrigger, TriggerEvent } from '@/common/records/automation';
import { CHAT_APPS, chatAppOf } from '@/src/components/connections/chat-app-catalogue';
import {
  eventsWithoutTask,
  hasCredential,
  isChatAppComplete,
  newConfig,
  withCredential,
} from './chat-apps.pure';

test('credentials are found again where they were put', () => {
  for (const app of CHAT_APPS) {
    const values = Object.fromEntries(app.secretFields.map(({ key }) => [key, ` ${key}! `]));
    const trigger = { chat_webhook_config: newConfig(app, values) } as ChatWebhookTrigger;
    expect(app.secretFields.every(({ key }) => hasCredential(trigger, key))).toBe(true);
    // Expecting false for no values means that each app in the catalogue needs at least one
    // credential.
    expect([isChatAppComplete(app, values), isChatAppComplete(app, {})]).toEqual([true, false]);
  }
  // The blank token is dropped and the key is trimmed.
  const discord = newConfig(chatAppOf('discord')!, { public_key: ' ab ', bot_token: ' ' });
  expect(discord).toEqual({ app_type: 'discord', app_config: { public_key: 'ab' } });
  expect(withCredential(discord, 'bot_token', 't')).toEqual({ ...discord, bot_token: 't' });
});

test('the history lists events of which no task came', () => {
  // Event 0 has another status and event 2 has its task, so 1 and 3 remain.
  const events = ['matched', 'skipped', 'failed', 'failed'].map((status, i) => ({ id: `${i}`, status }));
  const tasks = [{ metadata: { trigger_event_id: '2' } }, { metadata: null }];
  const left = eventsWithoutTask(tasks as AiAgentTask[], events as TriggerEvent[]);
  expect(left.map(({ id }) => id)).toEqual(['1', '3']);
});
