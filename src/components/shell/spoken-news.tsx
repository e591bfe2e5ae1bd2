'use client';

import { useEffect, useRef, useState } from 'react';
import type { ConsolePayload } from '@/common/daemon/console';
import { useConsoleFeed } from '@/src/quarn-client/use-console-feed';
import { useProjectStore } from '@/src/stores/project';
import { teamNews } from './team-news.pure';

/** Tells those who hear the page what others see change in the bar above it: each thing once, whatever the page shows. */
export function SpokenNews() {
  const { data } = useConsoleFeed(useProjectStore(({ id }) => id));
  const known = useRef<ConsolePayload>(null);
  const [news, setNews] = useState({ number: 0, text: '' });
  useEffect(() => {
    const before = known.current;
    known.current = data ?? before;
    // What waits as a project opens is found in its command center.
    if (!data || before?.projectId !== data.projectId) return;
    const text = teamNews(before, data, location.href).join(' ');
    if (text) setNews(({ number }) => ({ number: number + 1, text }));
  }, [data]);
  return (
    <div role="status" aria-label="News" className="sr-only">
      {/* The same words again are news, too. */}
      <p key={news.number}>{news.text}</p>
    </div>
  );
}
