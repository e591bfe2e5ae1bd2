import { useEffect, useState } from 'react';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { whenPersonLeaves } from '@/src/quarn-client/remembered-person';
import type { HudItem } from './hud-items';

const MOST_ITEMS = 60;
/** Ages are told anew. */
const TICK_MS = 10_000;

/** How far a task was is of no interest once it got further. */
const isOutdated = ({ record: old }: HudItem, { record }: HudItem) =>
  old.type === 'task_progress' && record.type === 'task_progress' && old.taskName === record.taskName;

whenPersonLeaves(() => void desktopApi()?.voiceHudContent({ type: 'clear' }));

/** What agents and the voice assistant have reported since the page was opened. */
export function useHudItems() {
  const [items, setItems] = useState<readonly HudItem[]>([]);

  useEffect(() => {
    let lastId = 0;
    const stop = desktopApi()?.onVoiceHudContent(({ content, timestamp }) => {
      if (content.type === 'clear') return setItems([]);
      const item = { id: ++lastId, record: content, at: timestamp };
      setItems((known) => [...known.filter((old) => !isOutdated(old, item)).slice(1 - MOST_ITEMS), item]);
    });
    const clock = setInterval(() => setItems((known) => (known.length > 0 ? [...known] : known)), TICK_MS);
    return () => {
      clearInterval(clock);
      stop?.();
    };
  }, []);

  const dismiss = (id: number) => setItems((known) => known.filter((item) => item.id !== id));
  const clear = () => setItems([]);
  return { items, dismiss, clear };
}
