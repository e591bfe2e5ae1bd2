import { id, type Read, record, shaped, text } from '@/common/records/schema';
import { atMost } from '@/system/at-most';
import { readList } from './lists';
import type { UpstreamLike } from './upstream';

/** Talks grow without end, and few of them are written in at a time: only what is new in them is read. */

/** What the cloud gives whoever names no limit. */
const USUAL = 50;

/** As much of a talk as tells whether there is something to read in it. */
const Talk = shaped(
  record({ id: id(), web_app_id: text(), updated_at: text(), last_message_at: text() }),
  ({ id, web_app_id, updated_at, last_message_at }) => ({ id, web_app_id, updated_at, last_message_at }),
);
type Talk = Read<typeof Talk>;

/** Each project's talks as they were last seen. */
const seen = new Map<string, ReadonlyMap<string, Talk>>();

/**
 * All talks of a project by their id. The cloud names those first that something happened in, so the next read ends where
 * nothing has. What can't be read stays as it was.
 */
export async function readTalks(
  upstream: UpstreamLike,
  project: string | undefined,
): Promise<ReadonlyMap<string, Talk>> {
  const before = seen.get(project ?? '') ?? new Map<string, Talk>();
  const request = { path: '/conversations', query: { project }, reads: Talk };
  const talks = new Map(before);
  for (let offset = 0; ; ) {
    const limit = before.size > 0 ? USUAL : undefined;
    const answer = await readList(upstream, request, { limit, offset, usual: USUAL });
    // Half a read would be taken for all that is new the next time.
    if (!answer.ok) return before;
    const { items, total } = answer.data;
    for (const talk of items) talks.set(talk.id, talk);
    offset += items.length;
    const isKnown = items.some(({ id, updated_at }) => before.get(id)?.updated_at === updated_at);
    if (isKnown || items.length === 0 || limit === undefined || offset === total) break;
  }
  seen.set(project ?? '', talks);
  return talks;
}

/** More would look like an attack to the cloud. */
const inTurn = atMost(8);
/** How long a talk rests that couldn't be read, unless somebody writes there. */
const REST_MS = 60_000;

export interface Finding<T> {
  value: T;
  /** What it holds for: when somebody last said something there. Nothing where it has to be looked for again. */
  at: string | null;
}

/** What was found in talks. It holds until somebody says more there, or while that can't be read. */
export class TalkFindings<T> {
  private readonly found = new Map<string, Finding<T>>();
  private readonly looking = new Map<string, { at: string; end: Promise<T | undefined> }>();
  private readonly resting = new Map<string, { at: string; until: number }>();

  /** What is known of a talk, and whether that is all there is to know. */
  peek(id: string, at: string): { value: T | undefined; isNow: boolean } {
    const known = this.found.get(id);
    const rest = this.resting.get(id);
    const isResting = rest?.at === at && rest.until > Date.now();
    return { value: known?.value, isNow: known?.at === at || isResting };
  }

  /** `look` throws where the talk can't be read. */
  find(id: string, at: string, look: () => Promise<Finding<T>>): Promise<T | undefined> {
    const { value, isNow } = this.peek(id, at);
    if (isNow) return Promise.resolve(value);
    const begun = this.looking.get(id);
    if (begun?.at === at) return begun.end;
    const end = inTurn(look)
      .then((found) => {
        this.found.set(id, found);
        this.resting.delete(id);
        return found.value;
      })
      .catch((error: { status?: number }) => {
        // It is gone, with all that was in it.
        if (error.status === 404) this.found.delete(id);
        this.resting.set(id, { at, until: Date.now() + REST_MS });
        return this.found.get(id)?.value;
      })
      .finally(() => this.looking.get(id)?.end === end && this.looking.delete(id));
    this.looking.set(id, { at, end });
    return end;
  }
}
