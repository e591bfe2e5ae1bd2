import { changeBy } from '@/common/daemon/change.pure';
import type { ApiFetchRequest, ApiFetchResult } from '@/common/daemon/envelope';
import { readAs, type Schema, UNREADABLE } from '@/common/records/schema';
import { failureInWords, messageOf } from '@/common/text/error-message.pure';
import { CloudError } from '@/src/actions/cloud-error';
import { quarnApi } from './desktop-api';
import { localWorkItemRequest, shouldUseLocalWorkItems } from './local-board';
import { renewReads } from './reads';

const NOT_CONNECTED: ApiFetchResult<never> = {
  ok: false,
  status: 0,
  error: { code: 'not_connected', message: 'Brimlet Code daemon not running.' },
};

export interface DaemonRequest<T = unknown> extends ApiFetchRequest {
  /** What the answer is. */
  reads?: Schema<T>;
}

/** One request to the local daemon. A failure comes in words for the person who reads them, whatever shows it. */
export async function askDaemon<T>({ reads, ...request }: DaemonRequest<T>): Promise<ApiFetchResult<T>> {
  if (shouldUseLocalWorkItems(request.path)) {
    const answer = localWorkItemRequest(request);
    const change = changeBy(request.method ?? 'GET', request.path);
    if (change) renewReads(change);
    return readAnswer(answer, reads);
  }
  const answer = (await quarnApi()?.fetch(request).catch(lost)) ?? NOT_CONNECTED;
  if (answer.ok) return readAnswer(answer, reads);
  const { code = 'internal', message = 'Request failed', ...more } = answer.error ?? {};
  return { ...answer, error: { ...more, code, message: failureInWords(message) } } as ApiFetchResult<T>;
}

function readAnswer<T>(answer: ApiFetchResult, reads: Schema<T> | undefined): ApiFetchResult<T> {
  if (!answer.ok || !reads) return answer as ApiFetchResult<T>;
  const data = readAs(reads, answer.data);
  return data === undefined
    ? { ok: false, status: 502, error: { code: 'upstream_error', message: UNREADABLE } }
    : { ...answer, data };
}

/** Reads from the local daemon, or fails with the reason. */
export async function readDaemon<T>(
  reads: Schema<T>,
  path: string,
  query?: Record<string, unknown>,
): Promise<T> {
  const { ok, status, data, error } = await askDaemon({ reads, path, query });
  if (!ok) throw new CloudError(error.message, status);
  return data;
}

const lost = (error: unknown): ApiFetchResult => ({
  ok: false,
  status: 0,
  error: { code: 'internal', message: messageOf(error) },
});
