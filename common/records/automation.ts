import {
  anyRecord,
  id,
  maybe,
  number,
  openRecord,
  optional,
  optionalText,
  type Read,
  record,
  text,
  textOr,
} from './schema';

/** Works off what people write in chat apps. */
export const AiAutomation = record({
  id: id(),
  project_id: textOr(''),
  name: textOr(''),
  description: optional(text()),
  /** Which kind of agent takes the tasks; "computer" when absent. */
  category: optional(text()),
  status: textOr(''),
  image_url: text(),
  instructions_text: text(),
  created_at: textOr(''),
});

/** Credentials come masked. One that is sent back as it came stays as it is stored. */
const ChatWebhookConfig = openRecord({
  app_type: optionalText(),
  app_config: optional(anyRecord()),
});

export const ChatWebhookTrigger = record({
  id: id(),
  ai_automation_id: textOr(''),
  name: textOr(''),
  /** Only "chat_webhook" belongs to a chat app. */
  trigger_type: textOr(''),
  chat_webhook_config: maybe(ChatWebhookConfig),
  app_event_config: maybe(record({ trigger_config: anyRecord() })),
  /** What the chat app has to call. */
  webhook_url: text(),
  created_at: textOr(''),
});

/** A message that arrived, and what was made of it. */
export const TriggerEvent = record({
  id: id(),
  status: textOr(''),
  created_at: textOr(''),
  error_message: text(),
  evaluation_result: maybe(record({ reasoning: text(), confidence: number() })),
});

export type AiAutomation = Read<typeof AiAutomation>;
export type ChatWebhookConfig = Read<typeof ChatWebhookConfig>;
export type ChatWebhookTrigger = Read<typeof ChatWebhookTrigger>;
export type TriggerEvent = Read<typeof TriggerEvent>;
