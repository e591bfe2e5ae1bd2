/** What the owner and agents may do with a project's database, wherever it is asked: panels, routes, the tool. */

/** Table and column names that need no quotes anywhere. */
export const IDENTIFIER = /^[A-Za-z_][A-Za-z0-9_]*$/;

/** The accounts of the apps' own users live here. Without them nobody gets in any more. */
export const PROTECTED_TABLES: readonly string[] = ['user', 'account', 'session', 'verification'];

/** What a new column can hold, and the type it gets. */
export const COLUMN_TYPES = {
  text: 'TEXT',
  varchar: 'VARCHAR(255)',
  integer: 'INTEGER',
  bigint: 'BIGINT',
  numeric: 'NUMERIC',
  boolean: 'BOOLEAN',
  uuid: 'UUID',
  date: 'DATE',
  timestamp: 'TIMESTAMP',
  timestamptz: 'TIMESTAMPTZ',
  jsonb: 'JSONB',
} as const;

export type ColumnType = keyof typeof COLUMN_TYPES;

export interface NewColumn {
  name: string;
  type: ColumnType;
  nullable: boolean;
  primary_key: boolean;
  default_kind?: 'now' | 'none';
}

const READS = /^(select|with|show|explain|values|table)\b/i;
/** Words that write, also in a statement that starts like a read or hides behind what only looks like a comment. */
const WRITES = /\b(alter|create|delete|drop|execute|grant|insert|into|merge|revoke|truncate|update)\b/i;
const LEADING_COMMENTS = /^(\s|--[^\n]*(\n|$)|\/\*[^*]*\*+(?:[^/*][^*]*\*+)*\/)+/;

/**
 * Whether SQL may change anything. It doesn't parse: text inside quotes counts as SQL too, so that a doubtful query is
 * asked about once too often, and no write passes as a read.
 */
export function mayChangeData(sql: string): boolean {
  const statements = sql
    .split(';')
    .map((part) => part.replace(LEADING_COMMENTS, ''))
    .filter(Boolean);
  return WRITES.test(sql) || statements.some((statement) => !READS.test(statement));
}

/** Whether SQL may delete whole tables, columns or all rows at once. Doubt counts as yes here too. */
export const mayDropData = (sql: string) => /\b(drop|truncate)\b/i.test(sql);
