'use client';

import { useMemo } from 'react';
import { readAgentText } from '@/common/cards/agent-text.pure';
import { nextStepLabel } from '@/common/cards/next-steps.pure';
import { SummaryText } from '@/src/components/common/summary-text';
import { NextStepIcon, useNextStep } from './next-steps';
import { AgentOutputCard, type AgentOutputCardProps } from './output-cards';

/** What a finished step of the plan has to say: its result, and what could come next. */
export function SubtaskSummaryCard({
  text,
  nextSteps,
  onNextStep,
  ...cards
}: Omit<AgentOutputCardProps, 'card' | 'compact' | 'className'> & {
  text: string;
  /** What its agent suggested elsewhere, for a text that suggests nothing. */
  nextSteps: readonly string[];
  onNextStep?: (text: string) => unknown;
}) {
  // The hook runs even without onNextStep, since hooks can't be called conditionally; the steps
  // are then plain paragraphs and nothing calls choose. The dialog it returns has to stay in the
  // output below.
  const { choose, dialog } = useNextStep(onNextStep);
  const parts = useMemo(() => {
    // In this callback `cards` means the cards found in the text. Outside it, the same name holds
    // the remaining props, which are spread onto each AgentOutputCard.
    const { cards, words, nextSteps: own } = readAgentText(text);
    // The two lists are never merged. If the text suggests A while nextSteps holds B and C, only A
    // is shown; B and C appear when the text suggests nothing.
    return { cards, words, steps: own.length > 0 ? own : nextSteps };
  }, [text, nextSteps]);

  return (
    <div className="w-full max-w-[40rem] space-y-3 rounded-lg border bg-surface px-3.5 py-3">
      <SummaryText text={parts.words} />
      {parts.cards.map((card) => (
        <AgentOutputCard key={card.id} card={card} compact {...cards} />
      ))}
      {parts.steps.length > 0 ? (
        <div>
          <h3 className="font-medium text-faint text-xs">What's next</h3>
          <ul className="-mx-1.5 mt-1">
            {parts.steps.map((step) => (
              <li key={step}>
                {onNextStep ? (
                  <button
                    type="button"
                    onClick={() => choose(step)}
                    className="bm-focus flex w-full items-baseline gap-2 rounded-md px-1.5 py-1 text-left hover:bg-accent"
                  >
                    <StepWords step={step} />
                  </button>
                ) : (
                  <p className="flex items-baseline gap-2 px-1.5 py-1">
                    <StepWords step={step} />
                  </p>
                )}
              </li>
            ))}
          </ul>
        </div>
      ) : null}
      {dialog}
    </div>
  );
}

function StepWords({ step }: { step: string }) {
  const { title, detail, icon } = nextStepLabel(step);
  // The detail is left out when it only carries the title on. Title "Run the tests…" loses its
  // ellipsis and matches detail "run the tests and report", so the title stands alone. Case is
  // ignored, and just one ellipsis character at the very end is cut.
  const repeats = detail.toLowerCase().startsWith(title.replace(/…$/, '').toLowerCase());
  return (
    <>
      <span className="self-center">
        <NextStepIcon icon={icon} />
      </span>
      <span className="shrink-0 font-medium">{title}</span>
      {repeats ? null : <span className="truncate text-muted-foreground text-xs">{detail}</span>}
    </>
  );
}
