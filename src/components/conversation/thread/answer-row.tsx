'use client';

import { ListTree } from 'lucide-react';
import { memo, type ReactNode, useMemo } from 'react';
import { dropAnsweredWaits } from '@/common/cards/agent-blocks.pure';
import { withoutBlocks } from '@/common/cards/agent-text.pure';
import { agentCloudIdentityFromMentions } from '@/common/mentions/mention-tokens.pure';
import type { ConversationMessage } from '@/common/records/conversation';
import type { TaskRunner } from '@/common/records/project-task';
import { addresseeOf, messageParts } from '@/common/steps/talk.pure';
import { AiTaskCards } from '@/src/components/conversation/cards/task-cards';
import { TaskWorkLog } from '@/src/components/conversation/steps/task-work-log';
import { TurnOutcome } from '@/src/components/conversation/steps/turn-outcome';
import type { WorkNote } from '@/src/components/conversation/steps/work-log.pure';
import { Button } from '@/src/components/kit';
import { TurnCards } from './agent-words';
import { type ChatMessage, ProjectChatMessageRow } from './chat-message-row';
import { MessageArtifacts } from './message-artifacts';
import { TaskActivity } from './task-activity';
import { AsksInText, LiveAsks, UnclearAsks } from './thread-asks';
import { useThread } from './thread-context';
import { type AnswerRow, answeredAt } from './thread-rows.pure';
import { TurnRecords } from './turn-records';
import { cardsOf, ranBy, turnUnderWay, unclearIn, workedBy } from './turns.pure';

/** What the team made of a message: its words, what it produced, how it got there, and what it still needs. */
export const TurnAnswer = memo(function TurnAnswer({
  row,
  decision,
  pinned,
}: {
  row: AnswerRow;
  /**
   * Drawn at the very end of the row, and only when row.decides is set.
   */
  decision?: ReactNode;
  pinned?: boolean;
}) {
  const thread = useThread();
  const { steps, artifacts, asks, pendingAsks, live, tells, decides } = row;
  // A live row shows the turn as turnUnderWay gives it. Everything below must use this `turn`
  // rather than row.turn, or the message, notes and cards would disagree. It is memoised because
  // the memos below depend on its identity.
  const turn = useMemo(() => (live ? turnUnderWay(row.turn) : row.turn), [row.turn, live]);
  const { runsOn, viewer, task, signedByTool } = thread;
  // The tool's signature is kept only for the 'pm' role, and a message without a role counts as
  // 'pm'. Any other role turns signedByTool off, whatever the thread says.
  const message = useMemo(() => {
    const said = toChatMessage({ ...row, turn }, runsOn);
    return { ...said, signedByTool: signedByTool && (said.agentRole ?? 'pm') === 'pm' };
  }, [row, turn, runsOn, signedByTool]);
  const notes = useMemo(() => turn.narration.flatMap(toNote), [turn]);
  // Outside a task the list of tasks is empty, so there is no task by which a waiting card could
  // count as answered.
  const cards = useMemo(() => dropAnsweredWaits(cardsOf(turn), task ? [task] : []), [turn, task]);
  const unclear = useMemo(() => unclearIn(turn), [turn]);
  // One reason is enough: a decision, a pending ask, or an ask that is still live. A row under way
  // never gets the "Needs you" mark, though its pending asks are still drawn below.
  const waits = !live && (decides || pendingAsks.length > 0 || asks.some((ask) => ask.live));

  // TurnOutcome waits until the row is no longer live, as it reads its record once and keeps it.
  // It counts the turn as silent when message.content is empty: either there is no outcome, or
  // nothing is left of it without its blocks.
  return (
    <ProjectChatMessageRow
      message={message}
      viewer={viewer}
      status={waits ? 'Needs you' : undefined}
      pinned={pinned}
      onNextStep={thread.onSend}
    >
      {thread.onShowSubtasks && turn.outcome && messageParts(turn.outcome).hasPlan ? (
        <Button variant="outline" size="xs" className="mt-2" onClick={thread.onShowSubtasks}>
          <ListTree aria-hidden="true" />
          See the subtasks
        </Button>
      ) : null}
      <MessageArtifacts
        artifacts={artifacts}
        cwd={thread.cwd}
        onOpenTab={thread.onOpenTab}
        onOpenPage={thread.onOpenPage}
        onOpenArtifactSet={thread.onOpenArtifactSet}
      />
      {live ? null : (
        <TurnOutcome
          steps={steps}
          isSilent={!message.content}
          onLoadStepDetail={thread.onLoadStepDetail}
          onOpenEntity={thread.onOpenEntity}
        />
      )}
      <TurnRecords steps={steps} onOpenEntity={thread.onOpenEntity} onOpenRecords={thread.onOpenRecords} />
      <TaskWorkLog
        steps={steps}
        notes={notes}
        running={live}
        wording={thread.wording}
        cwd={thread.cwd}
        onOpenEntity={thread.onOpenEntity}
        onLoadStepDetail={thread.onLoadStepDetail}
      />
      {tells ? <TaskActivity steps={steps} spoke={Boolean(turn.outcome)} onStop={thread.onStop} /> : null}
      <AiTaskCards steps={steps} />
      <TurnCards cards={cards} artifacts={artifacts} />
      <UnclearAsks notices={unclear} />
      <AsksInText asks={asks} waitForTurn />
      {pendingAsks.length > 0 ? <LiveAsks asks={pendingAsks} sourceMessageId={null} /> : null}
      {decides ? <div className="mt-3">{decision}</div> : null}
    </ProjectChatMessageRow>
  );
});

