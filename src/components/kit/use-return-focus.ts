import { useLayoutEffect, useState } from 'react';
import { offerFocus } from './stray-clicks';

/** An element and all around it, each with what stands before it: so its place is known when it is gone. */
interface Place {
  path: { node: HTMLElement; before: Node | null }[];
  /** For one in a dialog, which may go with it: where that came from. */
  outer: Place | null;
}

/** Where the latest dialog came from: also the place of one that is opened while that one still closes. */
let latest: Place | null = null;

/** What has the focus; for an item of a menu, which is gone in a moment, the menu's button. */
function openerNow(): Place | null {
  const active = typeof document === 'undefined' ? null : document.activeElement;
  if (active === document.body || active?.closest('[role$=dialog][data-state=closed]')) return latest;
  const menu = active?.closest('[role="menu"]');
  const opener = menu ? document.getElementById(menu.getAttribute('aria-labelledby') ?? '') : active;
  const path: Place['path'] = [];
  for (let node = opener as HTMLElement | null; node; node = node.parentElement)
    path.push({ node, before: node.previousSibling });
  latest = { path, outer: opener?.closest('[role$=dialog]') ? latest : null };
  return latest;
}

const openerIn = (place: Place | null): HTMLElement | undefined => place?.path[0]?.node;

/** What stands in a place now: the element itself, or what came after it. */
function nowAt(place: Place | null): HTMLElement | null {
  const opener = openerIn(place);
  // What is busy can't have it now, and may be gone in a moment.
  if (opener?.isConnected) return opener.matches(':disabled') ? opener.parentElement : opener;
  if (!place) return null;
  const { path, outer } = place;
  const at = path.findIndex(({ node }) => node.isConnected);
  return (at > 0 ? heirOf(path[at]!.node, path[at - 1]!.before) : null) ?? nowAt(outer);
}

/**
 * A dialog that is shown by state has no button of its own to return to: it gives the focus back to whatever had
 * it as the dialog came, unless the user is somewhere else by then. Where that was deleted meanwhile, with its row of a list,
 * the keyboard goes on at what took its place. For `onCloseAutoFocus`.
 */
export function useReturnFocus(): (event: Event) => void {
  const [place, setPlace] = useState(openerNow);
  // A page that comes together with its dialog has given its field the focus only now.
  useLayoutEffect(() => setPlace((known) => (openerIn(known)?.isConnected ? known : openerNow())), []);
  return (event) => {
    const isFree = document.activeElement === document.body;
    const next = isFree ? nowAt(place) : null;
    if (isFree && !next) return;
    event.preventDefault();
    if (next) standIn(next);
  };
}

/** Stands where something was that took the focus with it as it went; see `passFocusOn`. */
const STAND_IN = 'data-stand-in';
/** What has the focus while nobody uses the keyboard. */
const IDLE = `body, #page, [${STAND_IN}], [role=dialog], [role=alertdialog]`;

/** Whether nobody uses the keyboard where it is now. */
export const isIdle = (): boolean => document.activeElement?.matches(IDLE) ?? true;

/** Whether the focus is nobody's: what had it is gone, or can't be used now. */
export const isFocusFree = (): boolean =>
  document.activeElement?.matches(`body, :disabled, [${STAND_IN}]`) ?? true;

/** The button of a list gets the focus back as the list closes, unless a quick user is busy elsewhere by then. */
export const returnUnlessBusy = (own?: (event: Event) => void) => (event: Event) => {
  own?.(event);
  if (!isIdle()) event.preventDefault();
};

/** After something that took the focus with it as it went: the keyboard goes on in the page, unless the user is elsewhere. */
export function passFocusToPage(): void {
  if (document.activeElement === document.body)
    document.getElementById('page')?.focus({ preventScroll: true });
}

/** Where the keyboard was used last, also while that can't be used. */
let keyboardAt: EventTarget | null = null;

