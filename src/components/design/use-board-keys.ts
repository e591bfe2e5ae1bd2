'use client';

import {
  type FocusEvent,
  type KeyboardEvent as ReactKeyboardEvent,
  type RefObject,
  useEffect,
  useEffectEvent,
} from 'react';
import { shortcutKey } from '@/src/components/kit/shortcut';
import { isFocusFree } from '@/src/components/kit/use-return-focus';
import { actionOf, type KeyedBoard } from './board-keys';

/** Whoever has just chosen a colour goes on with the keys of the board. */
const CHOICES = '[type=radio]';
const FIELDS = `input:not(${CHOICES}), textarea, select, [contenteditable], [role=dialog]`;
/** Nothing is typed in them that they could take back themselves. */
const PICKERS = 'select, [type=color]';
/** As long as one of them is held, every tool moves the board. */
const HOLDING = [' ', 'Control', 'Meta'];

/** Hears keys wherever one is on the board; gives what its outermost element has to listen to. */
export function useBoardKeys(
  frame: RefObject<HTMLElement | null>,
  board: KeyedBoard,
  { onHold, onSave }: { onHold: (held: boolean) => void; onSave: () => void },
) {
  const press = (event: KeyboardEvent) => {
    const at = event.target as HTMLElement;
    const { key } = event;
    const isShortcut = event.ctrlKey || event.metaKey;
    if (isShortcut && shortcutKey(event) === 's') {
      event.preventDefault();
      // A field tells what was typed when it is left. The next keys are for the board.
      frame.current?.focus({ preventScroll: true });
      return onSave();
    }
    if (at.matches(FIELDS) && !(isShortcut && at.matches(PICKERS))) return;
    if (at.closest('[role=dialog]')) return;
    // It would mark the words of the whole window.
    if (isShortcut && shortcutKey(event) === 'a') return event.preventDefault();
    if (at.matches(CHOICES) && key.startsWith('Arrow')) return;
    if (HOLDING.includes(key)) {
      // Whoever came to a control by keyboard presses it.
      if (key === ' ' && at !== frame.current && at.matches(':focus-visible')) return;
      if (key === ' ') event.preventDefault();
      return onHold(true);
    }
    const act = actionOf(event, board, at === frame.current || isFocusFree());
    if (!act) return;
    event.preventDefault();
    act();
  };

  const pressElsewhere = useEffectEvent(press);
  useEffect(() => {
    let isHere = false;
    const notice = ({ target }: Event) => {
      isHere = Boolean(frame.current?.parentElement?.contains(target as Node));
    };
    // What had the focus may be gone, such as a button that was needed once: the keys are still for the board.
    const onKey = (event: KeyboardEvent) => {
      if (!isHere || event.target !== document.body) return;
      // It leads on from where the focus was, and from the end of the window to its beginning.
      if (event.key === 'Tab') return;
      frame.current?.focus({ preventScroll: true });
      pressElsewhere(event);
    };
    window.addEventListener('focusin', notice);
    window.addEventListener('pointerdown', notice);
    window.addEventListener('keydown', onKey);
    return () => {
      window.removeEventListener('focusin', notice);
      window.removeEventListener('pointerdown', notice);
      window.removeEventListener('keydown', onKey);
    };
  }, [frame]);

  return {
    onKeyDown: ({ nativeEvent }: ReactKeyboardEvent) => press(nativeEvent),
    onKeyUp: ({ key }: ReactKeyboardEvent) => HOLDING.includes(key) && onHold(false),
    onBlur: ({ currentTarget, relatedTarget }: FocusEvent) =>
      !currentTarget.contains(relatedTarget) && onHold(false),
  };
}
