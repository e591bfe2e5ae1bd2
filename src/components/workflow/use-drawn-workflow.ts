'use client';

import { addEdge, type Connection, useEdgesState, useNodesState, useReactFlow } from '@xyflow/react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { toast } from 'sonner';
import { isSameJson } from '@/common/daemon/json-changes.pure';
import type { NodeType, Workflow } from '@/common/records/workflow';
import { useSharedRead } from '@/src/quarn-client/shared-read';
import { addTrigger, newWebhook } from './add-trigger';
import type { CanvasEdge, CanvasNode, NodeChanges } from './canvas-records';
import { ownTimeZone } from './trigger-schedule.pure';
import { useWorkflowSave } from './use-workflow-save';
import { renameReferences } from './variable-fields.pure';
import { deleteWorkflowTrigger, getWorkflowById, type WorkflowParameters } from './workflow-daemon-client';
import {
  canvasEdge,
  canvasNode,
  changedNode,
  firstNodes,
  freeName,
  freeOutput,
  freePlace,
  isLinked,
  outputsOf,
  renamedOutput,
  toCanvas,
  triggerNodes,
  withOthers,
} from './workflow-graph.pure';

/** Kinds of nodes that start a workflow: picking one makes a trigger, because only triggers are watched. */
const NEW_TRIGGERS: Record<string, (workflowId: string) => object> = {
  schedule: () => ({ schedule: { cron: '0 9 * * *', timezone: ownTimeZone() } }),
  webhook: newWebhook,
};

