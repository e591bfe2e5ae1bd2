'use client';

import { MousePointerClick, X } from 'lucide-react';
import { createContext, type ReactNode, useContext, useMemo } from 'react';
import {
  type CanvasSelection,
  readSelection,
  selectionDetail,
  selectionLabel,
} from '@/common/mentions/selection-context.pure';
import { useRemembered } from '@/src/quarn-client/remembered';

export interface CanvasSelectionScope {
  /** The element of the running app that the next message is about. */
  selection: CanvasSelection | null;
  select: (selection: CanvasSelection) => void;
  clear: () => void;
}

const NONE: CanvasSelectionScope = { selection: null, select: () => {}, clear: () => {} };
const Selection = createContext<CanvasSelectionScope>(NONE);

const asSelection = (stored: string | null): CanvasSelection | null =>
  readSelection({ ...JSON.parse(stored ?? 'null'), type: 'bm-canvas:select' }) ?? null;

/**
 * Holds what the user points at in a preview, for the composer of the same page. Like the words written there about it, it is
 * still there for who comes back to the `place`.
 */
export function CanvasSelectionProvider({ place, children }: { place: string; children: ReactNode }) {
  const [selection, select] = useRemembered(`brimlet-pointed-at:${place}`, asSelection);
  const scope = useMemo(() => ({ selection, select, clear: () => select(null) }), [selection, select]);
  return <Selection value={scope}>{children}</Selection>;
}

export const useCanvasSelection = () => useContext(Selection);

/** Whether there is a composer on the page that would take a selection. */
export const useCanPoint = () => useContext(Selection) !== NONE;

export function SelectionChip() {
  const { selection, clear } = useCanvasSelection();
  if (!selection) return null;
  const detail = selectionDetail(selection);
  return (
    <span
      title={detail}
      className="inline-flex h-7 max-w-full items-center gap-1.5 rounded-md border border-primary/40 bg-primary-soft pr-1 pl-2 text-xs"
    >
      <MousePointerClick aria-hidden="true" className="size-3.5 shrink-0 text-link" />
      <span className="shrink-0 font-medium">{selectionLabel(selection)}</span>
      <span className="min-w-0 truncate text-muted-foreground">{detail}</span>
      <button
        type="button"
        title="Don't include this"
        aria-label="Don't include this"
        onClick={clear}
        className="bm-focus grid size-4.5 shrink-0 place-items-center rounded-full text-muted-foreground hover:bg-accent hover:text-foreground"
      >
        <X aria-hidden="true" className="size-3" />
      </button>
    </span>
  );
}
