'use client';

import { useSearchParams } from 'next/navigation';

/**
 * Which of a page's views is open. The address says so, that a reload and going back lead there; without a word of it
 * the first one is.
 */
export function useViewInAddress<View extends string>(
  views: readonly [View, ...View[]],
): [view: View, open: (view: View) => void] {
  const asked = useSearchParams().get('view');
  const [first] = views;
  const open = (next: View) => history.pushState(null, '', next === first ? '?' : `?view=${next}`);
  return [views.find((view) => view === asked) ?? first, open];
}