/** A workflow as it is drawn. Every change shows at once, and is saved by itself. */
export function useDrawnWorkflow(workflow: Workflow) {
  const { id: workflowId } = workflow;
  const first = useMemo(() => toCanvas(workflow), [workflow]);
  const [nodes, setNodes, showNodeChanges] = useNodesState<CanvasNode>(first.nodes);
  const [edges, setEdges, onEdgesChange] = useEdgesState<CanvasEdge>(first.edges);
  const { getEdges } = useReactFlow<CanvasNode, CanvasEdge>();
  const saving = useWorkflowSave(workflow);
  const { triggers } = saving;
  /** Triggers that lead on already, or were left alone on purpose. */
  const wired = useRef<ReadonlySet<string>>(triggers.current);

  const [latest, setLatest] = useState(workflow);
  // Others draw here, too: in another window, on another computer, or as agents.
  const { data: read, refreshing } = useSharedRead(
    `workflow being drawn ${workflowId}`,
    async () => {
      const since = saving.settledSince();
      const { data, status } = await getWorkflowById(workflowId);
      return data || status === 404 ? { data, since } : null;
    },
    { about: { kind: 'workflows', of: { workflowId } } },
  );
  const open = nodes.flatMap(({ id, selected }) => (selected ? [id] : []));
  const isOpen = (id: string) => open.includes(id);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is new is read; saving what one does here reads again
  useEffect(() => {
    if (!read?.data || !read.since || read.since !== saving.settledSince()) return;
    setLatest(read.data);
    triggers.current = new Set(read.data.triggers.map(({ id }) => id));
    const stored = toCanvas(saving.takeOver(read.data, isOpen));
    wired.current = new Set([...wired.current, ...stored.edges.map(({ source }) => source)]);
    setNodes((shown) => withOthers(shown, stored.nodes, isOpen));
    setEdges((shown) => stored.edges.map((edge) => shown.find(({ id }) => id === edge.id) ?? edge));
  }, [read]);
  // What others made of a node while it was set up here shows once it is left.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the rest of what is read shows at once
  useEffect(() => {
    if (!read?.data || !read.since || read.since !== saving.settledSince()) return;
    const stored = toCanvas(saving.takeOver(read.data, isOpen)).nodes;
    const theirs = new Map(stored.map(({ id, data }) => [id, data]));
    setNodes((shown) =>
      shown.map((node) => {
        const data = isOpen(node.id) ? undefined : theirs.get(node.id);
        return data && !isSameJson(node.data, data) ? { ...node, data } : node;
      }),
    );
  }, [open.join()]);

  const connect = ({ source, target, sourceHandle, targetHandle }: Connection) => {
    const link = {
      source,
      target,
      sourceHandle: sourceHandle ?? 'main',
      targetHandle: targetHandle ?? 'main',
    };
    // Drawn twice it would be stored twice, and only one of them could be deleted.
    if (isLinked(getEdges(), link)) return;
    const id = `new-${crypto.randomUUID()}`;
    saving.createConnection(id, source, target, link.sourceHandle, link.targetHandle);
    const edge = canvasEdge({ id, ...link }, triggers.current.has(source));
    setEdges((shown) => addEdge<CanvasEdge>(edge, shown));
  };

  const disconnect = ({ id }: CanvasEdge) => {
    saving.deleteConnection(id);
    setEdges((shown) => shown.filter((edge) => edge.id !== id));
  };

  const onNodesChange: typeof showNodeChanges = (changes) => {
    showNodeChanges(changes);
    // Also from the keyboard.
    for (const { id, position, dragging } of changes.getByType('position'))
      if (position && !dragging) saving.moveNode(id, position.x, position.y);
  };

  const readTriggers = async () => {
    // What is saved while this is read may or may not be in it.
    const before = saving.unsaved();
    const { data: stored, error } = await getWorkflowById(workflowId);
    if (error) return void toast.error(`The triggers couldn’t be read. ${error.message}`);
    const { triggers: found } = stored;
    const added = found.filter(({ id }) => !wired.current.has(id));
    triggers.current = new Set(found.map(({ id }) => id));
    wired.current = triggers.current;
    // A new trigger starts what has nothing before it.
    const starts = firstNodes(nodes, edges);
    for (const { id: source } of added)
      for (const { id: target } of starts)
        connect({ source, target, sourceHandle: 'main', targetHandle: 'main' });
    setNodes((shown) => {
      const own = shown.filter(({ type }) => type === 'workflowNode');
      const known = new Map(shown.map((node) => [node.id, node]));
      const now = saving.unsaved();
      const drawn = triggerNodes(found, own, edges).map((node) => {
        const { data } = changedNode(node, { ...before.get(node.id), ...now.get(node.id) });
        return { ...node, ...known.get(node.id), position: node.position, data };
      });
      return [...drawn, ...own];
    });
  };

  /** A way on from a node that got another name still leads where it led. With one that is gone, its connections go. */
  const followOutputs = ({ id, data }: CanvasNode, parameters: WorkflowParameters) => {
    const left = outputsOf(data.nodeType, parameters);
    const gone = outputsOf(data.nodeType, data.parameters).filter((output) => !left.includes(output));
    const moved = edges.filter((edge) => edge.source === id && gone.includes(edge.sourceHandle ?? 'main'));
    if (moved.length === 0) return;
    for (const edge of moved) saving.deleteConnection(edge.id);
    setEdges((shown) => shown.filter((edge) => !moved.includes(edge)));
    const renamed = renamedOutput(data.nodeType, data.parameters, parameters);
    if (!renamed) return;
    for (const { target, targetHandle = null } of moved)
      connect({ source: id, target, sourceHandle: renamed.to, targetHandle });
  };

  /** References name nodes by their names. */
  const followName = ({ data: { label } }: CanvasNode, name: string) => {
    for (const { id, data } of nodes) {
      const parameters = data.parameters && renameReferences(data.parameters, label, name);
      if (parameters && parameters !== data.parameters) change(id, { parameters });
    }
  };

  const change = (id: string, changes: NodeChanges) => {
    const node = nodes.find((one) => one.id === id);
    if (node && changes.parameters) followOutputs(node, changes.parameters);
    if (node?.type === 'workflowNode' && changes.name) followName(node, changes.name);
    setNodes((shown) => shown.map((one) => (one.id === id ? changedNode(one, changes) : one)));
    saving.change(id, changes);
  };

  const addStart = async ({ name: type, display_name: name }: NodeType, configuration: object) => {
    const added = await addTrigger(workflowId, { type, name, configuration });
    if (!added.ok) return void toast.error(`The trigger couldn’t be added. ${added.error.message}`);
    await readTriggers();
    return added.data.id;
  };

  const addStep = ({ name: type, display_name: title }: NodeType, after?: CanvasNode) => {
    const id = `new-${crypto.randomUUID()}`;
    const name = freeName(title, nodes);
    const { x, y } = freePlace(nodes, after);
    saving.createNode(id, name, type, x, y);
    const node = canvasNode({ id, name, node_type: type, position_x: x, position_y: y, parameters: {} });
    setNodes((shown) => [...shown, node]);
    // Every trigger starts the first step, whichever of them is chosen.
    const isFirst = nodes.every((one) => one.type === 'triggerNode');
    for (const before of isFirst ? nodes : after ? [after] : [])
      connect({
        source: before.id,
        target: id,
        sourceHandle: freeOutput(before, edges),
        targetHandle: 'main',
      });
    return id;
  };

  /** Nodes that are gone from the canvas go from the service, too. */
  const forget = async (gone: readonly CanvasNode[]) => {
    for (const { id, type } of gone) {
      saving.forget(id);
      if (type !== 'triggerNode') {
        saving.deleteNode(id);
        continue;
      }
      const { error } = await deleteWorkflowTrigger(id);
      if (error) {
        toast.error(`The trigger couldn’t be deleted. ${error.message}`);
        await readTriggers();
      }
    }
  };

  return {
    /** The workflow itself, as others have left it. */
    latest,
    /** Somebody has deleted it. */
    isGone: read !== null && !read.data && !refreshing,
    nodes,
    edges,
    onNodesChange,
    onEdgesChange,
    saving,
    connect,
    disconnect,
    change,
    forget,
    readTriggers,
    /** Answers its id, unless it couldn't be added. `after` leads on to it. */
    async add(type: NodeType, after?: CanvasNode): Promise<string | undefined> {
      const configuration = NEW_TRIGGERS[type.name]?.(workflowId);
      return configuration ? addStart(type, configuration) : addStep(type, after);
    },
    async remove(node: CanvasNode) {
      setNodes((shown) => shown.filter(({ id }) => id !== node.id));
      setEdges((shown) => shown.filter(({ source, target }) => source !== node.id && target !== node.id));
      await forget([node]);
    },
    /** Alone, or none. */
    select: (id: string | null) =>
      setNodes((shown) => shown.map((node) => ({ ...node, selected: node.id === id }))),
  };
}
