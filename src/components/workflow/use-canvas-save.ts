'use client';

import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { CanvasSave } from '@/common/records/workflow';
import { messageOf } from '@/common/text/error-message.pure';
import { type CanvasOperation, CanvasSaveQueue } from './canvas-save-queue';
import { keepSaving } from './unsaved-work';

/** Why it failed stays until a later save has worked. */
export type CanvasSaveStatus = 'idle' | 'saving' | 'saved' | { failed: string };

const SAVED_MS = 2_000;

/** "saved" is shown for a moment. */
export function useSaveStatus() {
  const [status, setStatus] = useState<CanvasSaveStatus>('idle');
  useEffect(() => {
    // Only "saved" runs out. Any new status clears the timer, so a save that starts within the two
    // seconds isn't turned to "idle" halfway.
    if (status !== 'saved') return;
    const timer = setTimeout(() => setStatus('idle'), SAVED_MS);
    return () => clearTimeout(timer);
  }, [status]);
  return [status, setStatus] as const;
}

/** The editor's way to save where nodes stand and how they are connected. */
export function useCanvasSave(
  workflowId: string,
  clientVersion: string | undefined,
  options: { onIdReconciled?: CanvasSaveQueue['onIdReconciled'] } = {},
) {
  const [saveStatus, setSaveStatus] = useSaveStatus();
  // Null until the first change to the workflow, and again once it is left.
  const current = useRef<CanvasSaveQueue | null>(null);
  /** The one that was left: it still finds out the ids of what it makes. */
  const left = useRef<CanvasSaveQueue | null>(null);
  // The queue's handlers outlive the render that made them. Through this ref they reach the newest
  // options, and a new version or callback needs no new queue.
  const latest = useRef({ clientVersion, options });
  useEffect(() => {
    latest.current = { clientVersion, options };
  });

  // Makes the queue on the first change, so merely looking at a workflow makes none. Without a
  // workflow id there is no queue, and the actions do nothing.
  const queueOf = useCallback(() => {
    if (!workflowId) return null;
    if (!current.current) {
      const queue = new CanvasSaveQueue(workflowId, latest.current.clientVersion);
      // A queue that was left can still report while keepSaving works on it. The comparison keeps
      // its status from showing over that of the next workflow; reconciled ids are passed on
      // without it.
      const show = (status: CanvasSaveStatus) => current.current === queue && setSaveStatus(status);
      queue.onSaveStart = () => show('saving');
      queue.onSaveComplete = () => show('saved');
      queue.onSaveError = (error) => show({ failed: messageOf(error) });
      queue.onIdReconciled = (...ids) => latest.current.options.onIdReconciled?.(...ids);
      current.current = queue;
    }
    return current.current;
  }, [workflowId, setSaveStatus]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another workflow has a queue of its own
  useEffect(() => {
    const leave = () => void current.current?.flush();
    window.addEventListener('pagehide', leave);
    return () => {
      window.removeEventListener('pagehide', leave);
      const queue = current.current;
      // Emptied before keepSaving starts, so the old queue's reports no longer show and the next
      // change makes a new queue. `left` keeps the old one within reach of flush and failure. It
      // is destroyed only when keepSaving has ended, or its remaining changes would have nothing
      // to send them.
      current.current = null;
      left.current = queue;
      if (queue) void keepSaving(workflowId, queue).finally(() => queue.destroy());
      setSaveStatus('idle');
    };
  }, [workflowId]);

  useEffect(() => {
    // Only a queue that exists needs telling; one made later reads the version from `latest`.
    if (clientVersion) current.current?.setClientVersion(clientVersion);
  }, [clientVersion]);

  // The actions stay the same objects until the workflow changes, so they can stand in dependency
  // lists.
  const actions = useMemo(() => {
    const add = (operation: CanvasOperation) => queueOf()?.queue(operation);
    return {
      updateNodePosition: (node_id: string, position_x: number, position_y: number) =>
        add({ type: 'UPDATE_NODE', node_id, position_x, position_y }),
      createNode: (
        temp_id: string,
        name: string,
        node_type: string,
        position_x: number,
        position_y: number,
      ) => add({ type: 'CREATE_NODE', temp_id, name, node_type, position_x, position_y }),
      deleteNode: (node_id: string) => add({ type: 'DELETE_NODE', node_id }),
      createConnection: (
        temp_id: string,
        source_node_id: string,
        target_node_id: string,
        source_output: string,
        target_input: string,
      ) =>
        add({
          type: 'CREATE_CONNECTION',
          temp_id,
          source_node_id,
          target_node_id,
          source_output,
          target_input,
        }),
      deleteConnection: (connection_id: string) => add({ type: 'DELETE_CONNECTION', connection_id }),
      // Between leaving one queue and making the next, this flushes the one that was left; null
      // when there is neither.
      flush: async (): Promise<CanvasSave | null> =>
        (await (current.current ?? left.current)?.flush()) ?? null,
      /** Whether something still waits to be saved. */
      hasUnsaved: () => current.current?.hasPendingOps ?? false,
      // Looks at the current queue only, unlike flush and failure: true while none has been made,
      // even if the one that was left is still saving.
      isSettled: () => current.current?.isSettled ?? true,
      /** Why what waits wasn't saved. */
      failure: () => (current.current ?? left.current)?.failure,
    };
  }, [queueOf]);

  return { saveStatus, ...actions };
}
