import { useEffect } from 'react';

const APP = 'Brimlet';

/**
 * The window and the page's main area are called as the page's heading is, so that whoever comes there hears where they are.
 * The heading may come, or get its name, only after the page.
 */
export function usePageTitle(): void {
  useEffect(() => {
    const page = document.getElementById('page');
    if (!page) return;
    const name = () => {
      const heading = page.querySelector('h1')?.textContent?.trim();
      if (!heading || page.ariaLabel === heading) return;
      page.ariaLabel = heading;
      document.title = `${heading} – ${APP}`;
    };
    name();
    // In time for the router, which reads the title aloud once a page has come.
    const observer = new MutationObserver(name);
    observer.observe(page, { childList: true, characterData: true, subtree: true });
    return () => {
      observer.disconnect();
      document.title = APP;
    };
  }, []);
}