export const placeOfKeyboard = (): HTMLElement | null =>
  keyboardAt instanceof HTMLElement ? keyboardAt : null;

/** After something came between: the keyboard goes on at a place that `placeOfKeyboard` told before, or in the page. */
export function returnKeyboard(place: HTMLElement | null): void {
  if (document.activeElement !== document.body) return;
  if (!place?.isConnected) {
    passFocusToPage();
    return;
  }
  // What is disabled still gets it later.
  keyboardAt = place;
  place.focus({ preventScroll: true });
}

/** A button or field that is disabled while it works loses the focus by that. It gets it back once it can be used again. */
export function giveFocusBack(): () => void {
  const onFocus = (event: FocusEvent) => {
    keyboardAt = event.target;
  };
  const onPointer = () => {
    keyboardAt = null;
  };
  const observer = new MutationObserver((changes) => {
    const isFree = document.activeElement === document.body;
    const changed = isFree && changes.find(({ target }) => target === keyboardAt)?.target;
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

/** Time for whoever knows better where the focus belongs: the opener of a dialog, the field of a new page. */
const HEIR_MS = 100;
/** The parts of a window that one is in; a note that lies above them is soon gone. */
const PLACES = 'main, aside, header, [role$=dialog], [role=region]';
/** What does something when it is pressed. A row of a tree only shows what it stands for. */
const CONTROL = 'a, button:not([role=treeitem]), input, select, textarea, summary, [contenteditable]';

/** What stands where something was taken out of `around`, behind `before`. */
function heirOf(around: HTMLElement, before: Node | null | undefined): HTMLElement | null {
  if (!around.closest(PLACES) || around.id === 'page') return null;
  let next = before?.isConnected ? before.nextSibling : around.firstChild;
  while (next && !(next instanceof HTMLElement)) next = next.nextSibling;
  const heir = next ?? (before instanceof HTMLElement ? before : around);
  // A key that took something away is quickly pressed twice: it must not do the next thing, too. And where nothing is to be
  // read, nobody would know where they are.
  return heir.matches(CONTROL) || !heir.textContent?.trim() ? around : heir;
}

function standIn(heir: HTMLElement): void {
  if (heir.tabIndex < 0 && !heir.hasAttribute('tabindex')) {
    heir.tabIndex = -1;
    heir.setAttribute(STAND_IN, '');
    const leave = () => {
      heir.removeAttribute('tabindex');
      heir.removeAttribute(STAND_IN);
    };
    heir.addEventListener('blur', leave, { once: true });
  }
  offerFocus(heir, { preventScroll: true });
}

/**
 * A button goes with the question that it answered, with its row or its panel, and leaves the keyboard nowhere. It then goes on
 * at what stands in that place.
 */
export function passFocusOn(): () => void {
  let path: EventTarget[] = [];
  let timer: ReturnType<typeof setTimeout>;
  const onFocus = (event: FocusEvent) => {
    path = event.composedPath();
  };
  const observer = new MutationObserver((changes) => {
    const [focused] = path;
    const isGone = focused instanceof HTMLElement && !focused.isConnected;
    if (!isGone || document.activeElement !== document.body) return;
    const at = path.findIndex((one) => one instanceof HTMLElement && one.isConnected);
    const cut = path[at - 1] as HTMLElement;
    const place = changes.find(({ removedNodes }) => [...removedNodes].includes(cut));
    const heir = heirOf(path[at] as HTMLElement, place?.previousSibling);
    path = [];
    clearTimeout(timer);
    timer = setTimeout(() => {
      if (document.activeElement !== document.body) return;
      if (heir?.isConnected) standIn(heir);
      else passFocusToPage();
    }, HEIR_MS);
  });
  observer.observe(document, { subtree: true, childList: true });
  document.addEventListener('focusin', onFocus);
  return () => {
    clearTimeout(timer);
    observer.disconnect();
    document.removeEventListener('focusin', onFocus);
  };
}
