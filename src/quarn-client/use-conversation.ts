'use client';

import { useEffect, useSyncExternalStore } from 'react';
import { ConversationLog, type ConversationState } from './conversation-log';
import { useQuarnAction } from './use-quarn';

const LIVE_MS = 2_000;
const MOST_KEPT = 8;

/** By id, latest used last: who returns to a conversation sees it at once. */
const logs = new Map<string, ConversationLog>();

function logOf(id: string, call: ConstructorParameters<typeof ConversationLog>[1]): ConversationLog {
  const log = logs.get(id) ?? new ConversationLog(id, call);
  logs.delete(id);
  logs.set(id, log);
  for (const [key, { isWatched }] of logs) {
    if (logs.size <= MOST_KEPT) break;
    if (!isWatched && key !== id) logs.delete(key);
  }
  return log;
}

const NOTHING: ConversationState = {
  messages: [],
  steps: [],
  artifacts: [],
  loading: false,
  error: null,
  hasEarlier: false,
};
const NEVER = () => () => {};
const nobody = async () => {};

export type UsedConversation = ConversationState &
  Pick<ConversationLog, 'reload' | 'loadEarlier' | 'loadStep' | 'add'>;

/** The messages, steps and artifacts of a conversation; read again by itself while a turn runs. */
export function useConversation(
  conversationId: string | null | undefined,
  { live = false }: { live?: boolean } = {},
): UsedConversation {
  const call = useQuarnAction();
  const log = conversationId ? logOf(conversationId, call) : null;
  const state = useSyncExternalStore(
    log?.subscribe ?? NEVER,
    () => log?.state ?? NOTHING,
    () => NOTHING,
  );

  useEffect(() => {
    // The last steps of a turn arrive as it ends.
    void log?.reload();
    if (!live || !log) return;
    const timer = setInterval(() => {
      if (document.visibilityState === 'visible') void log.reload();
    }, LIVE_MS);
    return () => clearInterval(timer);
  }, [log, live]);

  return {
    ...state,
    reload: log?.reload ?? nobody,
    loadEarlier: log?.loadEarlier ?? nobody,
    loadStep: log?.loadStep ?? (() => Promise.reject(new Error('No conversation is open.'))),
    add: log?.add ?? (() => {}),
  };
}
