'use client';

import { useEffect, useMemo, useRef } from 'react';
import { RecordSaver } from './record-saver';
import { keepSaving } from './unsaved-work';
import { useSaveStatus } from './use-canvas-save';

/** Saves what is typed into the panels of a workflow's nodes and triggers. */
export function useNodeChanges<C extends object>(
  workflowId: string,
  send: (id: string, changes: C) => Promise<unknown>,
) {
  const [status, setStatus] = useSaveStatus();
  const latest = useRef(send);
  // The saver outlives many renders, while `send` may be a new closure in each. Going through the
  // ref lets it call the current one without being rebuilt.
  useEffect(() => {
    latest.current = send;
  });
  const saver = useMemo(
    () => new RecordSaver<C>((id, changes) => latest.current(id, changes), setStatus),
    [setStatus],
  );

  useEffect(() => {
    const leave = () => void saver.flush();
    window.addEventListener('pagehide', leave);
    return () => {
      window.removeEventListener('pagehide', leave);
      // Stopping waits until `keepSaving` has settled, whether it succeeds or fails, so that
      // changes still pending on unmount get their chance.
      void keepSaving(workflowId, saver).finally(() => saver.stop());
    };
  }, [workflowId, saver]);

  return { saver, status };
}
