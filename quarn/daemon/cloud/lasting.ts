import { isRecord } from '@/common/daemon/json.pure';
import { idIn } from './arrival.pure';
import { deliveries, type HandOverOptions, mustWait, type Outbox, type Road } from './outbox';
import type { UpstreamOrder, UpstreamResult } from './upstream';
import type { Handed } from './waiting';

export type { Handed } from './waiting';

/**
 * Makes something last until the cloud has taken it. `kind` stands in files, so it stays as it is, and the data must
 * survive as JSON. What has to arrive in order shares a lane.
 *
 *     const rename = lasting('rename', ({ id, name }, road) => road.call({ path: …, method: 'PATCH', body: { name } }));
 *     rename(outbox, `board ${id}`, { id, name });
 */
export function lasting<T>(kind: string, deliver: (data: T, road: Road) => Promise<UpstreamResult>) {
  deliveries.set(kind, deliver);
  return (outbox: Outbox, lane: string, data: T, options?: HandOverOptions): Handed =>
    outbox.handOver(kind, lane, data, options);
}

/** The id of a new record, or what stands for it while the cloud can't take it; null when the cloud refuses it. */
export async function idOf(handed: Handed): Promise<string | null> {
  await handed.answer;
  return handed.id();
}

/** A record that is made or changed with one request. */
export interface Write extends Pick<UpstreamOrder, 'path' | 'absolute' | 'query' | 'body' | 'changes'> {
  /** POST makes a new record, at the path of the list in which it will stand. */
  method: 'POST' | 'PUT' | 'PATCH';
  /** Where such records can be read, when that isn't the path itself. */
  list?: string;
  /** Where it goes when this place refuses it. */
  instead?: Write;
}

export const writeToCloud = lasting<Write>('write', deliverWrite);

async function deliverWrite(
  // Lines that earlier versions have left don't say what they change.
  { instead, list, changes = [], ...record }: Write,
  road: Road,
): Promise<UpstreamResult> {
  const request = { ...record, changes };
  const isNew = request.method === 'POST';
  const result = await (isNew ? road.create(request, { list }) : road.call(request));
  return instead && !mustWait(result) && !hasTaken(result, isNew) ? deliverWrite(instead, road) : result;
}

/** Some places answer politely that they have nothing to do with it. */
const hasTaken = ({ ok, data }: UpstreamResult, isNew: boolean) =>
  ok && (isNew ? idIn(data) !== undefined : !isRecord(data) || data.settled !== false);

/** Also for the beginning of an attempt, which takes back what the row says of the one before: later, that would be its own. */
export const laneOfTask = (id: string) => `task ${id}`;
