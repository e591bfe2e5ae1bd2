import { type KeyboardEvent, useSyncExternalStore } from 'react';

/** Dialogs that are open, the one in front last. It keeps pointer, keyboard and screen readers from all else in the window. */
const open = new Set<HTMLElement>();
const watchers = new Set<() => void>();
const tell = () => {
  for (const watcher of watchers) watcher();
};

const watch = (watcher: () => void) => {
  watchers.add(watcher);
  return () => void watchers.delete(watcher);
};

/** The `ref` of every dialog. */
export function inFront(dialog: HTMLElement | null) {
  if (!dialog) return;
  open.add(dialog);
  tell();
  return () => {
    open.delete(dialog);
    tell();
  };
}

/** The `onKeyDown` of a dialog: what the frame does on a shortcut would happen behind it. */
export function keepShortcuts(event: KeyboardEvent): void {
  if (event.ctrlKey || event.metaKey) event.stopPropagation();
}

/** Where something has to be that can't wait until the dialog is closed. */
export const useFrontDialog = (): HTMLElement | null =>
  useSyncExternalStore(
    watch,
    () => [...open].at(-1) ?? null,
    () => null,
  );
