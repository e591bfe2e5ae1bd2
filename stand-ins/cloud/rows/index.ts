import type { AccountRows } from './account';

export type * from './account';

/** Any record, for the kinds that no code looks into. */
export type Row = { id: string; created_at: string; updated_at: string } & Record<string, unknown>;

/** The kinds of records that code works with, and their shape as it leaves the server. */
export type Rows = AccountRows;

export type RowOf<K extends string> = K extends keyof Rows ? Rows[K] : Row;
