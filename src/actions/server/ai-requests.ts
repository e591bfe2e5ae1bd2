/*
 * Lists the requests of a task or a project, reads a single one, and answers or cancels it.
 * Failures of the cloud request are passed on to the caller.
 */
import { AiRequest } from '@/common/records/ai-request';
import { listOf } from '@/common/records/schema';
import { cloudRequest, pathSegment } from './core-api';

const ROOT = '/v1/ai-requests';

/**
 * The status is sent as a filter in the query; nothing is filtered here.
 */
export function getAiRequestsByTaskId(taskId: string, status?: string): Promise<AiRequest[]> {
  return cloudRequest(`${ROOT}/task/${pathSegment(taskId)}`, {
    reads: listOf(AiRequest),
    query: { status },
  });
}

export function getAiRequestsByProjectId(projectId: string, status?: string): Promise<AiRequest[]> {
  return cloudRequest(`${ROOT}/project/${pathSegment(projectId)}`, {
    reads: listOf(AiRequest),
    query: { status },
  });
}

export function getAiRequestById(id: string): Promise<AiRequest> {
  return cloudRequest(`${ROOT}/${pathSegment(id)}`, { reads: AiRequest });
}

/**
 * The response is itself the body, with no field around it, so the caller must give it the shape
 * that the cloud expects.
 */
export function respondToAiRequest(id: string, response: unknown): Promise<AiRequest> {
  return cloudRequest(`${ROOT}/${pathSegment(id)}/respond`, {
    reads: AiRequest,
    method: 'PUT',
    body: response,
  });
}

/**
 * Sends an empty object as the body, and returns the request as it stands afterwards.
 */
export function cancelAiRequest(id: string): Promise<AiRequest> {
  return cloudRequest(`${ROOT}/${pathSegment(id)}/cancel`, { reads: AiRequest, method: 'PUT', body: {} });
}
