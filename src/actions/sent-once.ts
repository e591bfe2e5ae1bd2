import { isUnanswered } from './cloud-error';

/** Its writer waits meanwhile. */
const LOOKS_FOR_MS = 5_000;

/** Ids of what this window has sent: another one of the same words is another one. */
const sentFromHere = new Set<string>();
export const isSentFromHere = ({ id }: { id: string }) => sentFromHere.has(id);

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
