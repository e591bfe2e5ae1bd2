'use client';

import { isWorkflowActive, type NodeType, type Workflow } from '@/common/records/workflow';
import '@xyflow/react/dist/base.css';

import { Background, BackgroundVariant, Controls, ReactFlow, ReactFlowProvider } from '@xyflow/react';
import { Plus, Zap } from 'lucide-react';
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { toast } from 'sonner';
import { Button, EmptyState, SidePane, useResizablePane } from '@/src/components/kit';
import { offerFocus } from '@/src/components/kit/stray-clicks';
import { isIdle } from '@/src/components/kit/use-return-focus';
import { withNames } from './canvas-names.pure';
import type { CanvasEdge, CanvasNode } from './canvas-records';
import { DeleteNodes } from './delete-nodes';
import { EditorHeader, type Pane } from './editor-header';
import { DeletableEdge, TriggerNode, WorkflowNodeCard } from './editor-nodes';
import { ExecutionHistory, ExecutionOverlay } from './executions';
import { InactiveNote } from './inactive-note';
import { MissingModel } from './missing-model';
import { NodePanelHost } from './node-panel-host';
import { NodePicker } from './node-picker';
import { RunDialog } from './run-dialog';
import { TriggerPanel } from './trigger-panels';
import { RUNS_WITHOUT_CHANGES } from './unsaved-work';
import { MIN_ZOOM, useCanvasLook } from './use-canvas-look';
import { useDrawnWorkflow } from './use-drawn-workflow';
import { useHeld } from './use-held';
import { SCHEDULES_RUN } from './workflow-badges.pure';
import { activateWorkflow, deactivateWorkflow } from './workflow-daemon-client';

/**
 * React Flow compares this object by identity, so it stands outside the component: a new one on
 * each render would mount the nodes afresh. Its keys are the type values that triggerNodes and
 * canvasNode write into a node.
 */
const NODE_LOOKS = { triggerNode: TriggerNode, workflowNode: WorkflowNodeCard };
/**
 * The key is the type that canvasEdge gives to each connection; it is kept outside the component
 * for the same reason.
 */
const EDGE_LOOKS = { deletable: DeletableEdge };

interface EditorProps {
  /**
   * Gives the id, the first choice of pane and the basis for the run dialog. The name and status
   * on show start from what useDrawnWorkflow calls latest, not from here.
   */
  workflow: Workflow;
  projectId: string;
  /** What starts it is still to be chosen. */
  choosesStart: boolean;
  /** Somebody has deleted it. */
  onGone: () => void;
}

/**
 * The provider stands around Editor instead of inside it, because a component can't read a context
 * that it provides in its own output. Hooks called in Editor's body can thus reach the canvas's
 * store.
 */
export default function WorkflowEditor(props: EditorProps) {
  return (
    <ReactFlowProvider>
      <Editor {...props} />
    </ReactFlowProvider>
  );
}

