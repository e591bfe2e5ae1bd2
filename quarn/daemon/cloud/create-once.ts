import { byCloudClock, findArrived, idIn } from './arrival.pure';
import type { UpstreamLike, UpstreamOrder, UpstreamResult } from './upstream';

/** Its writer waits meanwhile. */
const LOOKS_FOR_MS = 15_000;

/** Ids of records of which it is known here that they are there: another one of the same words is another one. */
const known = new Set<string>();

/** Whoever has changed a record knows that it is there, also where nobody heard of its creation. */
export function noteChanged(ids: Iterable<string>): void {
  for (const id of ids) known.add(id);
}

/** What went out without an answer, and when. The cloud may have taken it all the same. */
const unheard = new Map<string, number>();

/** Where it then stands. */
export interface Look {
  /** The path of its list, when that isn't the request's own. */
  path?: string;
  /** What the list is asked with, when that isn't the query of the request. */
  query?: Record<string, unknown>;
  /** What the list shows of it, where that differs from what was sent. */
  shown?: unknown;
}

/** Nobody answered, or only with a fault of their own. */
const isUnanswered = ({ status }: UpstreamResult) => status >= 500 && status !== 501;

/**
 * Makes a new record, for whoever waits for the answer and asks again without one: it stands there
 * once, also when only the answer got lost.
 */
export async function createOnce(
  upstream: UpstreamLike,
  request: UpstreamOrder,
  { path = request.path, query = request.query, shown = request.body }: Look = {},
): Promise<UpstreamResult> {
  const { absolute, base } = request;
  const key = JSON.stringify([upstream.account?.(), request.path, request.query, request.body]);
  const before = unheard.get(key);
  const since = before ?? Date.now();

  /** Gives nothing when it isn't there. */
  const find = async (): Promise<UpstreamResult | undefined> => {
    const signal = AbortSignal.timeout(LOOKS_FOR_MS);
    const list = await upstream.call({ path, absolute, base, query, signal });
    if (!list.ok) return isUnanswered(list) ? list : undefined;
    const data = findArrived(list.data, shown, { since: byCloudClock(since, list), known });
    return data && { ok: true, status: 201, data };
  };
  const done = (answer: UpstreamResult) => {
    unheard.delete(key);
    const id = idIn(answer.data);
    if (id) known.add(id);
    return answer;
  };

  // Sent again before anybody can look, it might stand there twice.
  const earlier = before === undefined ? undefined : await find();
  if (earlier) return earlier.ok ? done(earlier) : earlier;
  const answer = await upstream.call({ method: 'POST', ...request });
  if (!isUnanswered(answer)) return done(answer);
  unheard.set(key, since);
  const arrived = await find();
  return arrived?.ok ? done(arrived) : answer;
}
