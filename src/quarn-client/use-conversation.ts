'use client';

import { useCallback, useEffect, useMemo } from 'react';
import { to } from '@/common/daemon/routes';
import { ConversationArtifact, type ConversationStep } from '@/common/records/conversation';
import { listOf } from '@/common/records/schema';
import { BY_OWNER } from '@/common/steps/run-records';
import { askDaemon } from './ask-daemon';
import { ConversationLog, type ConversationRecords } from './conversation-log';
import { useLog } from './use-log';
import { useQuarnFetch } from './use-quarn';

const NOTHING: ConversationRecords = { messages: [], steps: [], hasEarlier: false };
const NO_ARTIFACTS: readonly ConversationArtifact[] = [];
const ARTIFACT_LIST = listOf(ConversationArtifact);
/** Others write here too, on their computers. */
const LOOK_MS = 5_000;

/** The messages, steps and artifacts of a conversation. */
export function useConversation(conversationId: string | null | undefined) {
  const log = useMemo(() => (conversationId ? new ConversationLog(conversationId) : null), [conversationId]);
  const {
    data,
    error,
    loading,
    reload: readOn,
    loadEarlier,
  } = useLog(conversationId ? `conversations/${conversationId}/messages` : null, log, {
    about: { kind: 'talk', of: { conversationId } },
    refreshMs: LOOK_MS,
  });
  const made = useQuarnFetch(
    conversationId && to('/conversations/:conversationId/artifacts', { conversationId }),
    { reads: ARTIFACT_LIST },
  );
  const { reload: readMade } = made;
  const reload = useCallback(() => {
    readMade();
    return readOn();
  }, [readMade, readOn]);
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
  const artifacts = useMemo(
    () => made.data?.filter(({ data }) => data?.agent !== BY_OWNER) ?? NO_ARTIFACTS,
    [made.data],
  );
  return {
    ...records,
    steps,
    artifacts,
    /** The first page is on its way. */
    loading,
    /** Why the last reading failed. What was read before stays. */
    error: error?.message ?? records.unread ?? made.error?.message ?? null,
    reload,
    loadEarlier,
    loadStep,
  };
}
