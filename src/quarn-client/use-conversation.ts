'use client';

import { useCallback, useEffect, useMemo } from 'react';
import type { ConversationStep } from '@/common/records/conversation';
import { ConversationLog, type ConversationRecords } from './conversation-log';
import { useLog } from './use-log';
import { useQuarnAction } from './use-quarn';

const NOTHING: ConversationRecords = { messages: [], steps: [], artifacts: [], hasEarlier: false };

/** The messages, steps and artifacts of a conversation. */
export function useConversation(conversationId: string | null | undefined) {
  const call = useQuarnAction();
  const log = useMemo(
    () => (conversationId ? new ConversationLog(conversationId, call) : null),
    [conversationId, call],
  );
  const { data, error, loading, reload, loadEarlier } = useLog(
    conversationId ? `conversations/${conversationId}/messages` : null,
    log,
    { about: { kind: 'talk', of: { conversationId } } },
  );
  const loadStep = useCallback(
    (step: Pick<ConversationStep, 'id'>) =>
      log?.loadStep(step) ?? Promise.reject(new Error('No conversation is open.')),
    [log],
  );

  // Whatever happens outside of any talk is told in the one that was opened last.
  useEffect(() => {
    if (!conversationId) return;
    const path = `/conversations/${encodeURIComponent(conversationId)}/activate`;
    void call({ path, method: 'POST' });
  }, [conversationId, call]);

  return {
    ...(data ?? NOTHING),
    /** The first page is on its way. */
    loading,
    /** Why the last reading failed. What was read before stays. */
    error: error?.message ?? null,
    reload,
    loadEarlier,
    loadStep,
  };
}
