/*
 * Builds the question shown before leaving from the kinds of things that are unsaved: each kind
 * gives a sentence on what is at stake and one on what follows.
 */
import type { UnsavedKind } from '@/common/channels/shell';

const LOST = 'If you leave now, that is lost.';

const LOSSES: Record<UnsavedKind, readonly [what: string, then: string]> = {
  files: ['Some files have unsaved changes.', LOST],
  typed: ['Something you entered isn’t saved.', LOST],
  keys: ['A key you entered isn’t saved.', LOST],
  team: ['Your changes to the team aren’t saved.', LOST],
  workflow: ['The last changes of a workflow aren’t saved.', LOST],
  publish: ['An app is about to be published.', 'If you leave now, you have to publish it again.'],
};

/** What whoever leaves now is asked. */
export function leaveQuestion(unsaved: readonly UnsavedKind[]) {
  // An empty list is asked about as if something had been typed, so the message is never blank.
  const losses = (unsaved.length > 0 ? [...new Set(unsaved)] : (['typed'] as const)).map(
    (what) => LOSSES[what],
  );
  // Both ids are 1, the place of "Cancel", so neither the default nor dismissing leaves. Kinds
  // that share a consequence say it once.
  return {
    type: 'warning' as const,
    message: losses.map(([what]) => what).join(' '),
    detail: [...new Set(losses.map(([, then]) => then))].join(' '),
    buttons: ['Leave anyway', 'Cancel'],
    defaultId: 1,
    cancelId: 1,
    noLink: true,
  };
}