/** Draws one workflow. Every change is saved by itself. */
function Editor({ workflow, projectId, choosesStart, onGone }: EditorProps) {
  const { id: workflowId } = workflow;
  const drawn = useDrawnWorkflow(workflow);
  const { latest, isGone, nodes, edges, saving } = drawn;
  // Reads the newest onGone without being a dependency. A parent that passes a new function on
  // each render therefore doesn't make the effect below run again; only a change of isGone does.
  const leave = useEffectEvent(onGone);
  useEffect(() => {
    if (isGone) leave();
  }, [isGone]);
  // Only the canvas draws these. The selection, the panel, the model note and the check for an
  // empty workflow all use the nodes as they come from drawn.
  const named = useMemo(() => withNames(nodes, edges), [nodes, edges]);
  const [name, setName] = useHeld(latest.name);
  const [status, setStatus] = useHeld(latest.status);
  // Read once, as a first value: the triggers open by themselves only if a start is to be chosen
  // and there is none yet. Closing the pane later isn't undone by another render.
  const [pane, setPane] = useState<Pane>(choosesStart && workflow.triggers.length === 0 ? 'triggers' : null);
  const [picking, setPicking] = useState(false);
  const [running, setRunning] = useState(false);
  // The id of the run laid over the editor. Both the history and the run dialog set it, so a run
  // just started opens the same overlay as an old one.
  const [shownRun, setShownRun] = useState<string | null>(null);
  // A question under way: the nodes it is about, and the function that settles the promise
  // askToDelete gave out. Null means that nothing is asked.
  const [deleting, setDeleting] = useState<{ nodes: CanvasNode[]; answer: (yes: boolean) => void } | null>(
    null,
  );
  const selected = nodes.filter((node) => node.selected);
  // The panel needs exactly one node. With two selected this is undefined and the panel is hidden,
  // though pane is still 'node'; once one of them is deselected, the panel comes back for the
  // other.
  const chosen = selected.length === 1 ? selected[0] : undefined;
  const area = useRef<HTMLDivElement>(null);
  const look = useCanvasLook(area, pane === 'node' ? chosen : undefined);
  const side = useResizablePane('brimlet-workflow-pane', { initialRatio: 0.38 });

  /** Chooses one node alone, and shows its panel; from the keyboard and for a new node, it is gone into. */
  const choose = (id: string, enter = false) => {
    // The panel is drawn only when both hold: a single selected node and pane 'node'. Either call
    // alone would show nothing new.
    drawn.select(id);
    setPane('node');
    const first = '[data-node-fields] :is(input, textarea, button, [contenteditable])';
    // Tries again every 100 ms while the panel shows a loading status. The element that had the
    // focus at the first try is handed on to each later one, so that a move of the focus in
    // between is noticed; the default applies to the first call only.
    const goInto = (from = document.activeElement) => {
      const panel = side.containerRef.current;
      // Focus that has moved since the first try belongs to whoever moved it, so the attempt ends
      // here unless isIdle() says that nothing is being used.
      if (document.activeElement !== from && !isIdle()) return;
      // Some are quicker with the mouse.
      if (document.activeElement?.closest('[data-node-fields], [role=dialog], [role=menu]')) return;
      // querySelector goes by the order in the document, not by the order in the selector: a
      // button that stands before an input is the one found.
      const field = panel?.querySelector<HTMLElement>(first);
      // An editor that is still loading may be what comes first.
      if (panel?.querySelector('[data-node-fields] [role=status]')) setTimeout(goInto, 100, from);
      // Or the button that activates the workflow, which a second Enter isn't meant for.
      else if (field) offerFocus(field);
    };
    // By then the panel is there, and a dialog that was open has given the focus back.
    if (enter) setTimeout(() => goInto(), 100);
  };
  // Closes the settings only. The history or the triggers stay open when the canvas is clicked or
  // a node is deleted, which is why it looks at the pane shown at that moment.
  const leaveNode = () => setPane((shown) => (shown === 'node' ? null : shown));

  // The node chosen when the type is picked is passed along with it. If drawn.add gives back no
  // id, the selection and the pane stay as they were.
  const add = async (type: NodeType) => {
    look.takeInAll();
    const id = await drawn.add(type, chosen);
    if (id) choose(id, true);
  };

  // The promise stays open until DeleteNodes calls answer, so both callers simply wait: the canvas
  // before it deletes by key, and remove for the button in the panel. A deletion of connections
  // alone never comes here, since onBeforeDelete lets it through when no nodes are among it.
  const askToDelete = (asked: CanvasNode[]) =>
    new Promise<boolean>((answer) => setDeleting({ nodes: asked, answer }));
  const remove = async (node: CanvasNode) => {
    if (!(await askToDelete([node]))) return;
    await drawn.remove(node);
    leaveNode();
  };

  /** A run takes the workflow as it is stored. */
  const run = async () => {
    // Changes that are still waiting must be stored first, or the run would use the older
    // workflow. If flush reports failure, the dialog doesn't open and a message says why.
    if (await saving.flush()) setRunning(true);
    else toast.error(RUNS_WITHOUT_CHANGES);
  };

  // Serves the header, the note on a trigger and the trigger pane alike, so that all of them
  // follow the one status kept here.
  const activate = async (on: boolean) => {
    const { error } = await (on ? activateWorkflow : deactivateWorkflow)(workflowId);
    if (error) return void toast.error(`That couldn’t be changed. ${error.message}`);
    // Set only after the call succeeded; after an error the old status stays on show and no pane
    // opens.
    setStatus(on ? 'ACTIVE' : 'INACTIVE');
    // Being active starts nothing by itself.
    if (on && !nodes.some(({ type }) => type === 'triggerNode')) setPane('triggers');
  };

  return (
    <div className="flex h-full min-h-0 flex-col bg-surface">
      <EditorHeader
        name={name}
        status={status}
        pane={pane}
        saveStatus={saving.status}
        onRename={(wanted) => {
          // Shown at once, while saving.rename sees to the storing. The run dialog gets this name
          // too, laid over the one in the workflow prop.
          setName(wanted);
          saving.rename(wanted);
        }}
        onActivate={activate}
        onPaneChange={setPane}
        onAdd={() => setPicking(true)}
        onRun={() => void run()}
      />
      <MissingModel nodes={nodes} />
      <div ref={side.containerRef} className="flex min-h-0 flex-1">
        <div ref={area} className="relative min-w-0 flex-1">
          <ReactFlow<CanvasNode, CanvasEdge>
            nodes={named.nodes}
            edges={named.edges}
            nodeTypes={NODE_LOOKS}
            edgeTypes={EDGE_LOOKS}
            onNodesChange={drawn.onNodesChange}
            onEdgesChange={drawn.onEdgesChange}
            onConnect={drawn.connect}
            onBeforeDelete={async ({ nodes: asked }) => asked.length === 0 || askToDelete(asked)}
            onNodesDelete={(gone) => void drawn.forget(gone).then(leaveNode)}
            onEdgesDelete={(gone) => {
              // React Flow also reports the connections that go along with a deleted node, so this
              // covers those as well as the ones deleted by themselves.
              for (const { id } of gone) saving.deleteConnection(id);
            }}
            onNodeClick={({ ctrlKey, metaKey }, node) => {
              // With either key, a node joins those that are chosen already.
              if (!ctrlKey && !metaKey) choose(node.id);
            }}
            onKeyDown={(event) => {
              // The key may be pressed on something inside a card, so the node is looked for among
              // the target's ancestors. Enter pressed elsewhere on the canvas finds none and does
              // nothing.
              const focused =
                event.target instanceof HTMLElement && event.target.closest('.react-flow__node');
              // React Flow writes the node's id into data-id. Unlike a plain click, the keyboard
              // passes true, so the focus moves on into the panel.
              if (event.key === 'Enter' && focused) choose((focused as HTMLElement).dataset.id!, true);
            }}
            onPaneClick={leaveNode}
            isValidConnection={({ source, target }) => source !== target}
            deleteKeyCode={['Delete', 'Backspace']}
            onInit={() => look.showAll()}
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
                !chosen.data.triggerData ? null : chosen.data.enabled === false ? (
                  'It is switched off, so it doesn’t start the workflow.'
                ) : !isWorkflowActive({ status }) ? (
                  <InactiveNote onActivate={() => activate(true)}>
                    This trigger works once the workflow is active.
                  </InactiveNote>
                ) : chosen.data.nodeType === 'schedule' ? (
                  `It starts the workflow ${SCHEDULES_RUN}.`
                ) : null
              }
              onChange={(changes) => drawn.change(chosen.id, changes)}
              onConnect={(sourceHandle, target) =>
                drawn.connect({ source: chosen.id, target, sourceHandle, targetHandle: 'main' })
              }
              onDisconnect={drawn.disconnect}
              onDelete={() => void remove(chosen)}
              onClose={() => {
                // Leaving the node selected would keep it marked on the canvas after its settings
                // were closed. leaveNode doesn't do this, as it touches the pane alone.
                drawn.select(null);
                setPane(null);
              }}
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
              status={status}
              onActivate={() => activate(true)}
              onChanged={() =>
                void drawn.readTriggers().then(() => setTimeout(look.showAll, 100, { duration: 200 }))
              }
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
        <DeleteNodes nodes={deleting.nodes} onAnswer={deleting.answer} onClose={() => setDeleting(null)} />
      ) : null}
    </div>
  );
}
