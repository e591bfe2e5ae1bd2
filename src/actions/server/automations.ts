import { cloudRequest, segment } from './core-api';

/** Works off what people write in chat apps. */
export interface AiAutomation {
  id: string;
  project_id: string;
  name: string;
  description?: string | null;
  /** Which kind of agent takes the tasks; "computer" when absent. */
  category?: string | null;
  status: string;
  image_url?: string | null;
  instructions_text?: string | null;
}

/** Credentials come masked. One that is sent back as it came stays as it is stored. */
export interface ChatWebhookConfig {
  app_type?: string;
  bot_token?: string;
  webhook_secret?: string;
  verify_token?: string;
  app_config?: Record<string, string>;
}

export interface ChatWebhookTrigger {
  id: string;
  ai_automation_id: string;
  name: string;
  /** Only "chat_webhook" belongs to a chat app. */
  trigger_type: string;
  chat_webhook_config?: ChatWebhookConfig | null;
  app_event_config?: { trigger_config?: Record<string, unknown> } | null;
  /** What the chat app has to call. */
  webhook_url?: string;
}

export interface TriggerTask {
  id: string;
  name?: string | null;
  task: string;
  status: string;
  created_at: string;
  metadata?: { trigger_event_id?: string } | null;
}

export interface TriggerEvent {
  id: string;
  status: string;
  created_at: string;
  error_message?: string | null;
  evaluation_result?: { reasoning?: string; confidence?: number } | null;
}

const ROOT = '/v1/ai-automations';
const TRIGGERS = `${ROOT}/triggers`;
const one = (automationId: string) => `${ROOT}/${segment(automationId)}`;

export function getAiAutomationsByProjectId(projectId: string): Promise<AiAutomation[]> {
  return cloudRequest(ROOT, { query: { project_id: projectId } });
}

export function createAiAutomation(
  automation: Pick<AiAutomation, 'project_id' | 'name' | 'description' | 'category'>,
): Promise<AiAutomation> {
  return cloudRequest(ROOT, { method: 'POST', body: automation });
}

export function updateAiAutomation(
  automationId: string,
  changes: Partial<AiAutomation>,
): Promise<AiAutomation> {
  return cloudRequest(one(automationId), { method: 'PATCH', body: changes });
}

export function deleteAiAutomation(automationId: string): Promise<unknown> {
  return cloudRequest(one(automationId), { method: 'DELETE' });
}

export function getAiAutomationTriggers(automationId: string): Promise<ChatWebhookTrigger[]> {
  return cloudRequest(`${one(automationId)}/triggers`);
}

export function createAiAutomationTrigger(
  trigger: Pick<ChatWebhookTrigger, 'ai_automation_id' | 'name' | 'trigger_type' | 'chat_webhook_config'>,
): Promise<ChatWebhookTrigger> {
  return cloudRequest(TRIGGERS, { method: 'POST', body: trigger });
}

export function updateAiAutomationTrigger(
  triggerId: string,
  changes: Pick<ChatWebhookTrigger, 'chat_webhook_config'>,
): Promise<ChatWebhookTrigger> {
  return cloudRequest(`${TRIGGERS}/${segment(triggerId)}`, { method: 'PATCH', body: changes });
}

export function deleteAiAutomationTrigger(triggerId: string): Promise<unknown> {
  return cloudRequest(`${TRIGGERS}/${segment(triggerId)}`, { method: 'DELETE' });
}

export function getTriggerTasks(triggerId: string): Promise<TriggerTask[]> {
  return cloudRequest(`${TRIGGERS}/${segment(triggerId)}/tasks`);
}

export function getTriggerEvents(triggerId: string): Promise<TriggerEvent[]> {
  return cloudRequest(`${TRIGGERS}/${segment(triggerId)}/events`);
}
