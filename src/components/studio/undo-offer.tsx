'use client';

import { Undo2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { recordOf } from '@/common/daemon/json.pure';
import type { ConversationStep } from '@/common/steps/conversation-records';
import { useEarlierStates } from '@/src/components/apps/earlier-states';
import { Button } from '@/src/components/kit';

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
  const last = steps.findLast(({ ref_type }) => ref_type === 'change_summary');
  const failed = last?.status === 'failed' ? last.id : null;
  const [checked, setChecked] = useState<unknown>(null);
  useEffect(() => {
    if (!failed) return;
    const note = ({ output }: ConversationStep) => setChecked(recordOf(recordOf(output).verify).cwd);
    loadStep({ id: failed }).then(note, () => setChecked(null));
  }, [failed, loadStep]);
  const { points, returning, goTo } = useEarlierStates(failed && cwd, onRestored);
  const [settled, setSettled] = useState<string | null>(null);
  const [before] = points;
  // What failed in another app's folder isn't put right by going back in this one.
  if (!failed || !before || settled === failed || checked !== cwd) return null;
  return (
    <div className="flex items-center gap-2 rounded-md border bg-raised py-1 pr-1 pl-3 text-sm">
      <span className="min-w-0 flex-1">The last change didn’t pass its checks.</span>
      <Button
        size="xs"
        variant="outline"
        disabled={returning !== null}
        title={`Back to before “${before.label}”`}
        onClick={async () => (await goTo(before.ref)) && setSettled(failed)}
      >
        <Undo2 aria-hidden="true" />
        Undo it
      </Button>
      <Button size="xs" variant="ghost" onClick={() => setSettled(failed)}>
        Keep it
      </Button>
    </div>
  );
}
