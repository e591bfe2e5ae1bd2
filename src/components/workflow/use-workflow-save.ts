'use client';

import { useRef } from 'react';
import { isSameJson, withChanges } from '@/common/daemon/json-changes.pure';
import type { Workflow } from '@/common/records/workflow';
import { CloudError } from '@/src/actions/cloud-error';
import { dataOf } from '@/src/quarn-client/ask-daemon';
import type { NodeChanges } from './canvas-records';
import { type CanvasSaveStatus, useCanvasSave } from './use-canvas-save';
import { useNodeChanges } from './use-node-changes';
import {
  getWorkflowById,
  updateNode,
  updateWorkflow,
  updateWorkflowTrigger,
  type WorkflowParameters,
} from './workflow-daemon-client';
import { settingsIn } from './workflow-graph.pure';

const GRAVITY = ['idle', 'saved', 'saving'];
const weight = (status: CanvasSaveStatus) =>
  typeof status === 'string' ? GRAVITY.indexOf(status) : GRAVITY.length;
const worse = (a: CanvasSaveStatus, b: CanvasSaveStatus) => (weight(a) > weight(b) ? a : b);

/**
 * Saves what is drawn and typed in the editor. The canvas keeps the ids that it gave; the service is told the real ones.
 */
export function useWorkflowSave(workflow: Workflow) {
  const triggers = useRef<ReadonlySet<string>>(new Set(workflow.triggers.map(({ id }) => id)));
  const realIds = useRef(new Map<string, string>());
  const real = (id: string) => realIds.current.get(id) ?? id;
  const isNew = (id: string) => id.startsWith('new-') && !realIds.current.has(id);

  const canvas = useCanvasSave(workflow.id, workflow.version, {
    onIdReconciled: (tempId, id) => realIds.current.set(tempId, id),
  });
  /** As they were last read or saved here. */
  const settings = useRef(settingsIn(workflow));
  const sent = useRef(new Map<string, { all: WorkflowParameters; mine: WorkflowParameters }>());
  /** Settings are stored as one: what others changed of them since stays. */
  const joined = async (id: string, mine: WorkflowParameters) => {
    const now = settingsIn(await dataOf(getWorkflowById(workflow.id))).get(id) ?? {};
    const last = sent.current.get(id);
    // It has arrived, whatever became of the answer.
    if (last && isSameJson(last.all, now)) settings.current.set(id, last.mine);
    const all = withChanges(now, settings.current.get(id) ?? now, mine);
    sent.current.set(id, { all, mine });
    return all;
  };
  const { saver, status } = useNodeChanges<NodeChanges>(
    workflow.id,
    async (id, { name, parameters, enabled }) => {
      if (id === workflow.id) return dataOf(updateWorkflow({ workflowId: id, payload: { name } }));
      const isTrigger = triggers.current.has(id);
      if (!isTrigger && isNew(id)) await canvas.flush();
      if (!isTrigger && isNew(id))
        throw canvas.failure() ?? new CloudError('The step itself isn’t saved yet.', 404);
      const all = parameters && (await joined(real(id), parameters));
      const named = name === undefined ? {} : { name };
      await dataOf<unknown>(
        isTrigger
          ? updateWorkflowTrigger({
              triggerId: id,
              payload: {
                ...named,
                ...(all && { configuration: all }),
                ...(enabled !== undefined && { enabled }),
              },
            })
          : updateNode({ nodeId: real(id), payload: { ...named, ...(all && { parameters: all }) } }),
      );
      if (parameters) settings.current.set(real(id), parameters);
    },
  );

  /** Another one with each change that is made here. */
  const moment = useRef(Symbol());
  const noted =
    <A extends unknown[]>(act: (...args: A) => void) =>
    (...args: A): void => {
      moment.current = Symbol();
      act(...args);
    };

  return {
    /** The ids of all triggers, which are records of their own. */
    triggers,
    status: worse(canvas.saveStatus, status),
    createNode: noted(canvas.createNode),
    moveNode: noted((id: string, x: number, y: number) => canvas.updateNodePosition(real(id), x, y)),
    deleteNode: noted((id: string) => canvas.deleteNode(real(id))),
    createConnection: noted((id: string, source: string, target: string, output: string, input: string) =>
      canvas.createConnection(id, real(source), real(target), output, input),
    ),
    deleteConnection: noted((id: string) => canvas.deleteConnection(real(id))),
    change: noted((id: string, changes: NodeChanges) => saver.change(id, changes)),
    /** The workflow itself. */
    rename: noted((name: string) => saver.change(workflow.id, { name })),
    /** What was changed and isn't stored yet, by id. */
    unsaved: () => saver.unsaved(),
    /** While all is saved: what was read in the same moment has everything that was done here. */
    settledSince: () => (canvas.isSettled() && saver.isSettled ? moment.current : null),
    /**
     * Goes on from the workflow as others have left it, and gives it with the ids that the canvas knows. What is being set up
     * here keeps what it began with, so that both changes of it are joined when it is saved.
     */
    takeOver(now: Workflow, isOpen: (id: string) => boolean): Workflow {
      const shown = new Map([...realIds.current].map(([id, stored]) => [stored, id]));
      const known = (id: string) => shown.get(id) ?? id;
      for (const [id, own] of settingsIn(now)) if (!isOpen(known(id))) settings.current.set(id, own);
      return {
        ...now,
        nodes: now.nodes.map((node) => ({ ...node, id: known(node.id) })),
        connections: now.connections.map((link) => ({
          ...link,
          id: known(link.id),
          source_node_id: known(link.source_node_id),
          target_node_id: known(link.target_node_id),
        })),
      };
    },
    /** What was typed for it isn't to be saved any more. */
    forget: noted((id: string) => saver.forget(id)),
    /** True when all is saved. */
    async flush() {
      await canvas.flush();
      const saved = await saver.flush();
      return saved && !canvas.hasUnsaved();
    },
  };
}
