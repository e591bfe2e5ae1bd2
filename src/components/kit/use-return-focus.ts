import { useState } from 'react';

/** What has the focus; for an item of a menu, which is gone in a moment, the menu's button. */
function openerNow(): HTMLElement | null {
  const active = typeof document === 'undefined' ? null : document.activeElement;
  const menu = active?.closest('[role="menu"]');
  const opener = menu ? document.getElementById(menu.getAttribute('aria-labelledby') ?? '') : active;
  return opener instanceof HTMLElement ? opener : null;
}

/**
 * A dialog that is shown by state has no button of its own to return to: it gives the focus back to whatever had
 * it as the dialog came. For `onCloseAutoFocus`.
 */
export function useReturnFocus(): (event: Event) => void {
  const [opener] = useState(openerNow);
  return (event) => {
    if (!opener?.isConnected) return;
    event.preventDefault();
    opener.focus();
  };
}
