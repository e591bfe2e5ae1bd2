'use client';

import { useMemo } from 'react';
import type { AgentAsk } from '@/common/cards/agent-blocks.pure';
import { isLocalAskId, toAgentAsks } from '@/common/cards/ai-request';
import type { AiRequest } from '@/common/records/ai-request';
import type { MessageMention } from '@/common/records/mention';
import { NeedsYou } from '@/src/components/composer/composer-notices';
import { takesWords } from '@/src/components/conversation/questions/ask-questions.pure';
import { requestCardId } from '@/src/components/conversation/questions/requests/ai-request-card';
import { isSettled } from '@/src/components/conversation/questions/requests/request-lifecycle.pure';
import { respondToRequest } from '@/src/components/conversation/questions/requests/request-routing';

export interface ThreadQuestion {
  id: string;
  ask: AgentAsk;
  /** False: nobody waits for it any more. */
  onAnswer: (text: string, files: readonly MessageMention[]) => Promise<boolean>;
}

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
      id: ask.id,
      ask,
      onAnswer: async (text, files) => {
        const outcome = await respondToRequest(ask.id, text, files);
        onAnswered?.();
        if (!outcome.ok && !outcome.gone) throw new Error(outcome.message);
        return outcome.ok;
      },
    };
  }, [requests, onAnswered]);
}

/** Above the field whose words answer it. */
export function QuestionNotice({ question }: { question?: ThreadQuestion | null }) {
  if (!question) return null;
  const { ask } = question;
  const show = () => {
    const card = document.getElementById(requestCardId(ask.id));
    card?.scrollIntoView({ block: 'nearest' });
    card?.focus({ preventScroll: true });
  };
  return (
    <div className="px-1.5 pt-1.5">
      <NeedsYou byEnter questions={[ask]} onOpen={show} />
    </div>
  );
}
