'use client';

import '@xyflow/react/dist/base.css';

import {
  addEdge,
  Background,
  BackgroundVariant,
  type Connection,
  Controls,
  getViewportForBounds,
  ReactFlow,
  ReactFlowProvider,
  useEdgesState,
  useNodesState,
  useReactFlow,
} from '@xyflow/react';
import { Plus, Zap } from 'lucide-react';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { toast } from 'sonner';
import { Button, ConfirmDialog, EmptyState, SidePane, useResizablePane } from '@/src/components/kit';
import { addTrigger, newWebhook, syncSchedules } from './add-trigger';
import type { CanvasEdge, CanvasNode } from './canvas-records';
import { EditorHeader, isActive, type Pane } from './editor-header';
import { DeletableEdge, TriggerNode, WorkflowNodeCard } from './editor-nodes';
import { ExecutionHistory, ExecutionOverlay } from './executions';
import { type NodeChanges, NodePanelHost } from './node-panel-host';
import { NodePicker } from './node-picker';
import { RunDialog } from './run-dialog';
import { TriggerPanel } from './trigger-panels';
import { ownTimeZone } from './trigger-schedule.pure';
import { type SaveStatus, useCanvasSave } from './use-canvas-save';
import { useNodeChanges } from './use-node-changes';
import { renameReferences } from './variable-fields.pure';
import {
  deleteWorkflowTrigger,
  getWorkflowById,
  type NodeType,
  updateNode,
  updateWorkflowTrigger,
  type Workflow,
  type WorkflowParameters,
} from './workflow-daemon-client';
import {
  boundsOf,
  CARD_SIZE,
  canvasNode,
  freeName,
  freePlace,
  outputsOf,
  renamedOutput,
  toCanvas,
  triggerNodes,
} from './workflow-graph.pure';

const NODE_LOOKS = { triggerNode: TriggerNode, workflowNode: WorkflowNodeCard };
const EDGE_LOOKS = { deletable: DeletableEdge };
const MIN_ZOOM = 0.2;
/** Below it, the names of nodes can't be read. */
const READABLE_ZOOM = 0.6;

/** Kinds of nodes that start a workflow: picking one makes a trigger, because only triggers are watched. */
const NEW_TRIGGERS: Record<string, (workflowId: string) => object> = {
  schedule: () => ({ schedule: { cron: '0 9 * * *', timezone: ownTimeZone() } }),
  webhook: newWebhook,
};

interface EditorProps {
  workflow: Workflow;
  projectId: string;
  /** What starts it is still to be chosen. */
  choosesStart: boolean;
}

export default function WorkflowEditor(props: EditorProps) {
  return (
    <ReactFlowProvider>
      <Editor {...props} />
    </ReactFlowProvider>
  );
}

