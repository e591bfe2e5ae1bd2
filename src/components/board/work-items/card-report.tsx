'use client';

import { useId } from 'react';
import { readAgentText } from '@/common/cards/agent-text.pure';
import { to } from '@/common/daemon/routes';
import { ConversationMessage, StepPage } from '@/common/records/conversation';
import { listOf } from '@/common/records/schema';
import type { WorkItemRow } from '@/common/records/work-item';
import { MessageText } from '@/src/components/conversation/thread/message-text';
import { lastAnswer } from '@/src/components/conversation/thread/turns.pure';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

/** What the agent that was handed a card has to say about it. */
export function CardReport({ projectId, item }: { projectId: string; item: WorkItemRow }) {
  const heading = useId();
  const { data: talk } = useQuarnFetch(
    to('/projects/:projectId/work-items/:cardId/conversation', { projectId, cardId: item.id }),
  );
  const names = talk && { conversationId: talk.id };
  const { data: messages } = useQuarnFetch(names && to('/conversations/:conversationId/messages', names), {
    reads: listOf(ConversationMessage),
  });
  const steps = useQuarnFetch(names && to('/conversations/:conversationId/steps', names), {
    reads: StepPage,
    query: { limit: '500' },
  });
  if (!messages || steps.loading) return null;
  const said = lastAnswer(messages, steps.data?.data ?? []);
  return (
    <section aria-labelledby={heading} className="mt-4">
      <h3 id={heading} className="mb-1.5 font-medium text-sm">
        What the agent says
      </h3>
      <div className="max-h-56 overflow-y-auto rounded-md bg-muted p-3">
        {said ? (
          <MessageText compact content={readAgentText(said.content).words} />
        ) : (
          <p className="text-muted-foreground">An agent is working on it.</p>
        )}
      </div>
    </section>
  );
}
