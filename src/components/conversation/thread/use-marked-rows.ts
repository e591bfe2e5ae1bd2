import { type Key, type RefObject, useEffect, useState } from 'react';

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
    const view = log.current!;
    const onMark = () => {
      const selection = getSelection();
      // Who marks with the mouse leaves the log, so that it scrolls: what they mark then ends outside.
      const rows = selection?.isCollapsed
        ? []
        : [...view.querySelectorAll<HTMLElement>('[data-row]')].filter((row) =>
            selection?.containsNode(row, true),
          );
      const next = rows.length > 1 ? [rows[0], rows.at(-1)].map((row) => row?.dataset.row) : [];
      setEnds((now) => (now[0] === next[0] && now[1] === next[1] ? now : next));
    };
    document.addEventListener('selectionchange', onMark);
    view.addEventListener('scroll', onMark);
    return () => {
      document.removeEventListener('selectionchange', onMark);
      view.removeEventListener('scroll', onMark);
    };
  }, [log]);
  const places = ends
    .map((end) => keys.findIndex((key) => String(key) === end))
    .filter((place) => place >= 0);
  return (index) => places.length > 0 && index >= Math.min(...places) && index <= Math.max(...places);
}
