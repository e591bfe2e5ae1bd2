import type { ApiFetchRequest, ApiFetchResult } from '@/common/daemon/envelope';
import type {
  Address,
  DaemonPath,
  GivenBy,
  MethodOf,
  QueryOf,
  RelayedBy,
  Takes,
} from '@/common/daemon/routes';
import { changedBy } from '@/common/daemon/routes/news';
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

/** A question to the daemon, or with a method a change, as its line has it. */
type RequestTo<P extends DaemonPath, M extends string = 'GET'> = {
  path: Address<P>;
  method?: M;
  query?: QueryOf<`${M} ${P}`>;
} & Takes<`${M} ${P}`>;

/** What the cloud answers is read by its schema; without one, nobody looks at it. */
export interface ReadBy<T> {
  reads: Schema<T>;
}

interface AskDaemon {
  <T extends RelayedBy<`${M} ${P}`>, P extends DaemonPath, M extends MethodOf<P> = 'GET' & MethodOf<P>>(
    request: RequestTo<P, M> & ReadBy<T>,
  ): Promise<ApiFetchResult<T>>;
  <P extends DaemonPath, M extends MethodOf<P> = 'GET' & MethodOf<P>>(
    request: RequestTo<P, M> & { reads?: undefined },
  ): Promise<ApiFetchResult<GivenBy<`${M} ${P}`>>>;
}

/** One request to the local daemon. A failure comes in words for the person who reads them, whatever shows it. */
export const askDaemon = send as AskDaemon;

/** The same for whoever was given a request and doesn't know its line. */
export async function send({
  reads,
  ...request
}: ApiFetchRequest & Partial<ReadBy<unknown>>): Promise<ApiFetchResult> {
  if (shouldUseLocalWorkItems(request.path)) {
    const answer = localWorkItemRequest(request);
    for (const change of changedBy(request.method ?? 'GET', request.path)) renewReads(change);
    return readAnswer(answer, reads);
  }
  const answer = (await quarnApi()?.fetch(request).catch(lost)) ?? NOT_CONNECTED;
  if (answer.ok) return readAnswer(answer, reads);
  const { code = 'internal', message = 'Request failed', ...more } = answer.error ?? {};
  return { ...answer, error: { ...more, code, message: failureInWords(message) } };
}

function readAnswer(answer: ApiFetchResult, reads: Schema<unknown> | undefined): ApiFetchResult {
  if (!answer.ok || !reads) return answer;
  const data = readAs(reads, answer.data);
  return data === undefined
    ? { ok: false, status: 502, error: { code: 'upstream_error', message: UNREADABLE } }
    : { ...answer, data };
}

/** The data of an answer, or its failure as an exception, for whoever reads several things at once. */
export async function dataOf<T>(asked: Promise<ApiFetchResult<T>>): Promise<T> {
  const { ok, status, data, error } = await asked;
  if (!ok) throw new CloudError(error.message, status);
  return data;
}

const lost = (error: unknown): ApiFetchResult => ({
  ok: false,
  status: 0,
  error: { code: 'internal', message: messageOf(error) },
});
