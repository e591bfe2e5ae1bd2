import type { AccountRows } from './account';
import type { AppRows } from './apps';
import type { ConnectionRows } from './connections';
import type { DeployRows } from './deployments';
import type { FileRows } from './files';
import type { HostedRows } from './hosted';
import type { PlanRows } from './plan';
import type { WorkRows } from './work';
import type { WorkflowRows } from './workflows';

export type * from './account';
export * from './apps';
export type * from './connections';
export type * from './deployments';
export type * from './files';
export type * from './hosted';
export type * from './plan';
export type * from './work';
export type * from './workflows';

/** Any record, for the kinds that no code looks into. */
export type Row = { id: string; created_at: string; updated_at: string } & Record<string, unknown>;

/** The kinds of records that code works with, and their shape as it leaves the server. */
type Rows = AccountRows &
  WorkRows &
  AppRows &
  PlanRows &
  FileRows &
  ConnectionRows &
  DeployRows &
  HostedRows &
  WorkflowRows;

export type RowOf<K extends string> = K extends keyof Rows ? Rows[K] : Row;
