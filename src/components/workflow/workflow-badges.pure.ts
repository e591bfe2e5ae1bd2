/*
 * Turns the status of workflows and executions into a label and tone, tells whether an execution
 * may still change, and picks a workflow's newest one. Lookups fall back to a default badge, so a
 * missing or unknown status still shows something.
 */
import type { WorkflowExecution } from '@/common/records/workflow';
import type { Tone } from '@/src/components/kit';

export interface WorkflowBadge {
  label: string;
  tone: Tone;
}

const WORKFLOW: Record<string, WorkflowBadge> = {
  ACTIVE: { label: 'Active', tone: 'success' },
  INACTIVE: { label: 'Inactive', tone: 'neutral' },
  ARCHIVED: { label: 'Archived', tone: 'danger' },
};

/**
 * Case doesn't matter here: `active` finds `ACTIVE`. `DRAFT` has no entry and reaches the
 * fallback.
 */
export const workflowStatusBadge = (status?: string | null): WorkflowBadge =>
  WORKFLOW[(status ?? 'DRAFT').toUpperCase()] ?? { label: 'Draft', tone: 'warning' };

/** This computer's clock follows one project at a time. */
export const SCHEDULES_RUN = 'while this project is open in Brimlet on this computer';

const EXECUTION: Record<string, WorkflowBadge> = {
  success: { label: 'Success', tone: 'success' },
  error: { label: 'Failed', tone: 'danger' },
  running: { label: 'Running', tone: 'warning' },
  cancelled: { label: 'Cancelled', tone: 'neutral' },
  timeout: { label: 'Timeout', tone: 'danger' },
};

/**
 * Compared as written, so `SUCCESS` would show as Pending.
 */
export const executionStatusBadge = (status?: string | null): WorkflowBadge =>
  EXECUTION[status ?? ''] ?? { label: 'Pending', tone: 'neutral' };

/**
 * Any status not listed here counts as live.
 */
const OVER = ['success', 'error', 'cancelled', 'timeout'];

/** Whether an execution can still change. */
export const isExecutionLive = ({ status }: Pick<WorkflowExecution, 'status'>) => !OVER.includes(status);

export function latestExecution(
  executions: readonly WorkflowExecution[],
  workflowId: string,
): WorkflowExecution | null {
  let latest: WorkflowExecution | null = null;
  // Needs no sorted list. At equal start times the first one found stays.
  for (const execution of executions)
    if (execution.workflow_id === workflowId && (!latest || execution.started_at > latest.started_at))
      latest = execution;
  return latest;
}
