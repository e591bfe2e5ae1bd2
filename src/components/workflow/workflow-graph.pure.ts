import { isSameJson } from '@/common/daemon/json-changes.pure';
import type { Workflow, WorkflowNode, WorkflowTrigger } from '@/common/records/workflow';
import type { CanvasEdge, CanvasNode, NodeChanges } from './canvas-records';
import type { WorkflowParameters } from './workflow-daemon-client';

/** Between a workflow as it is stored and as it is drawn. */

const COLUMN = 240;
const ROW = 170;
/** Of the card, so that the canvas can show all of them before it has measured any. */
export const CARD_SIZE = { initialWidth: 94, initialHeight: 94 };

const TRIGGER_NAMES: Record<string, string> = {
  schedule: 'Schedule',
  webhook: 'Webhook',
  app_event: 'App event',
};

const triggerLabel = ({ name, type }: WorkflowTrigger) => name || TRIGGER_NAMES[type] || type;

/** Triggers have no place of their own: they stand before all nodes, beside the first of the workflow and one below the other. */
export function triggerNodes(
  triggers: readonly WorkflowTrigger[],
  nodes: readonly CanvasNode[],
  edges: readonly CanvasEdge[],
): CanvasNode[] {
  const own = nodes.filter(({ type }) => type === 'workflowNode');
  const x = own.length > 0 ? Math.min(...own.map(({ position }) => position.x)) - COLUMN : 0;
  const [first] = firstNodes(own, edges).sort((a, b) => a.position.x - b.position.x);
  const y = first?.position.y ?? 0;
  return triggers.map((trigger, i) => ({
    id: trigger.id,
    type: 'triggerNode',
    position: { x, y: y + i * ROW },
    draggable: false,
    ...CARD_SIZE,
    data: {
      label: triggerLabel(trigger),
      nodeType: trigger.type,
      enabled: trigger.enabled,
      triggerData: trigger,
    },
  }));
}

/** What is set up in each node and trigger, by its id. */
export const settingsIn = ({ nodes, triggers }: Workflow) =>
  new Map<string, WorkflowParameters>([
    ...nodes.map(({ id, parameters }) => [id, parameters ?? {}] as const),
    ...triggers.map((trigger) => [trigger.id, { ...trigger.configuration }] as const),
  ]);

export const canvasNode = (node: WorkflowNode): CanvasNode => ({
  id: node.id,
  type: 'workflowNode',
  position: { x: node.position_x, y: node.position_y },
  ...CARD_SIZE,
  data: { label: node.name, nodeType: node.node_type, parameters: node.parameters ?? {} },
});

/** The node with what was changed of it. */
export function changedNode(node: CanvasNode, changes: NodeChanges): CanvasNode {
  const { data } = node;
  const { name: label = data.label, parameters, enabled = data.enabled } = changes;
  const { triggerData } = data;
  return {
    ...node,
    data: {
      ...data,
      label,
      enabled,
      ...(triggerData
        ? { triggerData: { ...triggerData, ...(parameters && { configuration: parameters }) } }
        : parameters && { parameters }),
    },
  };
}

/** What is drawn, as others have left it. What is being moved or set up here stays as it is. */
export function withOthers(
  shown: readonly CanvasNode[],
  stored: readonly CanvasNode[],
  isOpen: (id: string) => boolean,
): CanvasNode[] {
  const known = new Map(shown.map((node) => [node.id, node]));
  return stored.map((node) => {
    const own = known.get(node.id);
    if (!own || own.dragging) return own ?? node;
    const isSame = isOpen(node.id) || isSameJson(own.data, node.data);
    return { ...own, position: node.position, data: isSame ? own.data : node.data };
  });
}

type Link = Pick<CanvasEdge, 'source' | 'target' | 'sourceHandle' | 'targetHandle'>;

export const canvasEdge = (link: Link & { id: string }, isTriggerConnection: boolean): CanvasEdge => ({
  ...link,
  type: 'deletable',
  data: { isTriggerConnection },
});

export const isLinked = (edges: readonly CanvasEdge[], link: Link): boolean =>
  edges.some(
    (edge) =>
      edge.source === link.source &&
      edge.target === link.target &&
      (edge.sourceHandle ?? 'main') === link.sourceHandle &&
      (edge.targetHandle ?? 'main') === link.targetHandle,
  );

