import type { Stamped } from './account';

export interface Workflow extends Stamped {
  project_id: string;
  organization_id: string;
  name: string;
  description: string | null;
  status: 'DRAFT' | 'ACTIVE' | 'INACTIVE' | 'ARCHIVED';
  workflow_type: string;
}

export interface WorkflowNode extends Stamped {
  workflow_id: string;
  name: string;
  node_type: string;
  position_x: number;
  position_y: number;
  parameters: Record<string, unknown>;
  /** What its makers want to remember about it. */
  notes: string | null;
  /** What the canvas called it before it was saved. */
  temp_id: string | null;
}

export interface WorkflowLink extends Stamped {
  workflow_id: string;
  source_node_id: string;
  target_node_id: string;
  source_output: string;
  target_input: string;
  temp_id: string | null;
}

export interface WorkflowTrigger extends Stamped {
  workflow_id: string;
  type: string;
  name: string | null;
  enabled: boolean;
  /** An object, or the same as JSON text. */
  configuration: unknown;
}

type ExecutionStatus = 'pending' | 'running' | 'success' | 'error' | 'cancelled' | 'timeout';

export interface Execution extends Stamped {
  workflow_id: string;
  workflow_name: string;
  status: ExecutionStatus;
  mode: 'manual' | 'trigger';
  trigger_type: string | null;
  input: unknown;
  output: unknown;
  error: string | null;
  started_at: string;
  ended_at: string | null;
  duration_ms: number | null;
}

export interface NodeRun extends Stamped {
  execution_id: string;
  execution_order: number;
  node_id: string;
  node_name: string;
  node_type: string;
  status: ExecutionStatus;
  input: unknown;
  output: unknown;
  error: string | null;
  started_at: string;
  duration_ms: number | null;
}

export interface WorkflowRows {
  workflow: Workflow;
  workflow_node: WorkflowNode;
  workflow_link: WorkflowLink;
  workflow_trigger: WorkflowTrigger;
  execution: Execution;
  node_run: NodeRun;
}
