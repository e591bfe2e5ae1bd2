'use client';

import { usePathname, useSearchParams } from 'next/navigation';
import { useEffect, useLayoutEffect } from 'react';
import { speak } from '@/src/components/kit/speak';

const APP = 'Brimlet';

/** A heading may get its name so much later than its page. Until then the window keeps its title, and nothing is read aloud. */
const LATE_MS = 10_000;
let cameAt = 0;

function takeTitle(): void {
  const page = document.getElementById('page');
  // Headings that somebody writes are those of their document.
  const heading = page?.querySelector('h1:not([contenteditable] *)')?.textContent?.trim();
  if (!heading && performance.now() - cameAt < LATE_MS) return;
  const title = heading ? `${heading} – ${APP}` : APP;
  if (page) page.ariaLabel = heading ?? null;
  if (document.title !== title) document.title = title;
}

/** Once for each page: what is written into its heading later is its owner's own doing. */
function takeLateTitle(): void {
  const before = document.title;
  takeTitle();
  if (document.title === before || performance.now() - cameAt > LATE_MS) return;
  cameAt = Number.NEGATIVE_INFINITY;
  speak(document.title);
}

/**
 * The window and the page's main area are called as the page's heading is, so that whoever comes there hears where they are.
 * It stands behind the page.
 */
export function PageTitle() {
  const address = `${usePathname()}?${useSearchParams()}`;
  // Together with the page: right after it, the router reads the title aloud.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another page has another heading
  useLayoutEffect(() => {
    cameAt = performance.now();
    takeTitle();
  }, [address]);
  // A heading may come, or get its name, later than its page.
  useEffect(() => {
    const observer = new MutationObserver(takeLateTitle);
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
