import { isRecord } from '@/common/daemon/json.pure';
import type { RecordPage } from '@/common/memory/records';
import { CloudRefusal, getUpstream, type UpstreamRequest } from '@/quarn/daemon/server/upstream';

/**
 * How the stores of this folder speak with the cloud, which keeps the records. A record that isn't there is an answer;
 * everything else that goes wrong is thrown, in the cloud's own words where it has any.
 */
export type CloudRow = Record<string, unknown>;

export type ListFilters = {
  q?: string;
  label?: string;
  webAppId?: string;
  infra?: string;
  limit?: number;
  offset?: number;
};

const MAX_ROWS = 200;

/** `task` completes the sentence "Could not …". Gives nothing on 404 when the record `mayBeGone`. */
export async function askCloud(
  task: string,
  request: UpstreamRequest,
  { mayBeGone = false } = {},
): Promise<{ data: unknown } | undefined> {
  const result = await getUpstream().call(request);
  if (result.ok) return { data: result.data };
  if (mayBeGone && result.status === 404) return undefined;
  throw new CloudRefusal(result, failed(task, result.status));
}

/** For what must answer with a record. */
export async function createInCloud(task: string, request: UpstreamRequest): Promise<CloudRow> {
  const result = await getUpstream().call({ method: 'POST', ...request });
  if (result.ok && isRecord(result.data)) return result.data;
  if (!result.ok) throw new CloudRefusal(result, failed(task, result.status));
  throw new Error(failed(task, result.status));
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

/** What every record of a project's has. */
export function readKept(row: CloudRow) {
  return {
    id: String(row.id),
    projectId: String(row.project_id ?? ''),
    title: String(row.title ?? ''),
    filePath: textOrNull(row.file_path),
    createdAt: String(row.created_at ?? ''),
    updatedAt: String(row.updated_at ?? ''),
  };
}

export function readRows<Row>(data: unknown, read: (row: CloudRow) => Row): Row[] {
  return Array.isArray(data) ? data.filter(isRecord).map(read) : [];
}

/** An older cloud answers the rows alone. */
export function readPage<Row>(
  data: unknown,
  asked: { limit?: number; offset?: number },
  read: (row: CloudRow) => Row,
): RecordPage<Row> {
  if (Array.isArray(data)) {
    const items = readRows(data, read);
    return { items, total: items.length, limit: items.length, offset: 0 };
  }
  const { items, total, limit, offset } = isRecord(data) ? data : {};
  return {
    items: readRows(items, read),
    total: numberOr(total, 0),
    limit: numberOr(limit, asked.limit ?? 50),
    offset: numberOr(offset, asked.offset ?? 0),
  };
}

const numberOr = (value: unknown, otherwise: number) => (typeof value === 'number' ? value : otherwise);

export const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null);
export const textsOf = (value: unknown) =>
  Array.isArray(value) ? value.filter((entry): entry is string => typeof entry === 'string') : [];

/** The fields that the caller set. An absent one is left alone by the cloud, null clears it. */
export const given = <Fields extends object>(fields: Fields) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as {
    [Key in keyof Fields]?: Exclude<Fields[Key], undefined>;
  };
