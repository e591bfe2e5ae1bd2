import {
  AnyRow,
  anything,
  count,
  flag,
  id,
  listIn,
  numeric,
  optional,
  type Read,
  record,
  text,
  textOr,
} from './schema';

/** What all apps of a project keep their data in. */
export const Database = record({ name: textOr(''), region: text(), status: text() });

export const TableSummary = record({
  table_name: id(),
  row_count: numeric(),
  column_count: numeric(),
  /** As people read it. */
  table_size: text(),
});

export const TableColumn = record({
  column_name: id(),
  data_type: optional(text()),
  /** "YES" or "NO", or whether it is. */
  is_nullable: anything(),
  column_default: optional(text()),
});

/** Some of a table's rows, and how many there are in all. */
export const TableRows = record({ rows: listIn(AnyRow), total: count() });

/** What came of mending the connection between a project's apps and their database. */
export const DatabaseRepair = record({ redeployed: flag() });

export type TableSummary = Read<typeof TableSummary>;
export type TableColumn = Read<typeof TableColumn>;
export type Database = Read<typeof Database>;
export type TableRows = Read<typeof TableRows>;
export type DatabaseRepair = Read<typeof DatabaseRepair>;
