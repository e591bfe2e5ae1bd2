const PRESSABLE = 'a, button, summary, [role=button], [role=option], [role=menuitem]';
const FOLDS = 'summary, [aria-expanded]';
/** How long and how far apart the two halves of a double click are at most. */
const HALVES_MS = 500;
const HALVES_PX = 5;
/** Nobody has seen sooner what came of a press. Whoever presses again after that means it, such as to close what has opened. */
const SEEN_MS = 250;

const pressableOf = ({ target }: Event) => (target instanceof Element ? target.closest(PRESSABLE) : null);

/** What has got the focus by itself since a key was pressed last. */
let offered: Element | null = null;

/** Gives the focus to what nobody has gone to, such as the button of a dialog that closes. */
export function offerFocus(to: HTMLElement, options?: FocusOptions): void {
  offered = to;
  to.focus(options);
}

/** For how long a press belongs to the one before it, at the same place but by now maybe `on` something else. */
function halfMs(first: Element | null, on: Element | null): number {
  if (!first) return 0;
  if (on && on !== first) return HALVES_MS;
  // What opens something with the first half would close it with the second.
  return !on || on.matches(FOLDS) ? SEEN_MS : 0;
}

/**
 * Some buttons go with the first press, make room for others or open a dialog above them. The second half of a double click then
 * meets what has come into their place, which it was never meant for: the next button, or the page behind the dialog, which
 * would close it again. And whoever presses Enter twice to save a dialog would open it anew.
 */
export function ignoreStrayClicks(): () => void {
  let first: { on: Element | null; at: number; x: number; y: number } | null = null;
  let isStray = false;
  const onPress = (event: MouseEvent) => {
    if (event.detail < 2 || !isStray) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  // Menus open with it, and it doesn't say yet whether it belongs to a double click.
  const onPointerDown = (event: PointerEvent) => {
    const { timeStamp: at, clientX: x, clientY: y } = event;
    const on = pressableOf(event);
    isStray =
      first !== null &&
      at - first.at < halfMs(first.on, on) &&
      Math.hypot(x - first.x, y - first.y) <= HALVES_PX;
    if (isStray) event.stopImmediatePropagation();
    else first = { on, at, x, y };
  };
  let key: { name: string; at: number } | null = null;
  const onKey = (event: KeyboardEvent) => {
    const { key: name, timeStamp: at, repeat } = event;
    const isPress = name === 'Enter' || name === ' ';
    const isSecond = isPress && name === key?.name && (repeat || at - key.at < SEEN_MS);
    if (isSecond && event.target === offered) {
      event.preventDefault();
      event.stopImmediatePropagation();
      return;
    }
    key = { name, at };
    offered = null;
  };
  // Whoever has written there knows where they are.
  const onInput = () => {
    key = null;
  };
  window.addEventListener('keydown', onKey, true);
  window.addEventListener('input', onInput, true);
  window.addEventListener('pointerdown', onPointerDown, true);
  window.addEventListener('mousedown', onPress, true);
  window.addEventListener('click', onPress, true);
  return () => {
    window.removeEventListener('keydown', onKey, true);
    window.removeEventListener('input', onInput, true);
    window.removeEventListener('pointerdown', onPointerDown, true);
    window.removeEventListener('mousedown', onPress, true);
    window.removeEventListener('click', onPress, true);
  };
}
