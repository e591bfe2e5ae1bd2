'use client';

import { useCallback } from 'react';
import { askAtOnce } from '@/src/components/composer/message-queue';
import type { TurnOptions, TurnResult } from '@/src/components/composer/task-send';
import { useTurnWatch } from './use-turn-watch';

/** Starts an agent on the owner's message, stops it, and tells whether one answers now. */
export function useTaskTurn(conversationId: string | null | undefined, onChange: () => Promise<void>) {
  // This object is new on every render, which is why the callback below depends on conversationId
  // instead.
  const place = conversationId ? { conversationId } : null;
  const turn = useTurnWatch(place, onChange);
  // The turn object changes with each render but begin doesn't, so taking it out keeps run stable.
  const { begin } = turn;
  const run = useCallback(
    async (prompt: string, options: TurnOptions): Promise<TurnResult> => {
      // Refusals return before begin, so a message that can't go out never shows as running.
      if (!conversationId || !prompt.trim()) return { ok: false, reason: 'empty' };
      if (!options.cwd) return { ok: false, reason: 'no_workspace' };
      return begin(() => askAtOnce({ to: 'conversation', conversationId, prompt, options }));
    },
    [conversationId, begin],
  );
  return { ...turn, run };
}
