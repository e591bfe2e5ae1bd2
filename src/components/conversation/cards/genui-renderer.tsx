'use client';

import { CircleAlert } from 'lucide-react';
import { Suspense, useRef } from 'react';
import { create } from 'zustand';
import { replaceSecrets } from '@/common/cards/card-answer.pure';
import { isRecord } from '@/common/daemon/json.pure';
import type { TaskStep } from '@/common/records/ai-agent-task';
import { completeWaitpoint, submitGenUIAction } from '@/src/actions/genui';
import { Button, ErrorNote, Spinner } from '@/src/components/kit';
import { CardCode, CardId, GenUICard } from './card-kit';
import { GENUI_REGISTRY } from './registry';
import type { GenUICardProps, GenUIState, GenUIStepMeta } from './types';

type CardStep = Pick<TaskStep, 'id' | 'status' | 'metadata'>;

/** The card that a step holds, if it holds one. */
export function cardOf({ metadata }: Pick<TaskStep, 'metadata'>): GenUIStepMeta | null {
  const { genui_type: type, genui_data: data } = metadata ?? {};
  return typeof type === 'string' && type && isRecord(data) ? (metadata as unknown as GenUIStepMeta) : null;
}

/** Whether an agent waits for somebody to answer the card of a step. */
export function isWaitingCard(step: CardStep): boolean {
  const card = cardOf(step);
  return card !== null && !card.genui_state && step.status === 'in_progress';
}

/** What this window knows of the answer before the step says it. */
interface Known {
  state: GenUIState;
  status: string;
  /** The backend has confirmed it. */
  recorded: boolean;
  sending: boolean;
}

const isNewer = (known: Known, { acted_at }: GenUIState) =>
  known.sending || (known.recorded && known.state.acted_at > acted_at);

interface Problem {
  message: string;
  /** Tries what went wrong once more. */
  again?: () => void;
}

interface Answer {
  known?: Known | null;
  problem?: Problem | null;
}

/** By step: a card can leave the page while its answer is on its way, or stand in two places. */
const useAnswers = create<Readonly<Record<string, Answer | undefined>>>(() => ({}));

const note = (stepId: string, change: Answer) =>
  useAnswers.setState((answers) => ({ [stepId]: { ...answers[stepId], ...change } }));

/** Shows the card of a step and takes its answer to the agent that waits for it. */
export function GenUIRenderer({
  step,
  taskId,
  onActionComplete,
  glass = false,
}: {
  step: CardStep;
  /** The AI task that the step belongs to. */
  taskId: string;
  /** The step as the backend has it after an answer. */
  onActionComplete?: (step?: CardStep) => void;
  /** For dark translucent surfaces. */
  glass?: boolean;
}) {
  const root = useRef<HTMLDivElement>(null);
  const { known = null, problem = null } = useAnswers((answers) => answers[step.id]) ?? {};
  const setKnown = (value: Known | null) => note(step.id, { known: value });
  const setProblem = (value: Problem | null) => note(step.id, { problem: value });
  const card = cardOf(step);
  if (!card) return null;
  const Card = Object.hasOwn(GENUI_REGISTRY, card.genui_type) ? GENUI_REGISTRY[card.genui_type] : null;
  if (!Card) return <GenUIUnknown type={card.genui_type} data={card.genui_data} glass={glass} />;

  const own = known && (!card.genui_state || isNewer(known, card.genui_state)) ? known : null;
  const state = own?.state ?? card.genui_state ?? null;

  const onAction: GenUICardProps['onAction'] = async (type, data) => {
    if (useAnswers.getState()[step.id]?.known?.sending) return false;
    // What was pressed goes: whoever moves by keyboard stays at this card.
    root.current?.focus({ preventScroll: true });
    const shown = replaceSecrets(card, data);
    const now = new Date().toISOString();
    const given: Known = {
      state: { action_type: type, action_data: shown, acted_at: now },
      status: type === 'cancel' ? 'failed' : 'completed',
      recorded: false,
      sending: true,
    };
    setProblem(null);
    setKnown(given);
    const waitpoint = card.waitpoint_token_url
      ? {
          token_url: card.waitpoint_token_url,
          public_access_token: card.waitpoint_public_access_token,
        }
      : undefined;
    const result = await submitGenUIAction(taskId, step.id, type, data, waitpoint, shown).catch(
      (error: Error) => ({ success: false as const, isConflict: false, error: error.message }),
    );
    // Who comes second with a first answer sees the other one. A changed answer must not vanish like that.
    if (!result.success && (!result.isConflict || state)) {
      setKnown(own);
      setProblem({ message: result.isConflict ? SETTLED : result.error || 'Failed to submit action' });
      return false;
    }
    const updated = 'updatedStep' in result ? result.updatedStep : undefined;
    const recorded = updated && cardOf(updated)?.genui_state;
    setKnown({
      state: recorded ?? given.state,
      status: updated?.status ?? given.status,
      recorded: Boolean(recorded),
      sending: false,
    });
    const unheard = result.success ? result.unheard : undefined;
    if (unheard) {
      const tell = async () => {
        setProblem(null);
        const heard = await completeWaitpoint(unheard, type, data).catch(() => false);
        if (!heard) setProblem({ message: UNHEARD, again: tell });
      };
      setProblem({ message: UNHEARD, again: tell });
    }
    onActionComplete?.(updated);
    return true;
  };

  return (
    <div
      ref={root}
      tabIndex={-1}
      data-theme={glass ? 'dark' : undefined}
      className="min-w-0 space-y-2 outline-none"
    >
      <CardId value={step.id}>
        <Suspense fallback={<GenUILoading glass={glass} />}>
          <Card
            data={card.genui_data}
            state={state}
            stepStatus={own?.status ?? step.status}
            isStreaming={step.status === 'in_progress' && !card.waitpoint_token_url && !state}
            onAction={onAction}
          />
        </Suspense>
      </CardId>
      {problem ? (
        <div className="flex max-w-[40rem] items-start gap-2">
          <ErrorNote className="flex-1" reason={problem.message} onRetry={problem.again} />
          <Button size="sm" variant="ghost" onClick={() => setProblem(null)}>
            Dismiss
          </Button>
        </div>
      ) : null}
    </div>
  );
}

const SETTLED =
  'This answer can’t be changed any more. Tell the agent in the conversation what is different.';
const UNHEARD = 'Your answer is recorded, but the agent that waits for it couldn’t be reached.';

const GenUILoading = ({ glass = false }: { glass?: boolean }) => (
  <GenUICard data-theme={glass ? 'dark' : undefined}>
    <Spinner label="Loading component..." />
  </GenUICard>
);

const GenUIUnknown = ({ type, data, glass = false }: { type: string; data: unknown; glass?: boolean }) => (
  <GenUICard variant="warning" data-theme={glass ? 'dark' : undefined}>
    <p className="flex items-start gap-2">
      <CircleAlert aria-hidden="true" className="mt-px size-4 shrink-0 text-warning" />
      <span className="min-w-0">
        Unknown component: <span className="font-medium">{type}</span>
      </span>
    </p>
    <CardCode className="max-h-40">{JSON.stringify(data, null, 2)}</CardCode>
  </GenUICard>
);
