'use client';

import { useId } from 'react';
import { to } from '@/common/daemon/routes';
import { ConversationArtifact, ConversationMessage, StepPage } from '@/common/records/conversation';
import { listOf } from '@/common/records/schema';
import type { WorkItemRow } from '@/common/records/work-item';
import { isStatusMessage } from '@/common/steps/talk.pure';
import { AgentWordsInBrief } from '@/src/components/conversation/thread/agent-words';
import { MessageArtifacts } from '@/src/components/conversation/thread/message-artifacts';
import { lastAnswer } from '@/src/components/conversation/thread/turns.pure';
import { orderedArtifacts } from '@/src/components/files/artifact-groups.pure';
import { FileLinks } from '@/src/components/files/file-links';
import { useTurn } from '@/src/quarn-client/turns';
import { useEnsureProjectFolder } from '@/src/quarn-client/use-project-folder';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

/** What the agent that was handed a card has to say about it, and what it made. */
export function CardReport({ projectId, item }: { projectId: string; item: WorkItemRow }) {
  const heading = useId();
  const card = { projectId, cardId: item.id };
  // The readings hang on one another: the conversation is asked for first, and its id makes the
  // paths to messages and steps. Until it is there, `names` is falsy and so are those two paths.
  // What was made hangs on the card alone, so it is asked for at once.
  const { data: talk } = useQuarnFetch(to('/projects/:projectId/work-items/:cardId/conversation', card));
  const names = talk && { conversationId: talk.id };
  const { data: messages } = useQuarnFetch(names && to('/conversations/:conversationId/messages', names), {
    reads: listOf(ConversationMessage),
  });
  const steps = useQuarnFetch(names && to('/conversations/:conversationId/steps', names), {
    reads: StepPage,
    query: { limit: '500' },
  });
  const { data: made } = useQuarnFetch(to('/projects/:projectId/work-items/:cardId/artifacts', card), {
    reads: listOf(ConversationArtifact),
  });
  const { isActive, activeSubtaskIds } = useTurn(names);
  const { path: cwd } = useEnsureProjectFolder(talk && projectId);
  // A card without messages to read has no report at all. Steps are waited for, but not needed: if
  // they couldn't be read, the answer is sought with an empty list of them.
  if (!messages || steps.loading) return null;
  const said = lastAnswer(messages, steps.data?.data ?? []);
  // How it ended where its agent couldn't tell, such as without credit.
  const end = isActive ? undefined : messages.slice(-1).find(isStatusMessage);
  // The answer comes before the note on how it ended. While a turn runs, `end` is left out, so a
  // note from an earlier turn isn't taken for the outcome of this one. With neither, a sentence
  // takes their place.
  const shown = [said, end].filter((message) => message !== undefined);
  // What was made last comes first. In one list, older files would hide it.
  const results = orderedArtifacts(made);
  // The times are compared as text, which follows time as long as they are written in one ISO
  // form. With a conversation from 10:00:01, a file from 10:00:00 is earlier and one from 10:00:02
  // is not. A file without a time counts as earlier once the conversation has one.
  const isEarlier = ({ created_at }: ConversationArtifact) => (created_at ?? '') < (talk?.created_at ?? '');
  return (
    <section aria-labelledby={heading} className="mt-4">
      <h3 id={heading} className="mb-1.5 font-medium text-sm">
        What the agent says
      </h3>
      <div className="max-h-56 space-y-2 overflow-y-auto rounded-md bg-muted p-3">
        <FileLinks cwd={cwd}>
          {shown.map(({ id, content }) => (
            <AgentWordsInBrief key={id} content={content} />
          ))}
        </FileLinks>
        {shown.length === 0 ? (
          <p className="text-muted-foreground">
            {isActive || !activeSubtaskIds
              ? 'An agent is working on it.'
              : 'Its agent has ended without a word.'}
          </p>
        ) : null}
      </div>
      <MessageArtifacts artifacts={results.filter((result) => !isEarlier(result))} cwd={cwd} />
      <MessageArtifacts artifacts={results.filter(isEarlier)} cwd={cwd} />
    </section>
  );
}
