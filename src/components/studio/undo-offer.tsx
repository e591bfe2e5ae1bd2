'use client';

import { Undo2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import { recordOf } from '@/common/daemon/json.pure';
import type { ConversationStep } from '@/common/records/conversation';
import { readTime } from '@/common/text/relative-time.pure';
import { useRestorePoints } from '@/src/components/apps/restore-points';
import { Button } from '@/src/components/kit';

/** Changes whose owner has decided: nobody is asked twice. Older ones are never offered again. */
const useKeptChanges = create<{ kept: string[]; keep: (change: string) => void }>()(
  persist(
    (set) => ({
      kept: [],
      keep: (change) => set(({ kept }) => ({ kept: [...kept.slice(-MOST_KEPT), change] })),
    }),
    { name: 'brimlet-kept-changes' },
  ),
);
const MOST_KEPT = 100;

/** After a change whose checks failed to the end: the way back to how the app was before. */
export function UndoOffer({
  steps,
  cwd,
  loadStep,
  onRestored,
}: {
  steps: readonly ConversationStep[];
  cwd: string | null;
  loadStep: (step: { id: string }) => Promise<ConversationStep>;
  onRestored: () => void;
}) {
  const summary = steps.findLast(({ ref_type }) => ref_type === 'change_summary');
  const failed = summary?.status === 'failed' ? summary.id : null;
  const [measured, setMeasured] = useState<unknown>(null);
  useEffect(() => {
    if (!failed) return;
    loadStep({ id: failed }).then(
      ({ output }) => setMeasured(output),
      () => setMeasured(null),
    );
  }, [failed, loadStep]);
  const { points, returning, goTo } = useRestorePoints(failed && cwd, onRestored);
  const { kept, keep } = useKeptChanges();
  const { verify, restorePoint } = recordOf(measured);
  // Where the change began. An agent may have saved states in the middle of it.
  const { ref, label } = recordOf(restorePoint);
  // What failed in another app's folder isn't put right by going back in this one, and later changes would go with it.
  // Where somebody has gone back by another way, the state they left is later, too.
  const [latest] = points;
  const canUndo =
    recordOf(verify).cwd === cwd && latest && readTime(latest.at) <= readTime(summary?.created_at);
  if (!failed || typeof ref !== 'string' || kept.includes(failed) || !canUndo) return null;
  // It can fail to start, or its page have errors, where no check of its own looks for that.
  const problem =
    recordOf(verify).ok === false
      ? 'The last change didn’t pass its checks.'
      : 'The app has errors since the last change.';
  return (
    <div className="flex items-center gap-2 rounded-md border bg-raised py-1 pr-1 pl-3 text-sm">
      <span role="status" className="min-w-0 flex-1">
        {problem}
      </span>
      <Button
        size="xs"
        variant="outline"
        disabled={returning !== null}
        title={`Back to before “${label}”`}
        onClick={async () => (await goTo(ref)) && keep(failed)}
      >
        <Undo2 aria-hidden="true" />
        Undo it
      </Button>
      <Button size="xs" variant="ghost" onClick={() => keep(failed)}>
        Keep it
      </Button>
    </div>
  );
}
