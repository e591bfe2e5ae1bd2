'use client';

import { useMemo } from 'react';
import type { AgentCard, CardChoice } from '@/common/cards/agent-blocks.pure';
import { agentTextInBrief, readAgentText } from '@/common/cards/agent-text.pure';
import { localArtifactPath } from '@/common/files/path-text.pure';
import type { ConversationArtifact } from '@/common/records/conversation';
import { MarkdownView } from '@/src/components/common/markdown-view';
import type { AskHistoryEntry } from '@/src/components/conversation/steps/ask-history.pure';
import { NextStepChips } from './next-steps';
import { AgentOutputCard } from './output-cards';
import { AsksInText, UnclearAsks } from './thread-asks';
import { useThread } from './thread-context';

/** What an agent wrote, with all that it holds. */
export function AgentWords({
  content,
  asks,
  isLast,
}: {
  content: string;
  /** Its questions, with what became of them. */
  asks: readonly AskHistoryEntry[];
  /** Nothing follows on it: what could come next is worth offering. */
  isLast: boolean;
}) {
  const { onSend } = useThread();
  const { words, cards, unclear, nextSteps } = useMemo(() => readAgentText(content), [content]);
  return (
    <div>
      {words && !repeatsTitle(words, cards) ? (
        <MarkdownView isAssistantContent compact={!isLast} content={words} />
      ) : null}
      <TurnCards cards={cards} />
      <UnclearAsks notices={unclear} />
      <AsksInText asks={asks} waitForTurn />
      {isLast ? <NextStepChips steps={nextSteps} onNextStep={onSend} /> : null}
    </div>
  );
}

/** Why a turn failed comes as a sentence, for places without cards, and as a card that is called the same. */
const repeatsTitle = (words: string, cards: readonly AgentCard[]) =>
  cards.some(({ title }) => title === words.replace(/\.$/, ''));

/** The same where there is no room to answer it. */
export const AgentWordsInBrief = ({ content }: { content: string }) => (
  <MarkdownView compact isAssistantContent content={agentTextInBrief(content)} />
);

export function TurnCards({
  cards,
  artifacts = [],
}: {
  cards: readonly AgentCard[];
  /** What shows beside them, and needn't be on the cards as well. */
  artifacts?: readonly ConversationArtifact[];
}) {
  const { cwd, onSend, onOpenTab, onOpenPage, onOpenArtifactSet, onOpenApp, onOpenProjectTab } = useThread();
  if (cards.length === 0) return null;
  const shown = artifacts.map(({ local_path }) => localArtifactPath(local_path, cwd));
  const isNew = (file: string) => !shown.includes(localArtifactPath(file, cwd) ?? file);
  const toShow = (card: AgentCard): AgentCard =>
    card.kind === 'result' ? { ...card, images: card.images?.filter(isNew) } : card;
  const pick = onSend && ((choice: CardChoice) => onSend(choice.label));
  const openers = { onOpenTab, onOpenPage, onOpenArtifactSet, onOpenApp, onOpenProjectTab };
  return (
    <div className="mt-3 space-y-2">
      {cards.map((card) => (
        <AgentOutputCard
          key={card.id}
          card={toShow(card)}
          cwd={cwd}
          isShown={Boolean(card.path) && !isNew(card.path!)}
          onPickOption={pick}
          {...openers}
        />
      ))}
    </div>
  );
}
