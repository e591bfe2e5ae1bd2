const PRESSABLE = 'a, button, summary, [role=button], [role=option], [role=menuitem]';
/** How long and how far apart the two halves of a double click are at most. */
const HALVES_MS = 500;
const HALVES_PX = 5;

const pressableOf = ({ target }: Event) => (target instanceof Element ? target.closest(PRESSABLE) : null);

/**
 * Some buttons go with the first press, or make room for others. The second half of a double click then meets what has
 * come into their place, which it was never meant for.
 */
export function ignoreStrayClicks(): () => void {
  let first: { on: Element | null; at: number; x: number; y: number } | null = null;
  const isStray = (event: Event) => {
    const on = pressableOf(event);
    return Boolean(first?.on && on && on !== first.on);
  };
  const onPress = (event: MouseEvent) => {
    if (event.detail < 2 || !isStray(event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  // Menus open with it, and it doesn't say yet whether it belongs to a double click.
  const onPointerDown = (event: PointerEvent) => {
    const { timeStamp: at, clientX: x, clientY: y } = event;
    const isSecond = first && at - first.at < HALVES_MS && Math.hypot(x - first.x, y - first.y) <= HALVES_PX;
    if (isSecond && isStray(event)) event.stopImmediatePropagation();
    else first = { on: pressableOf(event), at, x, y };
  };
  window.addEventListener('pointerdown', onPointerDown, true);
  window.addEventListener('mousedown', onPress, true);
  window.addEventListener('click', onPress, true);
  return () => {
    window.removeEventListener('pointerdown', onPointerDown, true);
    window.removeEventListener('mousedown', onPress, true);
    window.removeEventListener('click', onPress, true);
  };
}
