import type { Edge, Node } from '@xyflow/react';
import type { WorkflowTrigger } from '@/common/records/workflow';
import type { WorkflowParameters } from './workflow-daemon-client';

/** What the canvas of the editor holds. */

type CanvasNodeData = {
  label: string;
  /** The `name` of a node type, or the type of a trigger. */
  nodeType: string;
  /** Of workflow nodes. */
  parameters?: WorkflowParameters;
  /** Of triggers: `false` when it is switched off. */
  enabled?: boolean;
  triggerData?: WorkflowTrigger;
};
export type CanvasNode = Node<CanvasNodeData, 'triggerNode' | 'workflowNode'>;

type CanvasEdgeData = {
  /** It leaves a trigger. */
  isTriggerConnection?: boolean;
  label?: string;
};
export type CanvasEdge = Edge<CanvasEdgeData>;

/** What a person changed of a node or trigger; absent is unchanged. */
export interface NodeChanges {
  name?: string;
  /** Of a trigger: its configuration. */
  parameters?: WorkflowParameters;
  /** Of a trigger. */
  enabled?: boolean;
}

/** What every panel is given that edits one node, or one trigger. */
export interface NodePanelProps {
  node: { id: string; type: string };
  /** The node's parameters; for a trigger its configuration, such as `{schedule: {cron, timezone}}`. */
  parameters: WorkflowParameters;
  /** Takes the whole new record. It is saved by itself soon after. */
  onParametersChange: (parameters: WorkflowParameters) => void;
  projectId: string;
  workflowId: string;
  nodes: CanvasNode[];
  edges: CanvasEdge[];
}
