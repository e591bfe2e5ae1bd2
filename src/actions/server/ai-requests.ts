import { AiRequest } from '@/common/records/ai-request';
import { listOf } from '@/common/records/schema';
import { cloudRequest, segment } from './core-api';

const ROOT = '/v1/ai-requests';

export function getAiRequestsByTaskId(taskId: string, status?: string): Promise<AiRequest[]> {
  return cloudRequest(`${ROOT}/task/${segment(taskId)}`, {
    reads: listOf(AiRequest),
    query: { status },
  });
}

export function getAiRequestsByProjectId(projectId: string, status?: string): Promise<AiRequest[]> {
  return cloudRequest(`${ROOT}/project/${segment(projectId)}`, {
    reads: listOf(AiRequest),
    query: { status },
  });
}

export function getAiRequestById(id: string): Promise<AiRequest> {
  return cloudRequest(`${ROOT}/${segment(id)}`, { reads: AiRequest });
}

export function respondToAiRequest(id: string, response: unknown): Promise<AiRequest> {
  return cloudRequest(`${ROOT}/${segment(id)}/respond`, { reads: AiRequest, method: 'PUT', body: response });
}

export function cancelAiRequest(id: string): Promise<AiRequest> {
  return cloudRequest(`${ROOT}/${segment(id)}/cancel`, { reads: AiRequest, method: 'PUT', body: {} });
}
