export const isApple = () => typeof navigator !== 'undefined' && /mac|iphone|ipad/i.test(navigator.platform);
export const isWindows = () => typeof navigator !== 'undefined' && /^win/i.test(navigator.platform);

/**
 * What a key means in a shortcut, in lower case. Where the keyboard writes other letters than Latin ones, it is the key that
 * stands there on one that does.
 */
export function shortcutKey({ key, code = '' }: { key: string; code?: string }): string {
  const place = code === 'Comma' ? ',' : /^Key(.)$/.exec(code)?.[1];
  return (/[^ -~]/.test(key) && place ? place : key).toLowerCase();
}

/**
 * Whether the key of shortcuts is held. With Ctrl a Mac moves and deletes in every text: Ctrl+N leads to the next line, Ctrl+K
 * deletes the rest of this one.
 */
export const isShortcut = ({ metaKey, ctrlKey }: { metaKey: boolean; ctrlKey: boolean }) =>
  metaKey || (ctrlKey && !isApple());

/** The keys of a shortcut as this computer writes them: "⌘N" and "⇧⌘Z" on a Mac, "Ctrl+N" and "Ctrl+Shift+Z" elsewhere. */
export const shortcutLabel = (key: string) =>
  isApple() ? key.replace(/^(Shift\+)?/, (shift) => (shift ? '⇧⌘' : '⌘')) : `Ctrl+${key}`;
