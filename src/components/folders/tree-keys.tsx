'use client';

import { type FocusEvent, type KeyboardEvent, type ReactNode, useRef, useState } from 'react';

/**
 * Gives a tree of nested buttons its keyboard control by reading the drawn rows from the DOM. Rows
 * therefore take part through their attributes alone: the role of a tree item, a level and, for
 * folders, whether they are expanded. A key press becomes a target row by position and level, and
 * that row is then focused or, if it is the one pressed on, clicked. The last focused element is
 * remembered, so that Tab comes back to where the keyboard was.
 */
const ROW = '[role=treeitem]';
const levelOf = (row: Element) => Number(row.getAttribute('aria-level'));

/** Where an arrow leads from a row; the row itself where it folds or unfolds that. */
function rowFor(key: string, rows: readonly HTMLElement[], at: number): HTMLElement | undefined {
  const row = rows[at]!;
  const open = row.getAttribute('aria-expanded');
  switch (key) {
    case 'ArrowDown':
      return rows[at + 1];
    case 'ArrowUp':
      return rows[at - 1];
    case 'Home':
      return rows[0];
    case 'End':
      return rows.at(-1);
    case 'ArrowRight':
      if (open === 'false') return row;
      // An open folder leads to its first child, which is the next row only if that lies deeper:
      // from level 2 to level 3, but not to another row of level 2, as after an empty folder.
      return open && rows[at + 1] && levelOf(rows[at + 1]!) > levelOf(row) ? rows[at + 1] : undefined;
    case 'ArrowLeft':
      if (open === 'true') return row;
      // The parent is the nearest earlier row of a lower level: in levels 1, 2, 3, 3 the last row
      // leads to the second. A row at the top finds none.
      return rows.slice(0, at).findLast((one) => levelOf(one) < levelOf(row));
  }
}

/** A tree whose rows are buttons: one stop of the Tab key, and arrows inside. */
export function TreeKeys({ label, children }: { label: string; children: ReactNode }) {
  const latest = useRef<HTMLElement>(null);
  const [isInside, setIsInside] = useState(false);

  const onFocus = ({ target, currentTarget }: FocusEvent<HTMLElement>) => {
    setIsInside(true);
    // Focus events bubble in React, so a row that is focused arrives here too and is only
    // remembered. The rest is for the tree itself, which passes its focus on to a row.
    if (target !== currentTarget) {
      latest.current = target;
      return;
    }
    const chosen = currentTarget.querySelector<HTMLElement>(`${ROW}[aria-selected=true]`);
    // The remembered element may have gone with a folded folder. Then the selected row is next in
    // line, and after it the first row.
    const row = latest.current?.isConnected ? latest.current : chosen;
    (row ?? currentTarget.querySelector<HTMLElement>(ROW))?.focus();
  };
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const { key, target, currentTarget } = event;
    const rows = [...currentTarget.querySelectorAll<HTMLElement>(ROW)];
    const at = rows.indexOf(target as HTMLElement);
    // Also hears the keys of a name that is being written.
    const row = at < 0 ? undefined : rowFor(key, rows, at);
    if (!row) return;
    event.preventDefault();
    if (row === target) row.click();
    else row.focus();
  };
  return (
    <div
      role="tree"
      aria-label={label}
      tabIndex={isInside ? -1 : 0}
      onFocus={onFocus}
      onBlur={({ relatedTarget, currentTarget }) =>
        setIsInside(currentTarget.contains(relatedTarget as Node | null))
      }
      onKeyDown={onKeyDown}
      className="outline-none"
    >
      {children}
    </div>
  );
}