/** What was said on the way. What could come next is worth a word only at the end. */
export function toNote(message: ConversationMessage): WorkNote[] {
  // Returns a list so that flatMap can drop messages that have no words, such as ones that hold
  // nothing but cards.
  const { words } = messageParts(message);
  return words ? [{ id: message.id, text: words, at: message.created_at }] : [];
}

/** What stands in the place of a tool of this computer. */
const HOSTED = 'agent-cloud';

/** While nothing has been said yet, the row belongs to whoever is at work. */
function toChatMessage({ turn, steps, live }: AnswerRow, runsOn?: Partial<TaskRunner>): ChatMessage {
  // The outcome speaks for the turn; before there is one, the latest narration does. With neither
  // this is undefined, and the author is worked out from the prompt and the steps instead.
  const spoken = turn.outcome ?? turn.narration.at(-1);
  // A turn without a prompt takes its addressee from `again`.
  const to = addresseeOf(turn.prompt ?? turn.again ?? null);
  const isHosted = spoken?.agent_type === HOSTED;
  // Only a hosted agent answers without a tool of this computer.
  const addressed =
    (spoken?.agent_type && !isHosted) || spoken?.sender === 'brimlet' ? undefined : to.identity;
  // The role is only offered as a hint when a hosted agent spoke and no addressee is known.
  // isHosted can only be true when `spoken` exists, which is why agent_role is read without a
  // check.
  const named = agentCloudIdentityFromMentions(
    turn.outcome?.mentions,
    isHosted && !addressed ? spoken.agent_role : null,
  );
  // An identity found through the mentions wins over the one that the prompt was addressed to.
  const identity = named.identity ?? addressed;
  // Whoever spoke says what ran. If nobody spoke but the prompt names a role, nothing is claimed;
  // only without both do the steps decide.
  const ran = spoken ? ranBy(spoken, runsOn) : to.role ? {} : workedBy(steps, runsOn);
  // Until there is an outcome the id is the turn's id with ":work", and the content is empty:
  // narration reaches the page as notes of the work log, not as the message. Tool, model and
  // effort are only given when there is no identity to show.
  return {
    id: turn.outcome?.id ?? `${turn.id}:work`,
    content: turn.outcome ? withoutBlocks(turn.outcome.content) : '',
    createdAt: answeredAt({ turn, steps, live }) ?? '',
    note: turn.outcome?.sender === 'brimlet',
    authorKind: 'agent',
    agentRole: spoken ? spoken.agent_role : to.role,
    agentIdentity: identity,
    ...(!identity && { agentType: ran.agentType, agentModel: ran.model, agentEffort: ran.effort }),
    mentions: named.mentions,
  };
}
