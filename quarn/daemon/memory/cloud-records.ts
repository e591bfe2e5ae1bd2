import { isRecord } from '@/common/daemon/json.pure';
import type { RecordPage } from '@/common/records/project-memory';
import { listOf, readAs, type Schema } from '@/common/records/schema';
import { createOnce } from '@/quarn/daemon/cloud/create-once';
import { readList } from '@/quarn/daemon/cloud/lists';
import {
  CloudRefusal,
  type UpstreamLike,
  type UpstreamOrder,
  type UpstreamRequest,
} from '@/quarn/daemon/cloud/upstream';

/**
 * How the stores of this folder speak with the cloud, which keeps the records. A record that isn't there is an answer;
 * everything else that goes wrong is thrown, in the cloud's own words where it has any.
 */
export type ListFilters = {
  q?: string;
  label?: string;
  webAppId?: string;
  infra?: string;
  limit?: number;
  offset?: number;
};

const MAX_ROWS = 200;

/** `task` completes the sentence "Could not …". */
export async function askCloud(
  upstream: UpstreamLike,
  task: string,
  request: UpstreamRequest,
): Promise<unknown> {
  const result = await upstream.call(request);
  if (!result.ok) throw new CloudRefusal(result, failed(task, result.status));
  return result.data;
}

/** The same about a record that may be gone. Then it gives nothing. */
export async function askIfThere(
  upstream: UpstreamLike,
  task: string,
  request: UpstreamRequest,
): Promise<{ data: unknown } | undefined> {
  const result = await upstream.call(request);
  if (result.ok) return result;
  if (result.status === 404) return undefined;
  throw new CloudRefusal(result, failed(task, result.status));
}

/** For what must answer with a record. */
export async function createInCloud<Row>(
  upstream: UpstreamLike,
  task: string,
  reads: Schema<Row>,
  request: UpstreamOrder,
): Promise<Row> {
  const result = await createOnce(upstream, request);
  if (!result.ok) throw new CloudRefusal(result, failed(task, result.status));
  const row = readAs(reads, result.data);
  if (row === undefined) throw new Error(failed(task, result.status));
  return row;
}

const failed = (task: string, status: number) => `Could not ${task} (upstream ${status}).`;

/** What a list asks for. An empty search word would make the cloud look through everything. */
export function listQuery(
  projectId: string | undefined,
  { limit, offset, ...words }: ListFilters & Record<string, string | number | undefined>,
): Record<string, unknown> {
  const query: Record<string, unknown> = {
    project: projectId,
    limit: Math.min(Math.max(limit ?? MAX_ROWS, 1), MAX_ROWS),
    offset: offset || undefined,
  };
  for (const [name, word] of Object.entries(words)) query[name] = String(word ?? '').trim() || undefined;
  return query;
}

export const readRows = <Row>(reads: Schema<Row>, data: unknown): Row[] => readAs(listOf(reads), data) ?? [];

/** What the cloud gives whoever names no limit. */
const USUAL = 200;

/** A list to its end, for whoever shows all of it. */
export async function askForAll<Row extends { id: string }>(
  upstream: UpstreamLike,
  task: string,
  request: { path: string; query: Record<string, unknown>; reads: Schema<Row> },
): Promise<Row[]> {
  const result = await readList(upstream, request, { usual: USUAL });
  if (!result.ok) throw new CloudRefusal(result, failed(task, result.status));
  return result.data.items;
}

/** An older cloud answers the rows alone. */
export function readPage<Row>(
  reads: Schema<Row>,
  data: unknown,
  asked: { limit?: number; offset?: number },
): RecordPage<Row> {
  if (Array.isArray(data)) {
    const items = readRows(reads, data);
    const offset = asked.offset ?? 0;
    // Where as many came as were asked for, there is at least one more to look for.
    const isFull = items.length > 0 && items.length === asked.limit;
    return { items, total: offset + items.length + Number(isFull), limit: items.length, offset };
  }
  const { items, total, limit, offset } = isRecord(data) ? data : {};
  return {
    items: readRows(reads, items),
    total: numberOr(total, 0),
    limit: numberOr(limit, asked.limit ?? 50),
    offset: numberOr(offset, asked.offset ?? 0),
  };
}

const numberOr = (value: unknown, otherwise: number) => (typeof value === 'number' ? value : otherwise);
