'use client';

import { useCallback, useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import { useWaitingMessages } from '@/src/components/composer/message-queue';
import { stopPathOf, type TalkPlace, turnPathOf } from '@/src/components/composer/talk-place.pure';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { onConsoleFeed } from '@/src/quarn-client/use-console-feed';

const FIRST_POLL_MS = 400;
const POLL_MS = 2_000;

/**
 * Whether an agent answers in a conversation or channel now, wherever that was started. `onChange` is called whenever
 * what is on screen should be read again, and answers when it was.
 */
export function useTurnWatch(place: TalkPlace | null, onChange: () => Promise<void>) {
  const path = place && turnPathOf(place);
  const stopPath = place && stopPathOf(place);
  const changed = useRef(onChange);
  changed.current = onChange;
  const [running, setRunning] = useState(false);
  const [activeSubtaskIds, setActiveSubtaskIds] = useState<readonly string[] | null>(null);
  /** Follows a turn that is known to run; a new number starts that anew. */
  const [follows, setFollows] = useState(0);
  const follow = useCallback(() => {
    setRunning(true);
    setFollows((count) => count + 1);
  }, []);

  const read = useCallback(async () => {
    if (!path) return null;
    const { data = null } = await askDaemon({ path });
    return data;
  }, [path]);

  const takeIds = useCallback((next: readonly string[]) => {
    // The same ids stay the same list: what depends on them doesn't draw again.
    setActiveSubtaskIds((known) => (known && known.join('\n') === next.join('\n') ? known : next));
  }, []);

  // A message that waited goes out by itself, and its answer can be there before anybody looks.
  const waiting = useWaitingMessages(place).filter(({ error }) => !error).length;
  const waited = useRef(0);
  useEffect(() => {
    if (waiting < waited.current) follow();
    waited.current = waiting;
  }, [waiting, follow]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another conversation starts from nothing
  useEffect(() => {
    setRunning(false);
    setActiveSubtaskIds(null);
    setFollows(0);
  }, [path]);

  useEffect(() => {
    if (!path || follows === 0) return;
    let timer: ReturnType<typeof setTimeout> | undefined = setTimeout(poll, FIRST_POLL_MS);
    let left = false;
    async function poll() {
      timer = undefined;
      const status = await read();
      if (left) return;
      const shown = changed.current();
      if (status) takeIds(status.activeSubtaskIds);
      if (status?.active === false) {
        // The answer stands there before the line goes that says who works on it.
        await shown;
        if (left) return;
        setFollows(0);
        setRunning(false);
        void changed.current();
      } else timer = setTimeout(poll, POLL_MS);
    }
    const stopListening = onConsoleFeed(() => {
      if (timer === undefined) return;
      clearTimeout(timer);
      void poll();
    });
    return () => {
      left = true;
      clearTimeout(timer);
      stopListening();
    };
  }, [path, follows, read, takeIds]);

  useEffect(() => {
    if (!path || running) return;
    let left = false;
    const check = async () => {
      if (document.hidden) return;
      const status = await read();
      if (left || !status) return;
      takeIds(status.activeSubtaskIds);
      if (!status.active) return;
      void changed.current();
      follow();
    };
    // Whatever was said while nobody looked.
    const onShown = () => {
      if (!document.hidden) void changed.current();
    };
    void check();
    const timer = setInterval(check, POLL_MS);
    const stopListening = onConsoleFeed(check);
    document.addEventListener('visibilitychange', onShown);
    return () => {
      left = true;
      clearInterval(timer);
      stopListening();
      document.removeEventListener('visibilitychange', onShown);
    };
  }, [path, running, read, takeIds, follow]);

  /** Shows the turn at once, and takes that back when `start` says that none began. */
  const begin = useCallback(
    async <T extends { ok: boolean }>(start: () => Promise<T>): Promise<T> => {
      setRunning(true);
      const outcome = await start();
      if (outcome.ok) {
        void changed.current();
        follow();
      } else setRunning(running);
      return outcome;
    },
    [running, follow],
  );

  const stop = useCallback(async () => {
    if (!stopPath) return;
    const reply = await askDaemon({ path: stopPath, method: 'POST' });
    if (!reply.ok)
      toast.error('The agent couldn’t be stopped. Try again.', { description: reply.error.message });
    setFollows(0);
    setRunning(false);
    setActiveSubtaskIds([]);
    void changed.current();
  }, [stopPath]);

  return { running, activeSubtaskIds, begin, stop };
}
