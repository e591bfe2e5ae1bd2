'use client';

import { useMemo } from 'react';
import { isLocalAskId, toAgentAsks } from '@/common/cards/ai-request';
import type { AiRequest } from '@/common/records/ai-request';
import { takesWords } from '@/src/components/conversation/questions/ask-questions.pure';
import { isSettled } from '@/src/components/conversation/questions/requests/request-lifecycle.pure';
import { respondToRequest } from '@/src/components/conversation/questions/requests/request-routing';
import type { ThreadQuestion } from './ai-task-composer';

/**
 * While an agent on this computer waits for words, what is written into the thread answers it. As a request of its own
 * it would wait for that agent, and the agent for it.
 */
export function useThreadQuestion(
  requests: readonly AiRequest[],
  onAnswered?: () => void,
): ThreadQuestion | undefined {
  return useMemo(() => {
    const open = requests.filter((request) => isLocalAskId(request.id) && !isSettled(request));
    const [ask, ...others] = toAgentAsks(open);
    if (!ask || others.length > 0 || !takesWords(ask)) return undefined;
    return {
      ask,
      onAnswer: async (text) => {
        const outcome = await respondToRequest(ask.id, text);
        onAnswered?.();
        if (!outcome.ok && !outcome.gone) throw new Error(outcome.message);
        return outcome.ok;
      },
    };
  }, [requests, onAnswered]);
}
