import { isRecord, parseRecord, recordOf, textOf } from '@/common/daemon/json.pure';
import {
  anyRecord,
  anything,
  count,
  dictionary,
  flag,
  id,
  listIn,
  number,
  optional,
  optionalText,
  type Read,
  record,
  shaped,
  text,
  textOr,
  withDefault,
} from './schema';

export const WorkflowNode = record({
  id: id(),
  /** What people see, and what references to its output name. */
  name: textOr(''),
  /** The `name` of a node type. */
  node_type: textOr(''),
  position_x: count(),
  position_y: count(),
  parameters: anyRecord(),
  /** What its makers want to remember about it. */
  notes: optional(text()),
});

export const WorkflowConnection = record({
  id: id(),
  /** A node, or a trigger. */
  source_node_id: textOr(''),
  target_node_id: textOr(''),
  source_output: text(),
  target_input: text(),
});

/** What starts a workflow, in the three forms that the pages write. */
export interface TriggerConfiguration {
  schedule?: { cron?: string; timezone?: string };
  webhook?: {
    method?: string;
    path?: string;
    headers?: unknown;
    authentication?: boolean;
    is_public?: boolean;
    body?: unknown;
    query?: unknown;
  };
  app_event?: {
    provider?: string;
    trigger_name?: string;
    trigger_slug?: string;
    connected_account_id?: string;
    config?: unknown;
  };
}

export const WorkflowTrigger = record({
  id: id(),
  workflow_id: textOr(''),
  /** The pages make "schedule", "webhook" and "app_event". */
  type: textOr(''),
  name: text(),
  enabled: optional(flag()),
  /** It arrives as an object, or as the same in JSON text. */
  configuration: withDefault(
    shaped(anything(), (stored): TriggerConfiguration => {
      const configuration = typeof stored === 'string' ? parseRecord(stored) : stored;
      return isRecord(configuration) ? configuration : {};
    }),
    {},
  ),
});

export const Workflow = record({
  id: id(),
  name: textOr(''),
  description: text(),
  status: textOr('DRAFT'),
  /** "computer_use" can't be run from here. */
  workflow_type: text(),
  project_id: text(),
  version: optionalText(),
  /** What it consists of comes only when it is asked for. */
  nodes: listIn(WorkflowNode),
  connections: listIn(WorkflowConnection),
  triggers: listIn(WorkflowTrigger),
});

export const WorkflowExecution = record({
  id: id(),
  workflow_id: textOr(''),
  workflow_name: text(),
  /** "pending", "running", "success", "error", "cancelled" or "timeout". */
  status: textOr('pending'),
  mode: text(),
  trigger_type: text(),
  input: anything(),
  output: anything(),
  error: text(),
  started_at: textOr(''),
  duration_ms: number(),
});

/** The run, or why there is none. */
export const ExecutionReply = record({ id: text(), error: text(), message: text() });

/** What one node of a workflow did in a run. */
export const NodeRun = record({
  id: id(),
  /** The order in which the nodes ran. */
  execution_order: count(),
  node_id: textOr(''),
  node_name: textOr(''),
  node_type: textOr(''),
  status: textOr('pending'),
  input: anything(),
  output: anything(),
  error: text(),
  duration_ms: number(),
});

/** A kind of steps that a workflow can hold. */
export const NodeType = record({
  /** By this nodes say which kind they are of. */
  name: id(),
  display_name: textOr(''),
  description: text(),
  category: text(),
  provider: text(),
  output_schema: anything(),
});

/** What came of a batch of edits. */
export const CanvasSave = record({
  version: text(),
  /** The real ids of what the batch made, by the ids that the canvas gave. */
  created_nodes: optional(dictionary(id())),
  created_connections: optional(dictionary(id())),
});

export type CanvasSave = Read<typeof CanvasSave>;
export type WorkflowNode = Read<typeof WorkflowNode>;
export type WorkflowConnection = Read<typeof WorkflowConnection>;
export type WorkflowTrigger = Read<typeof WorkflowTrigger>;
export type Workflow = Read<typeof Workflow>;
export type WorkflowExecution = Read<typeof WorkflowExecution>;
export type ExecutionReply = Read<typeof ExecutionReply>;
export type NodeRun = Read<typeof NodeRun>;
export type NodeType = Read<typeof NodeType>;

/** Only then its triggers start it, schedules as well as calls and events. Any other is run by hand alone. */
export const isWorkflowActive = ({ status }: Pick<Workflow, 'status'>) => status.toUpperCase() === 'ACTIVE';

/** When a trigger starts its workflow, if a clock does. Older ones say it without a name around it. */
export function scheduleOf({ configuration }: Pick<WorkflowTrigger, 'configuration'>) {
  const [top, schedule] = [recordOf(configuration), recordOf(configuration.schedule)];
  return {
    cron: textOf(schedule.cron) ?? textOf(top.cron),
    timezone: textOf(schedule.timezone) ?? textOf(top.timezone),
  };
}
