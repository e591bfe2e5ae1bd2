'use client';

import { useEffect, useRef, useState } from 'react';
import type { ConsolePayload } from '@/common/daemon/console';
import { onSpeak, speak } from '@/src/components/kit/speak';
import { useConsoleFeed } from '@/src/quarn-client/use-console-feed';
import { useProjectStore } from '@/src/stores/project';
import { teamNews } from './team-news.pure';

/** What came last may still be read aloud when more comes. */
const KEPT = 4;

/** Tells those who hear the page what others see change on it and in the bar above it: each thing once. */
export function SpokenNews() {
  const { data } = useConsoleFeed(useProjectStore(({ id }) => id));
  const known = useRef<ConsolePayload>(null);
  const [news, setNews] = useState<{ number: number; text: string }[]>([]);
  useEffect(
    () =>
      onSpeak((text) =>
        setNews((told) => [...told.slice(1 - KEPT), { number: (told.at(-1)?.number ?? 0) + 1, text }]),
      ),
    [],
  );
  useEffect(() => {
    const before = known.current;
    known.current = data ?? before;
    // What waits as a project opens is found in its command center.
    if (!data || before?.projectId !== data.projectId) return;
    for (const text of teamNews(before, data, location.href)) speak(text);
  }, [data]);
  return (
    <div role="status" aria-atomic="false" aria-label="News" className="sr-only">
      {news.map(({ number, text }) => (
        <p key={number}>{text}</p>
      ))}
    </div>
  );
}
