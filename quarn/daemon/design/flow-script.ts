import { addToPage, callInPage } from './preview-files.pure';

/**
 * Runs inside a framed page that is used, not edited: tells the app around it of links to pages beside this one, which
 * may be shown elsewhere already. Every other click is the page's.
 */
function bridgeLinks(nonce: string): void {
  // Sandboxed, the page itself has none; its address tells.
  const { origin } = new URL(document.URL);
  const post = (message: object) => {
    try {
      window.parent.postMessage({ ...message, nonce }, '*');
    } catch {
      // The app around it has gone.
    }
  };

  const follow = (event: MouseEvent) => {
    // Keys and other buttons mean "open it somewhere else".
    const plain = event.button === 0 && !(event.metaKey || event.ctrlKey || event.shiftKey || event.altKey);
    const link = (event.target as Element | null)?.closest?.('a');
    if (!link || !plain || event.defaultPrevented) return;
    const href = link.getAttribute('href') ?? '';
    const target = link.getAttribute('target') ?? '';
    if (!href || href.startsWith('#') || link.hasAttribute('download') || (target && target !== '_self')) {
      return;
    }
    let url: URL;
    try {
      url = new URL(href, document.baseURI);
    } catch {
      return;
    }
    if (url.origin !== origin) return;
    event.preventDefault();
    post({ type: 'bm-flow:navigate', path: url.pathname, search: url.search, hash: url.hash });
  };
  document.addEventListener('click', follow, true);

  window.addEventListener('message', ({ data, source }) => {
    if (source !== window.parent || data?.nonce !== nonce || data.type !== 'bm-flow:unhandled') return;
    // Only ever a place beside this page: neither a script nor another host.
    if (typeof data.href === 'string' && data.href.startsWith('/'))
      window.location.assign(origin + data.href);
  });

  const ready = () => post({ type: 'bm-flow:ready', path: window.location.pathname });
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', ready);
  else ready();
}

const flowScript = (nonce: string): string => `\n<script>${callInPage(bridgeLinks, nonce)}</script>`;

export const injectFlowBridge = (html: string, nonce: string): string => addToPage(html, flowScript(nonce));
