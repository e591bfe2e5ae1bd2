import { readTime } from '@/common/text/relative-time.pure';
import { type CloudError, isUnanswered } from './cloud-error';

/** Its writer waits meanwhile. */
const LOOKS_FOR_MS = 5_000;

/** Ids of what this window has sent: another one of the same words is another one. */
const sentFromHere = new Set<string>();
export const isSentFromHere = ({ id }: { id: string }) => sentFromHere.has(id);

/** So far the clock of this computer may be ahead of the cloud's. */
const CLOCKS_DIFFER_MS = 60_000;

/** Whether the cloud may have taken it since then from this window, which didn't hear of it. */
export const isUnheardSince = (since: number, row: { id: string; created_at: string }) =>
  readTime(row.created_at) > since - CLOCKS_DIFFER_MS && !isSentFromHere(row);

/** What went out without an answer, and when. The cloud may have taken it all the same. */
const unheard = new Map<string, number>();

interface Sent<T> {
  data?: T | null;
  status?: number | null;
}

/**
 * Sends something to the cloud: once, also when only the answer to that got lost. `find` looks whether it is there, sent no
 * earlier than `since`; `key` says what it is, should its writer send it again.
 */
export async function sendOnce<T extends { id: string }, A extends Sent<T>>(
  key: string,
  send: () => Promise<A>,
  find: (since: number) => Promise<T | null | undefined>,
): Promise<{ data: T } | { data: null; refusal: A }> {
  const before = unheard.get(key);
  const since = before ?? Date.now();
  const look = () =>
    new Promise<T | null | undefined>((done) => {
      find(since).then(done, () => done(null));
      setTimeout(done, LOOKS_FOR_MS, null);
    });
  let data = before === undefined ? null : await look();
  if (!data) {
    const answer = await send();
    if (!answer.data && !isUnanswered(answer)) return { data: null, refusal: answer };
    if (!answer.data) unheard.set(key, since);
    data = answer.data ?? (await look());
    if (!data) return { data: null, refusal: answer };
  }
  unheard.delete(key);
  sentFromHere.add(data.id);
  return { data };
}

/** Makes a record that then stands in the `list` by its name. */
export async function createNamed<
  R extends { name: string },
  T extends { id: string; name: string; created_at: string },
>(record: R, create: (record: R) => Promise<T>, list: () => Promise<readonly T[]>): Promise<T> {
  const sent = await sendOnce<T, Sent<T> & { error?: CloudError }>(
    JSON.stringify(record),
    () =>
      create(record).then(
        (data) => ({ data }),
        (error: CloudError) => ({ error, status: error.status }),
      ),
    async (since) => (await list()).find((row) => row.name === record.name && isUnheardSince(since, row)),
  );
  if ('refusal' in sent) throw sent.refusal.error;
  return sent.data;
}
