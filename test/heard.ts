import type { Page } from 'playwright-core';

/** Tells of each change in a live region what screen readers get of it. It runs in the page. */
function listen(): void {
  const own = window as unknown as { heard?: string[]; tellHeard: (text: string) => void };
  if (own.heard) return;
  own.heard = [];
  const SPOKEN = { status: 'polite', log: 'polite', alert: 'assertive' } as Record<string, string>;
  const region = (from: Element | null): Element | null => {
    const live = from?.closest('[aria-live], [role=status], [role=log], [role=alert]') ?? null;
    const mode = live?.getAttribute('aria-live') ?? SPOKEN[live?.getAttribute('role') ?? ''];
    return mode === 'off' ? null : live;
  };
  const isWhole = (live: Element) =>
    (live.getAttribute('aria-atomic') ?? String(/status|alert/.test(live.getAttribute('role') ?? ''))) ===
    'true';
  const words = (node: Node): string => {
    if (node instanceof Text) return node.data;
    if (!(node instanceof Element) || node.closest('[aria-hidden=true]')) return '';
    if (!node.checkVisibility({ visibilityProperty: true })) return '';
    // The name of a region is where it is, not what it says.
    const name = /^(button|a|img|svg)$/i.test(node.tagName) && node.getAttribute('aria-label');
    return name || [...node.childNodes].map(words).join(' ');
  };
  const watch = (root: Node) =>
    new MutationObserver((changes) => {
      const told = new Set<Node>();
      for (const { type, target, addedNodes } of changes) {
        for (const node of type === 'characterData' ? [target] : addedNodes) {
          const live = node.isConnected && region(node instanceof Element ? node : node.parentElement);
          if (live) told.add(isWhole(live) ? live : node);
        }
      }
      for (const node of told) {
        // What is inside something else that is told is told with it.
        if ([...told].some((other) => other !== node && other.contains(node))) continue;
        const text = words(node).replace(/\s+/g, ' ').trim();
        if (text) own.tellHeard(text);
      }
    }).observe(root, { subtree: true, childList: true, characterData: true });
  watch(document);
  // The router's announcer keeps its region to itself.
  const announcer = document.querySelector('next-route-announcer')?.shadowRoot;
  if (announcer) watch(announcer);
  const attach = Element.prototype.attachShadow;
  Element.prototype.attachShadow = function shadow(options) {
    const root = attach.call(this, options);
    watch(root);
    return root;
  };
}

/** All that the live regions of a page say from now on, in the order in which it is said. */
export async function hear(page: Page): Promise<string[]> {
  const heard: string[] = [];
  await page.exposeFunction('tellHeard', (text: string) => void heard.push(text));
  await page.addInitScript(listen);
  await page.evaluate(listen);
  return heard;
}
