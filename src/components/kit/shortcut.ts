export const isApple = () => typeof navigator !== 'undefined' && /mac|iphone|ipad/i.test(navigator.platform);

/** The keys of a shortcut as this computer writes them: "⌘N" on a Mac, "Ctrl+N" elsewhere. */
export const shortcutLabel = (key: string) => (isApple() ? `⌘${key}` : `Ctrl+${key}`);
