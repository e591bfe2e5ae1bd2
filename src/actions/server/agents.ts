/*
 * Passes calls about employee agents and sub agents on to the cloud. The employee functions let a
 * failed request reject, and most of their answers come back as unknown, so callers must check the
 * shape themselves. The sub agent functions go through attempt, which turns a failure into a
 * value, so their callers test success instead of catching. Nothing is kept between calls.
 */
import { AiAgentTask } from '@/common/records/ai-agent-task';
import { SubAgentCopy } from '@/common/records/hosted-agent';
import { listOf } from '@/common/records/schema';
import { thrownInWords } from '@/common/text/error-message.pure';
import { cloudRequest, pathSegment } from './core-api';

type Fields = Record<string, unknown>;

const EMPLOYEES = '/employee-ai-agents';
/**
 * Escapes the id, so that a slash or question mark in it can't change which path is asked.
 */
const employee = (id: string) => `${EMPLOYEES}/${pathSegment(id)}`;

export function createEmployeeAiAgent(agent: Fields): Promise<unknown> {
  return cloudRequest(EMPLOYEES, { method: 'POST', body: agent });
}

/**
 * The query key is projectId here, but project_id for the sub agents below; the two are not
 * interchangeable.
 */
export function listEmployeeAiAgents(projectId: string): Promise<unknown> {
  return cloudRequest(EMPLOYEES, { query: { projectId } });
}

export function getEmployeeAiAgent(agentId: string): Promise<unknown> {
  return cloudRequest(employee(agentId));
}

export function updateEmployeeAiAgent(agentId: string, changes: Fields): Promise<unknown> {
  return cloudRequest(employee(agentId), { method: 'PATCH', body: changes });
}

export function deleteEmployeeAiAgent(agentId: string): Promise<unknown> {
  return cloudRequest(employee(agentId), { method: 'DELETE' });
}

/**
 * The agent's id picks the path and also stays in the body, because the message is sent whole. The
 * answer is read as a task, unlike those of the other employee functions.
 */
export function sendEmployeeAiAgentMessage(
  message: Fields & { employee_ai_agent_id: string },
): Promise<AiAgentTask> {
  return cloudRequest(`${employee(message.employee_ai_agent_id)}/message`, {
    reads: AiAgentTask,
    method: 'POST',
    body: message,
  });
}

export function getEmployeeAiAgentEnvs(agentId: string): Promise<unknown> {
  return cloudRequest(`${employee(agentId)}/envs`);
}

export function saveEmployeeAiAgentEnv(agentId: string, env: Fields): Promise<unknown> {
  return cloudRequest(`${employee(agentId)}/envs`, { method: 'POST', body: env });
}

/**
 * The key becomes a part of the path and is escaped like an id.
 */
export function deleteEmployeeAiAgentEnv(agentId: string, envKey: string): Promise<unknown> {
  return cloudRequest(`${employee(agentId)}/envs/${pathSegment(envKey)}`, { method: 'DELETE' });
}

export function createEmployeeAiAgentTask(agentId: string, task: Fields): Promise<unknown> {
  return cloudRequest(`${employee(agentId)}/tasks`, { method: 'POST', body: task });
}

/**
 * Testing success tells the compiler which of data and error is there.
 */
export type SubAgentResult<T> = { success: true; data: T } | { success: false; error: string };

const SUB_AGENTS = '/v1/sub-agents';

/**
 * Takes a function and not a promise, so that an error thrown while the request is being built is
 * caught as well. It doesn't reject for a failed request: the error comes back in words, without
 * its status.
 */
async function attempt<T>(request: () => Promise<T>): Promise<SubAgentResult<T>> {
  try {
    return { success: true, data: await request() };
  } catch (error) {
    return { success: false, error: thrownInWords(error) };
  }
}

export function createCoreApiSubAgent(agent: Fields) {
  return attempt(() => cloudRequest(SUB_AGENTS, { reads: SubAgentCopy, method: 'POST', body: agent }));
}

export function updateCoreApiSubAgent(id: string, changes: Fields) {
  return attempt(() =>
    cloudRequest(`${SUB_AGENTS}/${pathSegment(id)}`, { reads: SubAgentCopy, method: 'PATCH', body: changes }),
  );
}

/**
 * Drops the data of a successful answer, so callers get just success; a failure is handed on with
 * its words.
 */
export async function deleteCoreApiSubAgent(id: string): Promise<{ success: boolean; error?: string }> {
  const outcome = await attempt(() => cloudRequest(`${SUB_AGENTS}/${pathSegment(id)}`, { method: 'DELETE' }));
  return outcome.success ? { success: true } : outcome;
}

export function listCoreApiSubAgents(projectId: string) {
  return attempt(() =>
    cloudRequest(SUB_AGENTS, { reads: listOf(SubAgentCopy), query: { project_id: projectId } }),
  );
}
