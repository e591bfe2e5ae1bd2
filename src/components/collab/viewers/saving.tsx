'use client';

import { useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import { messageOf } from '@/common/text/error-message.pure';
import { reloadFile, type SaveOutcome, saveFile } from '@/src/components/collab/collab-files';
import type { CollabOpenFile } from '@/src/components/collab/collab-store';
import { Button, ErrorNote } from '@/src/components/kit';

export interface Saving {
  /**
   * Null until a first save has finished, and again after settle.
   */
  outcome: SaveOutcome | null;
  save: (overwrite?: boolean) => Promise<void>;
  settle: () => void;
}

/** Cmd or Ctrl + S, wherever the focus is while the file is shown. */
export function useSaving({ id }: CollabOpenFile): Saving {
  const [outcome, setOutcome] = useState<SaveOutcome | null>(null);
  // A ref changes at once, where state would wait for the next render and let a quick second key
  // press through.
  const busy = useRef(false);
  const save = async (overwrite?: boolean) => {
    // A call during a running save is dropped and not queued, also one that asks to overwrite.
    if (busy.current) return;
    busy.current = true;
    setOutcome(await saveFile(id, overwrite));
    busy.current = false;
  };
  // The key listener is added once on mount, so it goes through this ref to reach the save of the
  // latest render, with the current file id.
  const latest = useRef(save);
  latest.current = save;
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      // With Shift or Caps Lock the key arrives as 'S', hence the lower case.
      if (!(event.metaKey || event.ctrlKey) || event.key.toLowerCase() !== 's') return;
      // Keeps the browser's own save dialog from opening.
      event.preventDefault();
      void latest.current();
    };
    window.addEventListener('keydown', onKey);
    return () => window.removeEventListener('keydown', onKey);
  }, []);
  return { outcome, save, settle: () => setOutcome(null) };
}

/** Why a file isn't saved yet, and the ways on. */
export function SaveProblem({ outcome, save, settle, file }: Saving & { file: CollabOpenFile }) {
  // An old outcome stops showing as soon as the file has no unsaved changes, even if nobody called
  // settle.
  if (!outcome || outcome.saved || !file.isDirty) return null;
  // A reason means the save itself failed and can be tried again; an unsaved outcome without one
  // is the conflict with the disk below.
  if ('reason' in outcome) {
    return <ErrorNote reason={`Not saved: ${outcome.reason}`} onRetry={() => void save()} className="m-2" />;
  }
  // The outcome is cleared only after the reload has worked, so a failed one leaves both choices
  // on screen.
  const reload = async () => {
    try {
      await reloadFile(file);
      settle();
    } catch (error) {
      toast.error(messageOf(error));
    }
  };
  return (
    <div role="alert" className="flex flex-wrap items-center gap-2 border-b bg-warning/10 px-3 py-2 text-sm">
      <span className="min-w-48 flex-1">Not saved: this file was changed on disk since you opened it.</span>
      <Button size="xs" variant="outline" onClick={() => void reload()}>
        Take the one on disk
      </Button>
      <Button size="xs" variant="outline" onClick={() => void save(true)}>
        Keep mine
      </Button>
    </div>
  );
}
