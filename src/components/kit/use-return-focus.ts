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
