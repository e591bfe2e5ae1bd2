import { useState } from 'react';

/** Where the latest dialog came from: also the place of one that is opened while that one still closes. */
let latest: HTMLElement | null = null;

/** What has the focus; for an item of a menu, which is gone in a moment, the menu's button. */
function openerNow(): HTMLElement | null {
  const active = typeof document === 'undefined' ? null : document.activeElement;
  if (active === document.body || active?.closest('[role$=dialog][data-state=closed]')) return latest;
  const menu = active?.closest('[role="menu"]');
  const opener = menu ? document.getElementById(menu.getAttribute('aria-labelledby') ?? '') : active;
  latest = opener instanceof HTMLElement ? opener : null;
  return latest;
}

/**
 * A dialog that is shown by state has no button of its own to return to: it gives the focus back to whatever had
 * it as the dialog came, unless the user is somewhere else by then. For `onCloseAutoFocus`.
 */
export function useReturnFocus(): (event: Event) => void {
  const [opener] = useState(openerNow);
  return (event) => {
    const isFree = document.activeElement === document.body;
    if (isFree && !opener?.isConnected) return;
    event.preventDefault();
    if (isFree) opener?.focus({ preventScroll: true });
  };
}

/** What has the focus while nobody uses the keyboard. */
const IDLE = 'body, #page, [role=dialog], [role=alertdialog]';

/** The button of a list gets the focus back as the list closes, unless a quick user is busy elsewhere by then. */
export const returnUnlessBusy = (own?: (event: Event) => void) => (event: Event) => {
  own?.(event);
  if (!document.activeElement?.matches(IDLE)) event.preventDefault();
};

/** After something that took the focus with it as it went: the keyboard goes on in the page, unless the user is elsewhere. */
export function passFocusToPage(): void {
  if (document.activeElement === document.body)
    document.getElementById('page')?.focus({ preventScroll: true });
}

/** A button or field that is disabled while it works loses the focus by that. It gets it back once it can be used again. */
export function giveFocusBack(): () => void {
  let latest: EventTarget | null = null;
  const onFocus = (event: FocusEvent) => {
    latest = event.target;
  };
  const onPointer = () => {
    latest = null;
  };
  const observer = new MutationObserver((changes) => {
    const isFree = document.activeElement === document.body;
    const changed = isFree && changes.find(({ target }) => target === latest)?.target;
    if (changed instanceof HTMLElement && !changed.matches(':disabled'))
      changed.focus({ preventScroll: true });
  });
  observer.observe(document, { subtree: true, attributeFilter: ['disabled'] });
  document.addEventListener('focusin', onFocus);
  document.addEventListener('pointerdown', onPointer, true);
  return () => {
    observer.disconnect();
    document.removeEventListener('focusin', onFocus);
    document.removeEventListener('pointerdown', onPointer, true);
  };
}
