import type { RecordPage } from '@/common/records/project-memory';
import { readTime } from '@/common/text/relative-time.pure';

/** What a list of records is narrowed to. */
export interface RecordQuery {
  q?: string;
  label?: string;
  webAppId?: string;
  infra?: string;
  status?: string;
  kind?: string;
}

/** What of one filter's records is on screen, in the order the daemon gives them. */
export interface PagingState<Row> {
  /** The filter that the rows belong to. */
  key: string;
  rows: readonly Row[];
  total: number;
  /** Nothing is known before the first page. */
  loaded: boolean;
}

export const PAGE_SIZE = 50;
const FIELDS = ['q', 'label', 'webAppId', 'infra', 'status', 'kind'] as const;

export const queryKey = (query: RecordQuery) => FIELDS.map((field) => query[field]?.trim() ?? '').join('\n');
export const isUnfiltered = (query: RecordQuery) => queryKey(query).trim() === '';

export function pageParams(query: RecordQuery, offset: number, limit = PAGE_SIZE): Record<string, string> {
  const filters = FIELDS.flatMap((field) => {
    const value = query[field]?.trim();
    return value ? [[field, value] as const] : [];
  });
  return {
    limit: String(limit),
    withTotal: '1',
    ...(offset > 0 && { offset: String(offset) }),
    ...Object.fromEntries(filters),
  };
}

export const emptyPaging = (key: string): PagingState<never> => ({ key, rows: [], total: 0, loaded: false });

/**
 * Puts a page in its place among the rows. Those before it and those behind its last one stay, as far as there are so many.
 * Answers for a filter that was left meanwhile change nothing.
 */
export function appendPage<Row extends { id: string }>(
  state: PagingState<Row>,
  key: string,
  { items, total, offset }: RecordPage<Row>,
): PagingState<Row> {
  if (key !== state.key) return state;
  const placeOf = (row: Row | undefined) => state.rows.findIndex(({ id }) => id === row?.id);
  const begin = offset === 0 ? 0 : placeOf(items[0]);
  const end = offset + items.length < total ? placeOf(items.at(-1)) : -1;
  const inPage = new Set(items.map(({ id }) => id));
  const others = (rows: readonly Row[]) => rows.filter(({ id }) => !inPage.has(id));
  const before = others(state.rows.slice(0, begin < 0 ? offset : begin));
  const following = end < 0 ? [] : others(state.rows.slice(end + 1));
  return { key, rows: [...before, ...items, ...following], total, loaded: true };
}

export function removeRow<Row extends { id: string }>(state: PagingState<Row>, id: string): PagingState<Row> {
  const rows = state.rows.filter((row) => row.id !== id);
  if (rows.length === state.rows.length) return state;
  return { ...state, rows, total: Math.max(0, state.total - 1) };
}

export function countLabel({ loaded, rows, total }: PagingState<unknown>): string {
  if (!loaded) return '';
  return rows.length < total ? `${rows.length} of ${total}` : String(total);
}

/** "Mar 5"; what is no date stays as it is. */
export function formatWhen(time: string): string {
  const date = new Date(readTime(time));
  if (Number.isNaN(date.getTime())) return time;
  return date.toLocaleDateString(undefined, { month: 'short', day: 'numeric' });
}
