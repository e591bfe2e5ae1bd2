import type { AiRequest } from '@/common/cards/ai-request';
import { cloudRequest, segment } from './core-api';

const ROOT = '/v1/ai-requests';

export function getAiRequestsByTaskId(taskId: string, status?: string): Promise<AiRequest[]> {
  return cloudRequest(`${ROOT}/task/${segment(taskId)}`, { query: { status } });
}

export function getAiRequestsByProjectId(projectId: string, status?: string): Promise<AiRequest[]> {
  return cloudRequest(`${ROOT}/project/${segment(projectId)}`, { query: { status } });
}

export function getAiRequestById(id: string): Promise<AiRequest> {
  return cloudRequest(`${ROOT}/${segment(id)}`);
}

export function respondToAiRequest(id: string, response: unknown): Promise<AiRequest> {
  return cloudRequest(`${ROOT}/${segment(id)}/respond`, { method: 'PUT', body: response });
}

export function cancelAiRequest(id: string): Promise<AiRequest> {
  return cloudRequest(`${ROOT}/${segment(id)}/cancel`, { method: 'PUT', body: {} });
}
