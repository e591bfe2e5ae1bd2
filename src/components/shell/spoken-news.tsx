'use client';

import { usePathname, useSearchParams } from 'next/navigation';
import { useEffect, useRef } from 'react';
import type { ConsolePayload } from '@/common/daemon/console';
import { isRecent } from '@/common/time-limit';
import { speak } from '@/src/components/kit/speak';
import { useConsoleFeed } from '@/src/quarn-client/use-console-feed';
import { useProjectStore } from '@/src/stores/project';
import { type News, teamNews } from './team-news.pure';

/** So long a page takes to show what came up and to have it read aloud. Whoever leaves it before hasn't heard of it. */
const SAID_MS = 3_000;

/** Tells those who hear the page what others see change on it and in the bar above it: each thing once. */
export function SpokenNews() {
  const { data } = useConsoleFeed(useProjectStore(({ id }) => id));
  const address = `${usePathname()}?${useSearchParams()}`;
  const known = useRef<ConsolePayload>(null);
  const leftToPage = useRef<(News & { at: number })[]>([]);
  useEffect(() => {
    const before = known.current;
    known.current = data ?? before;
    // What waits as a project opens is found in its command center.
    if (!data || before?.projectId !== data.projectId) return;
    for (const news of teamNews(before, data)) {
      if (news.isShownAt(location.href)) leftToPage.current.push({ ...news, at: Date.now() });
      else speak(news.text);
    }
  }, [data]);
  useEffect(() => {
    const unheard = leftToPage.current.filter(({ at }) => isRecent(at, SAID_MS));
    leftToPage.current = unheard.filter(({ isShownAt }) => isShownAt(address));
    for (const { text, isShownAt } of unheard) if (!isShownAt(address)) speak(text);
  }, [address]);
  return null;
}
