'use client';

import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react';
import { toast } from 'sonner';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { stopPathOf, type TalkPlace, turnPathOf } from '@/src/quarn-client/talk-place.pure';
import { useTurn, type WorkElsewhere } from '@/src/quarn-client/turns';

/**
 * Whether somebody works in a talk, for the line that says so: it goes once their answer stands there. `onChange` reads what
 * is on screen again, and answers when it was.
 */
export function useUntilAnswered(
  talk: string | null,
  isActive: boolean,
  onChange: () => Promise<void>,
): boolean {
  const show = useEffectEvent(onChange);
  const [shownIn, setShownIn] = useState<string | null>(null);
  const isShown = shownIn === talk && talk !== null;
  useEffect(() => {
    if (isActive) return setShownIn(talk);
    if (!isShown) return;
    let left = false;
    void show()
      .catch(() => {})
      .then(() => left || setShownIn(null));
    return () => {
      left = true;
    };
  }, [talk, isActive, isShown]);
  return isActive || isShown;
}

/** Whether an agent answers in a conversation or channel now, wherever that was started; starts and stops it. */
export function useTurnWatch(place: TalkPlace | null, onChange: () => Promise<void>) {
  const stopPath = place && stopPathOf(place);
  const { isActive, isAnswering, isElsewhere, activeSubtaskIds, reload } = useTurn(place);
  const works = useUntilAnswered(place && turnPathOf(place), isActive, onChange);
  /** Also while the line stands on, it is that of whoever worked last. */
  const hasAnswered = useRef(false);
  if (isActive) hasAnswered.current = isAnswering;
  const latest = useRef({ reload, onChange });
  latest.current = { reload, onChange };
  /** It was asked for here, and the process hasn't told of it yet. */
  const [isAsked, setIsAsked] = useState(false);
  /** It was stopped here, and may take a moment to end and to say so. */
  const [isStopped, setIsStopped] = useState(false);
  useEffect(() => {
    if (isActive || !works) setIsStopped(false);
  }, [isActive, works]);

  /** Shows the turn at once, and takes that back when `start` says that none began. */
  const begin = useCallback(async <T extends { ok: boolean }>(start: () => Promise<T>): Promise<T> => {
    setIsAsked(true);
    const outcome = await start();
    const follow = async () => {
      if (!outcome.ok) return;
      await Promise.all([latest.current.onChange(), latest.current.reload()]);
    };
    void follow()
      .catch(() => {})
      .then(() => setIsAsked(false));
    return outcome;
  }, []);

  const stop = useCallback(async () => {
    if (!stopPath) return;
    setIsStopped(true);
    const { error } = await askDaemon({ path: stopPath, method: 'POST' });
    if (error?.code === 'agent_busy') toast.info(error.message);
    else if (error) toast.error('The agent couldn’t be stopped. Try again.', { description: error.message });
    if (error) setIsStopped(false);
    void latest.current.onChange();
  }, [stopPath]);

  /** Another computer hears of the end a moment later, and may not hear of it at all. */
  const elsewhere: WorkElsewhere = isElsewhere ? (isStopped ? 'stopping' : 'working') : null;
  const isWorking = works && (!isStopped || isElsewhere);
  return {
    running: isAsked || isWorking,
    /** In the talk itself: those who do steps of its plan have lines of their own. */
    answering: isAsked || (isWorking && hasAnswered.current),
    elsewhere,
    activeSubtaskIds,
    begin,
    stop,
  };
}