/** The nodes that have none before them. */
export const firstNodes = (nodes: readonly CanvasNode[], edges: readonly CanvasEdge[]): CanvasNode[] =>
  nodes.filter(
    ({ id, type }) =>
      type === 'workflowNode' && !edges.some((edge) => edge.target === id && !edge.data?.isTriggerConnection),
  );

export function toCanvas({ nodes, connections, triggers }: Workflow): {
  nodes: CanvasNode[];
  edges: CanvasEdge[];
} {
  const own = nodes.map(canvasNode);
  const starts = new Set(triggers.map(({ id }) => id));
  const edges = connections.map((link) =>
    canvasEdge(
      {
        id: link.id,
        source: link.source_node_id,
        target: link.target_node_id,
        sourceHandle: link.source_output,
        targetHandle: link.target_input,
      },
      starts.has(link.source_node_id),
    ),
  );
  return { nodes: [...triggerNodes(triggers, own, edges), ...own], edges };
}

/** The ways that lead on from a node, by the names that the workflow service gives them. */
export function outputsOf(nodeType: string, parameters: WorkflowParameters = {}): string[] {
  if (nodeType === 'condition') return ['true', 'false'];
  if (nodeType !== 'switch') return ['main'];
  const rules = Array.isArray(parameters.rules) ? parameters.rules : [];
  const outputs = rules
    .map((rule) => String((rule as { output?: unknown } | null)?.output ?? ''))
    .filter(Boolean);
  return [...new Set([...outputs, String(parameters.fallbackOutput || 'default')])];
}

/** The way on from a node that leads nowhere yet, or else its first. */
export function freeOutput({ id, data }: CanvasNode, edges: readonly CanvasEdge[]): string {
  const used = edges.filter(({ source }) => source === id).map(({ sourceHandle }) => sourceHandle);
  const outputs = outputsOf(data.nodeType, data.parameters);
  return outputs.find((output) => !used.includes(output)) ?? outputs[0]!;
}

/** The one way on from a node that a change of its parameters gave another name. */
export function renamedOutput(
  nodeType: string,
  before: WorkflowParameters | undefined,
  after: WorkflowParameters,
): { from: string; to: string } | undefined {
  const [old, next] = [outputsOf(nodeType, before), outputsOf(nodeType, after)];
  if (old.length !== next.length) return undefined;
  const gone = old.filter((output) => !next.includes(output));
  const come = next.filter((output) => !old.includes(output));
  return gone.length === 1 && come.length === 1 ? { from: gone[0]!, to: come[0]! } : undefined;
}

/** What all nodes take up together, with the words below them. */
export function boundsOfNodes(nodes: readonly CanvasNode[]) {
  const [xs, ys] = [nodes.map(({ position }) => position.x), nodes.map(({ position }) => position.y)];
  const [x, y] = [Math.min(...xs) - 60, Math.min(...ys) - 20];
  return { x, y, width: Math.max(...xs) + 154 - x, height: Math.max(...ys) + 160 - y };
}

/** A name that no other node has: references would lead to the wrong one. */
export function freeName(wanted: string, nodes: readonly CanvasNode[]): string {
  const taken = new Set(nodes.map(({ data }) => data.label));
  let name = wanted;
  for (let i = 2; taken.has(name); i++) name = `${wanted} ${i}`;
  return name;
}

/** A place for a new node: right of the one it follows, below whatever stands there already. */
export function freePlace(nodes: readonly CanvasNode[], after?: CanvasNode): { x: number; y: number } {
  const last =
    after ??
    nodes.reduce<CanvasNode | undefined>(
      (found, node) => (!found || node.position.x > found.position.x ? node : found),
      undefined,
    );
  if (!last) return { x: 0, y: 0 };
  const place = { x: last.position.x + COLUMN, y: last.position.y };
  const stands = ({ position }: CanvasNode) =>
    Math.abs(position.x - place.x) < COLUMN / 2 && Math.abs(position.y - place.y) < ROW / 2;
  while (nodes.some(stands)) place.y += ROW;
  return place;
}
