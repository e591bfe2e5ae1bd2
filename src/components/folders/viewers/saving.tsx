'use client';

import { useCallback, useRef, useState } from 'react';
import { toast } from 'sonner';
import { messageOf } from '@/common/text/error-message.pure';
import { reloadFile, saveFile } from '@/src/components/folders/collab-files';
import type { CollabOpenFile } from '@/src/components/folders/collab-store';
import type { FileSaveOutcome } from '@/src/components/folders/disk-files';
import { Button, ErrorNote } from '@/src/components/kit';
import { shortcutKey } from '@/src/components/kit/shortcut';
import { useWindowKeys } from '@/src/components/kit/use-window-keys';

/**
 * Saves an edited file by key or button and explains why a save failed. `useFileSaving` keeps the
 * last outcome and sends its saves through a queue; what it returns is spread into `SaveChanges`,
 * which draws the button and passes the outcome on to `NotSaved`. From there one can try again,
 * overwrite the disk or take what it has. Overwriting goes through the same queue as a plain save,
 * and a reload clears the outcome, so that an old note doesn't come back with the next edit.
 */
export interface Saving {
  outcome: FileSaveOutcome | null;
  save: (overwrite?: boolean) => Promise<void>;
  settle: () => void;
}

/** Saves one after another: what is typed while a slow disk still writes is saved right after. */
export function useInTurn(save: (overwrite?: boolean) => Promise<void>): Saving['save'] {
  const latest = useRef(save);
  // Renewed on each render, so that a save that waited its turn runs the newest callback and not
  // the one from when it was asked for.
  latest.current = save;
  const before = useRef(Promise.resolve());
  return useCallback((overwrite) => {
    // Each call hangs itself onto the one before: two presses during a slow write give two more
    // saves, in order. The chain goes on only after a promise that resolves, so a failed save
    // should arrive as an outcome and not as a rejection.
    before.current = before.current.then(() => latest.current(overwrite));
    return before.current;
  }, []);
}

/** Cmd or Ctrl + S, wherever the focus is while the file is shown. */
export function useFileSaving({ id }: CollabOpenFile): Saving {
  const [outcome, setOutcome] = useState<FileSaveOutcome | null>(null);
  const save = useInTurn(async (overwrite) => setOutcome(await saveFile(id, overwrite)));
  useWindowKeys((event) => {
    if (!(event.metaKey || event.ctrlKey) || shortcutKey(event) !== 's') return;
    // Otherwise the browser would offer to save the page itself.
    event.preventDefault();
    void save();
  });
  return { outcome, save, settle: () => setOutcome(null) };
}

/** What stands over a file with changes: the way to save them, and why that failed. */
export function SaveChanges({ outcome, save, settle, file }: Saving & { file: CollabOpenFile }) {
  const reload = async () => {
    // If this fails, the outcome is left standing and the note stays, with its other way on;
    // `NotSaved` reports the error.
    await reloadFile(file);
    settle();
  };
  // Goes by the file and not by the outcome: without changes there is nothing to save, and an old
  // failure isn't shown either.
  if (!file.isDirty) return null;
  return (
    <>
      <NotSaved outcome={outcome} onSave={save} onReload={reload} />
      <Button
        size="xs"
        title="Ctrl or Cmd + S"
        className="absolute right-5 bottom-8 z-10 shadow-lg"
        onClick={() => void save()}
      >
        Save
      </Button>
    </>
  );
}

const NOTE = 'flex flex-wrap items-center gap-2 border-b bg-warning/10 px-3 py-2 text-sm';

/** Why a file isn't saved yet, and the ways on. */
export function NotSaved({
  outcome,
  onSave,
  onReload,
}: {
  outcome: FileSaveOutcome | null;
  onSave: (overwrite?: boolean) => Promise<void>;
  /** Takes what the disk has; fails when it can't be read. */
  onReload: () => Promise<void>;
}) {
  if (!outcome || outcome.saved) return null;
  // The kinds of outcome are told apart by their keys, and what is left at the end is taken for a
  // conflict with the disk. A new kind needs its own branch above that. Trying again here passes
  // no `overwrite`, unlike the buttons further down.
  if ('reason' in outcome) {
    return (
      <ErrorNote reason={`Not saved: ${outcome.reason}`} onRetry={() => void onSave()} className="m-2" />
    );
  }
  if ('isGone' in outcome) {
    return (
      <div role="alert" className={NOTE}>
        <span className="min-w-48 flex-1">
          Not saved: this file was moved or deleted since you opened it.
        </span>
        <Button size="xs" variant="outline" onClick={() => void onSave(true)}>
          Save it here again
        </Button>
      </div>
    );
  }
  return (
    <div role="alert" className={NOTE}>
      <span className="min-w-48 flex-1">Not saved: this file was changed on disk since you opened it.</span>
      <Button
        size="xs"
        variant="outline"
        onClick={() => void onReload().catch((error) => toast.error(messageOf(error)))}
      >
        Take the one on disk
      </Button>
      <Button size="xs" variant="outline" onClick={() => void onSave(true)}>
        Keep mine
      </Button>
    </div>
  );
}
