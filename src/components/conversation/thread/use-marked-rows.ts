import { type Key, type RefObject, useEffect, useState } from 'react';

const rowOf = (node: Node | null) =>
  (node instanceof Element ? node : node?.parentElement)?.closest<HTMLElement>('[data-row]') ?? null;

/**
 * Whether a row lies in what somebody has marked across several. All of these have to be there when it is copied, however far
 * they have scrolled out of view.
 */
export function useMarkedRows(
  log: RefObject<Element | null>,
  keys: readonly Key[],
): (index: number) => boolean {
  const [ends, setEnds] = useState<readonly (string | undefined)[]>([]);
  useEffect(() => {
    const onMark = () => {
      const selection = getSelection();
      const rows = [selection?.anchorNode ?? null, selection?.focusNode ?? null].map(rowOf);
      const isHere = rows[0] !== rows[1] && rows.every((row) => row && log.current?.contains(row));
      const next = isHere ? rows.map((row) => row?.dataset.row) : [];
      setEnds((now) => (now[0] === next[0] && now[1] === next[1] ? now : next));
    };
    document.addEventListener('selectionchange', onMark);
    return () => document.removeEventListener('selectionchange', onMark);
  }, [log]);
  const places = ends.map((end) => keys.findIndex((key) => String(key) === end));
  return (index) => places.length > 0 && index >= Math.min(...places) && index <= Math.max(...places);
}
