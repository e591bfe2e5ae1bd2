/** What runs in the page. Each function is sent there alone, so none knows anything of this file. */

/** Where a pointer meets the element, or what keeps it from that; `behind`, when that is an open dialog or menu. */
export function spotOf(element: Element, behind: string): { x: number; y: number } | string | null {
  const floating = '[data-radix-popper-content-wrapper]';
  const open = document.querySelector('[role$=dialog][data-state=open]');
  if (open && !element.closest(`${floating}, [role$=dialog]`)) return behind;
  let over = 'nothing of it shows';
  // What lies under something in a corner of the window is scrolled out of there.
  for (const block of ['center', 'start'] as const) {
    element.scrollIntoView({ block, inline: 'nearest' });
    for (const { left, top, width, height } of element.getClientRects()) {
      // It shows once it has the focus.
      if (width <= 1 || height <= 1) return null;
      for (const part of [0.5, 0.15, 0.85]) {
        const spot = { x: left + width * part, y: top + height * 0.5 };
        const hit = document.elementFromPoint(spot.x, spot.y);
        if (!hit) continue;
        if (element.contains(hit) || hit.closest('label')?.control === element) return spot;
        if (hit.closest(floating) && !element.closest(floating)) return behind;
        // Whatever is pressed beside a list that is open closes it.
        if (hit.matches('button[tabindex="-1"]')) return behind;
        over = `under ${(hit.cloneNode() as Element).outerHTML.slice(0, 200)}`;
      }
    }
  }
  return over;
}

/** What one could write into a field. */
export function exampleFor(element: Element): string | null {
  if (element.matches('[readonly], [aria-readonly=true]')) return null;
  const examples: Record<string, string> = {
    email: 'ada@example.com',
    url: 'http://localhost/',
    date: '2030-01-31',
    time: '10:00',
    'datetime-local': '2030-01-31T10:00',
  };
  return examples[element.getAttribute('type') ?? ''] ?? '7';
}

/** Notes in the page when it last changed. Runs before the page’s own scripts. */
export function noteChanges(): void {
  // Nobody looks, and drawing what moves is most of the work.
  const still = new CSSStyleSheet();
  still.replaceSync('*, ::before, ::after { animation: none !important; transition: none !important }');
  document.adoptedStyleSheets = [still];
  let latest = performance.now();
  let since = 0;
  let focus: Element | null = null;
  let pressed: EventTarget | null = null;
  const observer = new MutationObserver(() => {
    latest = performance.now();
  });
  observer.observe(document, { subtree: true, childList: true, attributes: true, characterData: true });
  const onPress = ({ target }: Event) => {
    pressed = target;
  };
  addEventListener('pointerdown', onPress, true);
  const hasChanged = () => {
    const { activeElement } = document;
    // Whatever is pressed gets the focus; only a field does something with it, also one that had it before.
    const isPressed = activeElement?.contains(pressed as Element);
    const isField = activeElement?.matches('input, textarea, [contenteditable]');
    return latest > since || (isPressed ? isField === true : activeElement !== focus);
  };
  globalThis.changes = {
    start() {
      since = performance.now();
      focus = document.activeElement;
      pressed = null;
    },
    async wait(patience, quiet) {
      const begun = performance.now();
      const isOver = () => {
        const now = performance.now();
        return hasChanged() ? now - latest > quiet || now - begun > patience + 2_000 : now - begun > patience;
      };
      while (!isOver()) await new Promise((done) => setTimeout(done, 15));
      return hasChanged();
    },
  };
}

declare global {
  var changes: { start(): void; wait(patience: number, quiet: number): Promise<boolean> };
}
