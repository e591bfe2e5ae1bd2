'use client';

import { useCallback, useEffect, useMemo } from 'react';
import { to } from '@/common/daemon/routes';
import type { ConversationStep } from '@/common/records/conversation';
import { BY_OWNER } from '@/common/steps/run-records';
import { askDaemon } from './ask-daemon';
import { ConversationLog, type ConversationRecords } from './conversation-log';
import { useLog } from './use-log';

const NOTHING: ConversationRecords = { messages: [], steps: [], artifacts: [], hasEarlier: false };

/** The messages, steps and artifacts of a conversation. */
export function useConversation(conversationId: string | null | undefined) {
  const log = useMemo(() => (conversationId ? new ConversationLog(conversationId) : null), [conversationId]);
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
    const path = to('/conversations/:conversationId/activate', { conversationId });
    void askDaemon({ path, method: 'POST' });
  }, [conversationId]);

  const records = data ?? NOTHING;
  // It would stand under an answer as the work of whoever gave it.
  const steps = useMemo(() => records.steps.filter(({ agent }) => agent !== BY_OWNER), [records.steps]);
  return {
    ...records,
    steps,
    /** The first page is on its way. */
    loading,
    /** Why the last reading failed. What was read before stays. */
    error: error?.message ?? null,
    reload,
    loadEarlier,
    loadStep,
  };
}
