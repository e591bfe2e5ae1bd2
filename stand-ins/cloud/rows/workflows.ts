/*
 * Describes workflows, the nodes and links drawn in them, their triggers and their executions.
 * Nodes, links and triggers are left out of the workflow row because each is a record of its own
 * kind. `WorkflowRows` maps the kind names to these shapes.
 */
import type * as records from '@/common/records/workflow';
import type { Kept, Stamped } from './row';

export interface WorkflowRow
  extends Stamped,
    Kept<records.Workflow, 'version' | 'nodes' | 'connections' | 'triggers'> {
  project_id: string;
  organization_id: string;
  status: 'DRAFT' | 'ACTIVE' | 'INACTIVE' | 'ARCHIVED';
  workflow_type: string;
}

/** What a canvas drew, and what it called it before it was saved. */
interface Drawn {
  workflow_id: string;
  temp_id: string | null;
}

export interface WorkflowNodeRow extends Drawn, Kept<records.WorkflowNode> {
  parameters: Record<string, unknown>;
}

/**
 * The record's name is connection, but the kind is `workflow_link`: `connection` is already the
 * kind of a connected account.
 */
export interface WorkflowLinkRow extends Drawn, Kept<records.WorkflowConnection> {
  source_output: string;
  target_input: string;
}

export interface WorkflowTriggerRow extends Kept<records.WorkflowTrigger, 'configuration'> {
  /** An object, or the same as JSON text. */
  configuration: unknown;
}

/**
 * Shared by a whole execution and by the run of a single node, so a new status affects both.
 */
type ExecutionStatus = 'pending' | 'running' | 'success' | 'error' | 'cancelled' | 'timeout';

export interface ExecutionRow extends Kept<records.WorkflowExecution> {
  workflow_name: string;
  status: ExecutionStatus;
  mode: 'manual' | 'trigger';
  ended_at: string | null;
}

export interface NodeRunRow extends Kept<records.NodeRun> {
  execution_id: string;
  status: ExecutionStatus;
  started_at: string;
}

export interface WorkflowRows {
  workflow: WorkflowRow;
  workflow_node: WorkflowNodeRow;
  workflow_link: WorkflowLinkRow;
  workflow_trigger: WorkflowTriggerRow;
  execution: ExecutionRow;
  node_run: NodeRunRow;
}
