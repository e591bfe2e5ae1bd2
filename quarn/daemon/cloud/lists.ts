import { count, either, listOf, record, type Schema, shaped } from '@/common/records/schema';
import type { UpstreamLike, UpstreamResult } from './upstream';

/** Part of a list, or all of it. */
export interface Listed<T> {
  items: T[];
  /** How many there are in all; null where the cloud doesn't say. */
  total: number | null;
}

interface ListRequest<T> {
  path: string;
  absolute?: boolean;
  query?: Record<string, unknown>;
  /** What each row is. */
  reads: Schema<T>;
}

interface Wanted<T> {
  /** All of them when left out. */
  limit?: number;
  offset?: number;
  /** What the request asks for. A cloud that doesn't know a filter answers with more. */
  keeps?: (row: T) => boolean;
  /** How many the cloud gives whoever doesn't say: where it knows no limit, that is what an answer holds. */
  usual: number;
}

/** More the cloud never gives at once. */
const MOST_ROWS = 500;

const anyRow = () => true;

/**
 * Reads a list of the cloud page by page, to its end or as far as is wanted. Nobody may take the first answer for all there
 * is: how much one holds is the cloud's own rule.
 */
export async function readList<T extends { id: string }>(
  upstream: UpstreamLike,
  { reads, ...request }: ListRequest<T>,
  { limit = Number.POSITIVE_INFINITY, offset = 0, keeps = anyRow, usual }: Wanted<T>,
): Promise<UpstreamResult<Listed<T>>> {
  const page = pageOf(reads);
  const known = new Set<string>();
  const items: T[] = [];
  let isFiltered = true;
  for (let at = offset; ; ) {
    const wanted = Math.min(MOST_ROWS, limit - items.length);
    const query = { ...request.query, limit: wanted, offset: at || undefined, withTotal: 1 };
    const answer = await upstream.call({ ...request, query, reads: page });
    if (!answer.ok) return answer;
    const { items: rows, total } = answer.data;
    const news = rows.filter(({ id }) => !known.has(id));
    for (const row of news) {
      known.add(row.id);
      if (keeps(row)) items.push(row);
      else isFiltered = false;
    }
    at += rows.length;
    const isEnd = news.length === 0 || (total === null ? rows.length < Math.min(wanted, usual) : at >= total);
    if (!isEnd && items.length < limit) continue;
    const counted = isEnd ? offset + items.length : null;
    return {
      ok: true,
      status: answer.status,
      data: { items: items.slice(0, limit), total: (isFiltered ? total : null) ?? counted },
    };
  }
}

/** With the number of all where the cloud knows what `withTotal` means, else the rows alone. */
const pageOf = <T>(row: Schema<T>): Schema<Listed<T>> =>
  either<Listed<T>>(
    shaped(listOf(row), (items) => ({ items, total: null })),
    record({ items: listOf(row), total: count() }) as Schema<Listed<T>>,
  );
