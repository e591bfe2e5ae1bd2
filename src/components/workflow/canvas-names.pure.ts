/*
 * Collects labels and outputs by node id, then returns copies of the nodes and edges with an
 * `ariaLabel` composed from them; the arrays passed in stay untouched.
 */
import { getNodeTypeDisplayName } from '@/src/components/connections/node-types';
import type { CanvasEdge, CanvasNode } from './canvas-records';
import { namesSchedule } from './trigger-name.pure';
import { scheduleSummary } from './trigger-schedule.pure';
import { outputsOf } from './workflow-graph.pure';

/** Nodes and connections with the words by which those know them who hear the canvas. */
export function withNames(nodes: readonly CanvasNode[], edges: readonly CanvasEdge[]) {
  const labels = new Map(nodes.map(({ id, data }) => [id, data.label]));
  // A target without a node is dropped, and the set says a label once even if several edges lead
  // to it.
  const next = (id: string) => [
    ...new Set(edges.flatMap(({ source, target }) => (source === id ? (labels.get(target) ?? []) : []))),
  ];
  const outputs = new Map(nodes.map(({ id, data }) => [id, outputsOf(data.nodeType, data.parameters)]));
  const named = nodes.map((node) => {
    const { label, nodeType, triggerData, enabled } = node.data;
    // False when the label already tells the schedule, so the kind falls back to "Trigger" instead
    // of saying it twice.
    const summary = triggerData && !namesSchedule(label, triggerData) && scheduleSummary(triggerData);
    const kind = triggerData ? summary || 'Trigger' : getNodeTypeDisplayName(nodeType);
    // Blanks are filtered out below. An absent `enabled` counts as on.
    const words = [label, kind === label ? '' : kind, enabled === false ? 'switched off' : ''];
    const after = next(node.id);
    if (after.length > 0) words.push(`leads to ${after.join(' and ')}`);
    return { ...node, ariaLabel: words.filter(Boolean).join(', ') };
  });
  const joined = edges.map((edge) => {
    // The output is named just where the source has several to tell apart, as in "From Check, true
    // to Send".
    const way = (outputs.get(edge.source)?.length ?? 0) > 1 ? `, ${edge.sourceHandle}` : '';
    return { ...edge, ariaLabel: `From ${labels.get(edge.source)}${way} to ${labels.get(edge.target)}` };
  });
  return { nodes: named, edges: joined };
}
