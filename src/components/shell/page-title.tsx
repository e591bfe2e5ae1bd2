'use client';

import { usePathname, useSearchParams } from 'next/navigation';
import { useEffect, useLayoutEffect } from 'react';

const APP = 'Brimlet';

function takeTitle(): void {
  const page = document.getElementById('page');
  const heading = page?.querySelector('h1')?.textContent?.trim();
  const title = heading ? `${heading} – ${APP}` : APP;
  if (page) page.ariaLabel = heading ?? null;
  if (document.title !== title) document.title = title;
}

/**
 * The window and the page's main area are called as the page's heading is, so that whoever comes there hears where they are.
 * It stands behind the page.
 */
export function PageTitle() {
  const address = `${usePathname()}?${useSearchParams()}`;
  // Together with the page: right after it, the router reads the title aloud.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another page has another heading
  useLayoutEffect(takeTitle, [address]);
  // A heading may come, or get its name, later than its page.
  useEffect(() => {
    const observer = new MutationObserver(takeTitle);
    observer.observe(document.getElementById('page')!, {
      childList: true,
      characterData: true,
      subtree: true,
    });
    return () => {
      observer.disconnect();
      document.title = APP;
    };
  }, []);
  return null;
}
