/** The keys of a shortcut as this computer writes them: "⌘N" on a Mac, "Ctrl+N" elsewhere. */
export function shortcutLabel(key: string): string {
  const apple = typeof navigator !== 'undefined' && /mac|iphone|ipad/i.test(navigator.platform);
  return apple ? `⌘${key}` : `Ctrl+${key}`;
}
