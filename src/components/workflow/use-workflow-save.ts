'use client';

import { useRef } from 'react';
import { syncSchedules } from './add-trigger';
import type { NodeChanges } from './node-panel-host';
import { type SaveStatus, useCanvasSave } from './use-canvas-save';
import { useNodeChanges } from './use-node-changes';
import { updateNode, updateWorkflowTrigger, type Workflow } from './workflow-daemon-client';

const GRAVITY = ['idle', 'saved', 'saving'];
const weight = (status: SaveStatus) =>
  typeof status === 'string' ? GRAVITY.indexOf(status) : GRAVITY.length;
const worse = (a: SaveStatus, b: SaveStatus) => (weight(a) > weight(b) ? a : b);

/**
 * Saves what is drawn and typed in the editor. The canvas keeps the ids that it gave; the service is told the real ones.
 */
export function useWorkflowSave(workflow: Workflow, projectId: string) {
  const triggers = useRef<ReadonlySet<string>>(new Set(workflow.triggers?.map(({ id }) => id)));
  const realIds = useRef(new Map<string, string>());
  const real = (id: string) => realIds.current.get(id) ?? id;
  const isNew = (id: string) => id.startsWith('new-') && !realIds.current.has(id);

  const canvas = useCanvasSave(workflow.id, workflow.version, {
    onIdReconciled: (tempId, id) => realIds.current.set(tempId, id),
  });
  const { saver, status } = useNodeChanges<NodeChanges>(async (id, { name, parameters, enabled }) => {
    const named = name === undefined ? {} : { name };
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

  return {
    /** The ids of all triggers, which are records of their own. */
    triggers,
    status: worse(canvas.saveStatus, status),
    createNode: canvas.createNode,
    moveNode: (id: string, x: number, y: number) => canvas.updateNodePosition(real(id), x, y),
    deleteNode: (id: string) => canvas.deleteNode(real(id)),
    createConnection: (id: string, source: string, target: string, output: string, input: string) =>
      canvas.createConnection(id, real(source), real(target), output, input),
    deleteConnection: (id: string) => canvas.deleteConnection(real(id)),
    change: (id: string, changes: NodeChanges) => saver.change(id, changes),
    /** What was typed for it isn't to be saved any more. */
    forget: (id: string) => saver.forget(id),
    /** True when all is saved. */
    async flush() {
      await canvas.flush();
      const saved = await saver.flush();
      return saved && !canvas.hasUnsaved();
    },
  };
}
