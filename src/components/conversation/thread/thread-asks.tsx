'use client';

import { MessageCircleQuestionMark } from 'lucide-react';
import type { AgentAsk } from '@/common/cards/agent-blocks.pure';
import type { RequestNotice } from '@/common/cards/message-type.pure';
import { AnsweredAskCard } from '@/src/components/conversation/steps/answered-ask-card';
import type { AskHistoryEntry } from '@/src/components/conversation/steps/ask-history.pure';
import { AskCreateAppCard } from './ask-create-app-card';
import { TaskAskCard } from './task-ask-card';
import { useThread } from './thread-context';

/** What an agent asked in its text: what became of it, or the form to answer it. */
export function AsksInText({
  asks,
  waitForTurn,
}: {
  asks: readonly AskHistoryEntry[];
  waitForTurn?: boolean;
}) {
  const open = asks.filter(({ live }) => live);
  return (
    <>
      {asks
        .filter(({ live }) => !live)
        .map(({ messageId, ask, answer, answerSource }) => (
          <div key={`${messageId} ${ask.id}`} className="mt-2 max-w-[40rem]">
            <AnsweredAskCard ask={ask} answer={answer} answerSource={answerSource} />
          </div>
        ))}
      {[...new Set(open.map(({ messageId }) => messageId))].map((messageId) => (
        <LiveAsks
          key={messageId}
          asks={open.filter((entry) => entry.messageId === messageId).map(({ ask }) => ask)}
          sourceMessageId={messageId}
          waitForTurn={waitForTurn}
        />
      ))}
    </>
  );
}

/** A question with a slip in its block can't be offered for answering; its owner was told of it all the same. */
export const UnclearAsks = ({ notices }: { notices: readonly RequestNotice[] }) =>
  notices.map(({ title, body }, index) => (
    <section
      // biome-ignore lint/suspicious/noArrayIndexKey: what was said never changes
      key={index}
      aria-label={title}
      className="mt-3 flex w-full max-w-[40rem] gap-2.5 rounded-lg border border-(--bm-warning-dot)/45 bg-surface p-3.5"
    >
      <MessageCircleQuestionMark aria-hidden="true" className="mt-0.5 size-4 shrink-0 text-warning" />
      <div className="min-w-0">
        <h3 className="font-semibold">{title}</h3>
        {body ? <p className="break-words">{body}</p> : null}
      </div>
    </section>
  ));

/** Questions that can be answered now, all of one message or all from outside the text. */
export function LiveAsks({
  asks,
  sourceMessageId,
  waitForTurn = false,
}: {
  asks: readonly AgentAsk[];
  sourceMessageId: string | null;
  /** An agent that asked in its text hears the answer only after its turn. */
  waitForTurn?: boolean;
}) {
  const { running, renderAsks, onAnswerAsk, onCreateApp } = useThread();
  const disabled = !onAnswerAsk || (waitForTurn && running);
  const newApps = asks.filter(({ kind }) => kind === 'create_app');
  const questions = asks.filter(({ kind }) => kind !== 'create_app');
  const answer = (ask: AgentAsk) => (text: string) => onAnswerAsk?.({ ask, sourceMessageId, text });
  return (
    <div className="mt-3 space-y-2">
      {newApps.map((ask) => (
        <AskCreateAppCard
          key={ask.id}
          ask={ask}
          disabled={disabled}
          onAnswer={answer(ask)}
          onCreateApp={onCreateApp}
        />
      ))}
      {questions.length > 0 && renderAsks
        ? renderAsks(questions, { sourceMessageId, disabled })
        : questions.map((ask) => (
            <TaskAskCard
              key={ask.id}
              ask={ask}
              disabled={disabled}
              onAnswer={answer(ask)}
              onGiveSecret={
                onAnswerAsk && ((secret: string) => onAnswerAsk({ ask, sourceMessageId, secret }))
              }
            />
          ))}
    </div>
  );
}