/** Draws one workflow. Every change is saved by itself. */
function Editor({ workflow, projectId, choosesStart }: EditorProps) {
  const { id: workflowId } = workflow;
  const first = useMemo(() => toCanvas(workflow), [workflow]);
  const [nodes, setNodes, onNodesChange] = useNodesState<CanvasNode>(first.nodes);
  const [edges, setEdges, onEdgesChange] = useEdgesState<CanvasEdge>(first.edges);
  const [name, setName] = useState(workflow.name);
  const [status, setStatus] = useState(workflow.status);
  const [pane, setPane] = useState<Pane>(choosesStart && !workflow.triggers?.length ? 'triggers' : null);
  const [picking, setPicking] = useState(false);
  const [running, setRunning] = useState(false);
  const [shownRun, setShownRun] = useState<string | null>(null);
  const [deleting, setDeleting] = useState<{ nodes: CanvasNode[]; answer: (yes: boolean) => void } | null>(
    null,
  );
  const { getEdges, getNode, getNodes, getViewport, setCenter, setViewport } = useReactFlow<
    CanvasNode,
    CanvasEdge
  >();
  const area = useRef<HTMLDivElement>(null);
  /** The next look at the chosen node takes in all others too. */
  const showAll = useRef(false);
  const side = useResizablePane('brimlet-workflow-pane', { initialRatio: 0.38 });

  // The canvas keeps the ids that it gave; what leaves for the service has the real ones.
  const realIds = useRef(new Map<string, string>());
  const real = (id: string) => realIds.current.get(id) ?? id;
  const isNew = (id: string) => id.startsWith('new-') && !realIds.current.has(id);

  const { saver, status: recordStatus } = useNodeChanges<NodeChanges>(async (id, changes) => {
    const { name: label, parameters, enabled } = changes;
    const named = label === undefined ? {} : { name: label };
    if (triggers.current.has(id)) {
      const payload = {
        ...named,
        ...(parameters && { configuration: parameters }),
        ...(enabled !== undefined && { enabled }),
      };
      const { error } = await updateWorkflowTrigger({ triggerId: id, payload });
      syncSchedules(projectId);
      return error?.message ?? null;
    }
    if (isNew(id)) await canvas.flush();
    if (isNew(id)) return 'The step itself isn’t saved yet.';
    const payload = { ...named, ...(parameters && { parameters }) };
    const { error } = await updateNode({ nodeId: real(id), payload });
    return error?.message ?? null;
  });
  const canvas = useCanvasSave(workflowId, workflow.version, {
    onIdReconciled: (tempId, id) => realIds.current.set(tempId, id),
  });
  const triggers = useRef(new Set(workflow.triggers?.map(({ id }) => id)));

  const selected = nodes.filter((node) => node.selected);
  const chosen = selected.length === 1 ? selected[0] : undefined;

  const connect = useCallback(
    ({ source, target, sourceHandle, targetHandle }: Connection) => {
      const id = `new-${crypto.randomUUID()}`;
      const [output, input] = [sourceHandle ?? 'main', targetHandle ?? 'main'];
      // Drawn twice it would be stored twice, and only one of them could be deleted.
      const isThere = getEdges().some(
        (edge) =>
          edge.source === source &&
          edge.target === target &&
          (edge.sourceHandle ?? 'main') === output &&
          (edge.targetHandle ?? 'main') === input,
      );
      if (isThere) return;
      const isTriggerConnection = triggers.current.has(source);
      canvas.createConnection(
        id,
        realIds.current.get(source) ?? source,
        realIds.current.get(target) ?? target,
        output,
        input,
      );
      setEdges((shown) =>
        addEdge<CanvasEdge>(
          {
            id,
            type: 'deletable',
            source,
            target,
            sourceHandle: output,
            targetHandle: input,
            data: { isTriggerConnection },
          },
          shown,
        ),
      );
    },
    [canvas.createConnection, getEdges, setEdges],
  );

  /** False when that would make it smaller than it may be. */
  const showEverything = useCallback(
    (duration = 0, smallest = MIN_ZOOM) => {
      const [shown, place] = [getNodes(), area.current];
      if (shown.length === 0 || !place) return true;
      const { clientWidth, clientHeight } = place;
      const view = getViewportForBounds(boundsOf(shown), clientWidth, clientHeight, MIN_ZOOM, 1, 0.05);
      if (view.zoom < smallest) return false;
      void setViewport(view, { duration });
      return true;
    },
    [getNodes, setViewport],
  );

  // The panel beside the canvas must not push out of sight what it is about.
  const chosenId = pane === 'node' ? chosen?.id : undefined;
  const edge = chosen ? chosen.position.x + CARD_SIZE.initialWidth : 0;
  const latestEdge = useRef(edge);
  latestEdge.current = edge;
  useEffect(() => {
    if (!chosenId) return;
    // The canvas has its new width by then.
    const timer = setTimeout(() => {
      if (showAll.current) {
        showAll.current = false;
        const node = showEverything(200, READABLE_ZOOM) ? undefined : getNode(chosenId);
        if (!node) return;
        const middle = CARD_SIZE.initialWidth / 2;
        const zoom = Math.max(getViewport().zoom, READABLE_ZOOM);
        const { x, y } = node.position;
        return void setCenter(x + middle, y + middle, { zoom, duration: 200 });
      }
      const { x, y, zoom } = getViewport();
      const hidden =
        latestEdge.current * zoom + x + 60 - (area.current?.clientWidth ?? Number.POSITIVE_INFINITY);
      if (hidden > 0) void setViewport({ x: x - hidden, y, zoom }, { duration: 200 });
    }, 100);
    return () => clearTimeout(timer);
  }, [chosenId, showEverything, getNode, getViewport, setCenter, setViewport]);

  const reloadTriggers = async () => {
    const { data: stored, error } = await getWorkflowById(workflowId);
    if (error) return void toast.error(`The triggers couldn’t be read. ${error.message}`);
    const { triggers: found = [] } = stored;
    const added = found.filter(({ id }) => !triggers.current.has(id));
    triggers.current = new Set(found.map(({ id }) => id));
    // A new trigger starts what has nothing before it.
    const starts = nodes.filter(
      ({ id, type }) =>
        type === 'workflowNode' &&
        !edges.some((link) => link.target === id && !link.data?.isTriggerConnection),
    );
    for (const { id } of added)
      for (const start of starts)
        connect({ source: id, target: start.id, sourceHandle: 'main', targetHandle: 'main' });
    setNodes((shown) => {
      const own = shown.filter(({ type }) => type === 'workflowNode');
      return [...triggerNodes(found, own), ...own];
    });
  };

  /** Chooses one node alone, and shows its panel; from the keyboard and for a new node, it is gone into. */
  const choose = (id: string, enter = false) => {
    setNodes((shown) => shown.map((node) => ({ ...node, selected: node.id === id })));
    setPane('node');
    const first = '[data-node-fields] :is(input, textarea, button, [contenteditable])';
    const goInto = () => {
      // Some are quicker with the mouse.
      if (document.activeElement?.closest('[data-node-fields], [role=dialog], [role=menu]')) return;
      side.containerRef.current?.querySelector<HTMLElement>(first)?.focus();
    };
    // By then the panel is there, and a dialog that was open has given the focus back.
    if (enter) setTimeout(goInto, 100);
  };

  const add = async ({ name: type, display_name: title }: NodeType) => {
    showAll.current = true;
    const configuration = NEW_TRIGGERS[type]?.(workflowId);
    if (configuration) {
      const added = await addTrigger(projectId, workflowId, { type, name: title, configuration });
      if (!added.ok) return void toast.error(`The trigger couldn’t be added. ${added.error.message}`);
      await reloadTriggers();
      choose(added.data.id, true);
    } else {
      const id = `new-${crypto.randomUUID()}`;
      const label = freeName(title, nodes);
      const position = freePlace(nodes, chosen);
      canvas.createNode(id, label, type, position.x, position.y);
      setNodes((shown) => [
        ...shown,
        canvasNode({
          id,
          name: label,
          node_type: type,
          position_x: position.x,
          position_y: position.y,
          parameters: {},
        }),
      ]);
      if (chosen) {
        const used = edges
          .filter(({ source }) => source === chosen.id)
          .map(({ sourceHandle }) => sourceHandle);
        const outputs = outputsOf(chosen.data.nodeType, chosen.data.parameters);
        const sourceHandle = outputs.find((output) => !used.includes(output)) ?? outputs[0]!;
        connect({ source: chosen.id, target: id, sourceHandle, targetHandle: 'main' });
      } else if (nodes.every(({ type }) => type === 'triggerNode')) {
        for (const { id: source } of nodes)
          connect({ source, target: id, sourceHandle: 'main', targetHandle: 'main' });
      }
      choose(id, true);
    }
  };

  /** A way on from a node that got another name still leads where it led. */
  const followOutputs = ({ id, data }: CanvasNode, parameters: WorkflowParameters) => {
    const renamed = renamedOutput(data.nodeType, data.parameters, parameters);
    const moved = edges.filter((edge) => edge.source === id && edge.sourceHandle === renamed?.from);
    if (!renamed || moved.length === 0) return;
    for (const edge of moved) canvas.deleteConnection(real(edge.id));
    setEdges((shown) => shown.filter((edge) => !moved.includes(edge)));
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
    setNodes((shown) =>
      shown.map((node) => {
        if (node.id !== id) return node;
        const { name: label = node.data.label, parameters, enabled = node.data.enabled } = changes;
        const { triggerData } = node.data;
        return {
          ...node,
          data: {
            ...node.data,
            label,
            enabled,
            ...(triggerData
              ? { triggerData: { ...triggerData, ...(parameters && { configuration: parameters }) } }
              : parameters && { parameters }),
          },
        };
      }),
    );
    saver.change(id, changes);
  };

  const forget = async (gone: CanvasNode[]) => {
    for (const { id, type } of gone) {
      saver.forget(id);
      if (type !== 'triggerNode') canvas.deleteNode(real(id));
      else {
        const { error } = await deleteWorkflowTrigger(id);
        if (error) {
          toast.error(`The trigger couldn’t be deleted. ${error.message}`);
          await reloadTriggers();
        } else syncSchedules(projectId);
      }
    }
    setPane((shown) => (shown === 'node' ? null : shown));
  };

  const askToDelete = (asked: CanvasNode[]) =>
    new Promise<boolean>((answer) => setDeleting({ nodes: asked, answer }));

  const remove = async (node: CanvasNode) => {
    if (!(await askToDelete([node]))) return;
    setNodes((shown) => shown.filter(({ id }) => id !== node.id));
    setEdges((shown) => shown.filter(({ source, target }) => source !== node.id && target !== node.id));
    await forget([node]);
  };

  /** A run takes the workflow as it is stored. */
  const run = async () => {
    await canvas.flush();
    const saved = await saver.flush();
    if (saved && !canvas.hasUnsaved()) setRunning(true);
    else toast.error('Your last changes aren’t saved yet, so the run would do without them. Try again soon.');
  };

  return (
    <div className="flex h-full min-h-0 flex-col bg-surface">
      <EditorHeader
        workflowId={workflowId}
        name={name}
        status={status}
        pane={pane}
        saveStatus={worse(canvas.saveStatus, recordStatus)}
        onRename={setName}
        onStatusChange={(next) => {
          setStatus(next);
          // Being active starts nothing by itself.
          if (isActive(next) && triggers.current.size === 0) setPane('triggers');
          syncSchedules(projectId);
        }}
        onPaneChange={setPane}
        onAdd={() => setPicking(true)}
        onRun={() => void run()}
      />
      <div ref={side.containerRef} className="flex min-h-0 flex-1">
        <div ref={area} className="relative min-w-0 flex-1">
          <ReactFlow<CanvasNode, CanvasEdge>
            nodes={nodes}
            edges={edges}
            nodeTypes={NODE_LOOKS}
            edgeTypes={EDGE_LOOKS}
            onNodesChange={(changes) => {
              onNodesChange(changes);
              // Also from the keyboard.
              for (const { id, position, dragging } of changes.getByType('position'))
                if (position && !dragging) canvas.updateNodePosition(real(id), position.x, position.y);
            }}
            onEdgesChange={onEdgesChange}
            onConnect={connect}
            onBeforeDelete={async ({ nodes: asked }) => asked.length === 0 || askToDelete(asked)}
            onNodesDelete={(gone) => void forget(gone)}
            onEdgesDelete={(gone) => {
              for (const { id } of gone) canvas.deleteConnection(real(id));
            }}
            onNodeClick={({ ctrlKey, metaKey }, node) => {
              // With either key, a node joins those that are chosen already.
              if (!ctrlKey && !metaKey) choose(node.id);
            }}
            onKeyDown={(event) => {
              const focused =
                event.target instanceof HTMLElement && event.target.closest('.react-flow__node');
              if (event.key === 'Enter' && focused) choose((focused as HTMLElement).dataset.id!, true);
            }}
            onPaneClick={() => setPane((shown) => (shown === 'node' ? null : shown))}
            isValidConnection={({ source, target }) => source !== target}
            deleteKeyCode={['Delete', 'Backspace']}
            onInit={() => showEverything()}
            // A lifted connection would cover the button on it.
            elevateEdgesOnSelect={false}
            minZoom={MIN_ZOOM}
            proOptions={{ hideAttribution: true }}
          >
            <Background variant={BackgroundVariant.Dots} gap={20} color="var(--bm-border-control)" />
            <Controls
              showInteractive={false}
              fitViewOptions={{ maxZoom: 1 }}
              className="overflow-hidden rounded-md border bg-raised shadow-sm [&_button]:grid [&_button]:size-7 [&_button]:place-items-center [&_button]:border-0 [&_button]:bg-transparent [&_button]:hover:bg-accent [&_svg]:size-3 [&_svg]:fill-(--bm-text-secondary)"
            />
          </ReactFlow>
          {nodes.length === 0 ? (
            <div className="pointer-events-none absolute inset-0 grid place-items-center">
              <EmptyState
                className="pointer-events-auto"
                icon={<Zap />}
                title="An empty workflow"
                action={
                  <Button size="sm" onClick={() => setPicking(true)}>
                    <Plus /> Add the first node
                  </Button>
                }
              >
                Nodes do the work, one after another. Add a trigger to have it start by itself.
              </EmptyState>
            </div>
          ) : null}
        </div>
        {pane === 'node' && chosen ? (
          <SidePane label="Settings of the node" pane={side}>
            <NodePanelHost
              key={chosen.id}
              node={chosen}
              nodes={nodes}
              edges={edges}
              projectId={projectId}
              workflowId={workflowId}
              note={
                chosen.data.triggerData && chosen.data.nodeType !== 'schedule' && !isActive(status)
                  ? 'This trigger works once the workflow is active.'
                  : undefined
              }
              onChange={(changes) => change(chosen.id, changes)}
              onDelete={() => void remove(chosen)}
              onClose={() => setPane(null)}
            />
          </SidePane>
        ) : pane === 'history' ? (
          <SidePane label="Executions" pane={side}>
            <ExecutionHistory workflowId={workflowId} shown={shownRun} onOpen={setShownRun} />
          </SidePane>
        ) : pane === 'triggers' ? (
          <SidePane label="Triggers" pane={side}>
            <TriggerPanel
              projectId={projectId}
              workflowId={workflowId}
              active={isActive(status)}
              onChanged={() => void reloadTriggers().then(() => setTimeout(showEverything, 100, 200))}
            />
          </SidePane>
        ) : null}
      </div>
      <NodePicker open={picking} onOpenChange={setPicking} onAddNode={(type) => void add(type)} />
      <RunDialog
        open={running}
        onOpenChange={setRunning}
        workflow={{ ...workflow, name }}
        watched
        onExecuted={({ id }) => id && setShownRun(id)}
      />
      {shownRun ? <ExecutionOverlay executionId={shownRun} onClose={() => setShownRun(null)} /> : null}
      {deleting ? (
        <ConfirmDialog
          title={
            deleting.nodes.length === 1
              ? `Delete “${deleting.nodes[0]!.data.label}”?`
              : `Delete ${deleting.nodes.length} nodes?`
          }
          description={`${
            deleting.nodes.length === 1
              ? 'Its settings and connections go with it'
              : 'Their settings and connections go with them'
          }. This can’t be undone.`}
          action="Delete"
          onConfirm={async () => {
            deleting.answer(true);
            return null;
          }}
          onClose={() => {
            // An answer that was given already stands.
            deleting.answer(false);
            setDeleting(null);
          }}
        />
      ) : null}
    </div>
  );
}

const GRAVITY = ['idle', 'saved', 'saving'];
const weight = (status: SaveStatus) =>
  typeof status === 'string' ? GRAVITY.indexOf(status) : GRAVITY.length;
const worse = (a: SaveStatus, b: SaveStatus) => (weight(a) > weight(b) ? a : b);
