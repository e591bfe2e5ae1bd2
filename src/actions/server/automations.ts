/*
 * Manages automations, their triggers, and the tasks and events that belong to a trigger. Each
 * function makes one cloud request, and a failure rejects. An automation's triggers are listed
 * under its own path, but a trigger is created, changed and deleted under a path shared by the
 * triggers of all automations, so those calls need no automation id in the path.
 */
import { AiAgentTask } from '@/common/records/ai-agent-task';
import { AiAutomation, ChatWebhookTrigger, TriggerEvent } from '@/common/records/automation';
import { listOf } from '@/common/records/schema';
import { cloudRequest, pathSegment } from './core-api';

const ROOT = '/v1/ai-automations';
const TRIGGERS = `${ROOT}/triggers`;
/**
 * Escapes the id before it enters the path, so that its characters can't add a segment or a query.
 */
const one = (automationId: string) => `${ROOT}/${pathSegment(automationId)}`;

export function getAiAutomationsByProjectId(projectId: string): Promise<AiAutomation[]> {
  return cloudRequest(ROOT, { reads: listOf(AiAutomation), query: { project_id: projectId } });
}

/**
 * The type admits just these four fields; the id comes with the record that is returned.
 */
export function createAiAutomation(
  automation: Pick<AiAutomation, 'project_id' | 'name' | 'description' | 'category'>,
): Promise<AiAutomation> {
  return cloudRequest(ROOT, { reads: AiAutomation, method: 'POST', body: automation });
}

/**
 * Takes any part of the record, and what is left out of the changes isn't sent.
 */
export function updateAiAutomation(
  automationId: string,
  changes: Partial<AiAutomation>,
): Promise<AiAutomation> {
  return cloudRequest(one(automationId), { reads: AiAutomation, method: 'PATCH', body: changes });
}

export function deleteAiAutomation(automationId: string): Promise<unknown> {
  return cloudRequest(one(automationId), { method: 'DELETE' });
}

export function getAiAutomationTriggers(automationId: string): Promise<ChatWebhookTrigger[]> {
  return cloudRequest(`${one(automationId)}/triggers`, { reads: listOf(ChatWebhookTrigger) });
}

/**
 * The automation is named by ai_automation_id in the body, since the path doesn't say to which one
 * the trigger belongs.
 */
export function createAiAutomationTrigger(
  trigger: Pick<ChatWebhookTrigger, 'ai_automation_id' | 'name' | 'trigger_type' | 'chat_webhook_config'>,
): Promise<ChatWebhookTrigger> {
  return cloudRequest(TRIGGERS, { reads: ChatWebhookTrigger, method: 'POST', body: trigger });
}

/**
 * The type lets callers change the webhook's configuration alone. It goes out as one value, with
 * nothing merged into it here, so pass the configuration complete.
 */
export function updateAiAutomationTrigger(
  triggerId: string,
  changes: Pick<ChatWebhookTrigger, 'chat_webhook_config'>,
): Promise<ChatWebhookTrigger> {
  return cloudRequest(`${TRIGGERS}/${pathSegment(triggerId)}`, {
    reads: ChatWebhookTrigger,
    method: 'PATCH',
    body: changes,
  });
}

export function deleteAiAutomationTrigger(triggerId: string): Promise<unknown> {
  return cloudRequest(`${TRIGGERS}/${pathSegment(triggerId)}`, { method: 'DELETE' });
}

export function getTriggerTasks(triggerId: string): Promise<AiAgentTask[]> {
  return cloudRequest(`${TRIGGERS}/${pathSegment(triggerId)}/tasks`, { reads: listOf(AiAgentTask) });
}

export function getTriggerEvents(triggerId: string): Promise<TriggerEvent[]> {
  return cloudRequest(`${TRIGGERS}/${pathSegment(triggerId)}/events`, { reads: listOf(TriggerEvent) });
}
