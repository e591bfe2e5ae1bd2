import { isRecord, recordOf, textOf } from '@/common/daemon/json.pure';
import { otherSpelling } from '@/common/records/schema';
import { readTime } from '@/common/text/relative-time.pure';

/** The id of a record in the answer to its creation. */
export function idIn(answer: unknown): string | undefined {
  const { id, step, artifact } = recordOf(answer);
  return textOf(id) ?? textOf(recordOf(step ?? artifact).id);
}

/** Where to look for a record of which nobody knows whether it has arrived. */
export interface Doubt {
  /** The last record of the same list that is known. */
  after?: string;
  /** For a list of which none is: when this one was sent, by the cloud's clock, in milliseconds since 1970. */
  since: number;
  /** Ids of others that say the same. */
  known?: ReadonlySet<unknown>;
}

/** A time of this computer by the cloud's clock, as that stood when it answered. */
export const byCloudClock = (time: number, { answeredAt = Date.now() }: { answeredAt?: number }): number =>
  time + answeredAt - Date.now();

/** Answers take their time, and tell theirs in whole seconds. */
const CLOCKS_MS = 60_000;

const timeOf = ({ created_at, createdAt, timestamp }: Record<string, unknown>) =>
  readTime(String(created_at ?? createdAt ?? timestamp));

/** The record that was sent as `body`, if the list has it that the cloud answers. */
export function findArrived(
  answer: unknown,
  body: unknown,
  { after, since, known: others }: Doubt,
): Record<string, unknown> | undefined {
  const { data, messages = data } = recordOf(answer);
  const list = Array.isArray(answer) ? answer : messages;
  const rows = Array.isArray(list) ? list.filter(isRecord) : [];
  const known = after === undefined ? undefined : rows.find(({ id }) => id === after);
  const from = known ? timeOf(known) : since - CLOCKS_MS;
  return rows.find(
    (row) => row !== known && !others?.has(row.id) && timeOf(row) >= from && says(row, recordOf(body)),
  );
}

/** What may have changed since, or isn't shown in lists, tells nothing. */
function says(row: Record<string, unknown>, body: Record<string, unknown>): boolean {
  return Object.entries(body).every(([key, sent]) => {
    const shown = row[key] ?? row[otherSpelling(key)];
    if (key === 'status' || typeof sent !== 'string' || typeof shown !== 'string') return true;
    return shown.trim() === sent.trim();
  });
}
