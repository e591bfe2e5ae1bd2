'use client';

import { ConfirmDialog } from '@/src/components/kit';
import type { CanvasNode } from './canvas-records';

/** Asks before nodes go. The first answer counts: closing the dialog after it says no, and is too late. */
export function DeleteNodes({
  nodes,
  onAnswer,
  onClose,
}: {
  nodes: readonly CanvasNode[];
  onAnswer: (yes: boolean) => void;
  onClose: () => void;
}) {
  const [first, ...others] = nodes;
  const isOne = others.length === 0;
  const what = isOne
    ? 'Its settings and connections go with it'
    : 'Their settings and connections go with them';
  return (
    <ConfirmDialog
      title={isOne ? `Delete “${first?.data.label}”?` : `Delete ${nodes.length} nodes?`}
      description={`${what}. This can’t be undone.`}
      action="Delete"
      onConfirm={async () => {
        onAnswer(true);
        return null;
      }}
      onClose={() => {
        onAnswer(false);
        onClose();
      }}
    />
  );
}
