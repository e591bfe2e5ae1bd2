import type { ApiFetchResult } from '@/common/daemon/envelope';
import { type DispatchResult, type HeldStep, heldSentence } from '@/common/tasks/held-step.pure';

/** What came of asking the team to start on a plan, in the owner's words. */
export type DispatchOutcome =
  | { kind: 'started'; count: number }
  | { kind: 'held'; held: HeldStep[] }
  | { kind: 'error'; message: string };

export function dispatchOutcome({ ok, data, error }: ApiFetchResult<DispatchResult>): DispatchOutcome {
  if (!ok) return { kind: 'error', message: error.message };
  const { started, held } = data;
  return started.length > 0 ? { kind: 'started', count: started.length } : { kind: 'held', held };
}

/** The one step that the owner stopped; with several it isn't clear which they would want back. */
export function resumableHold(held: readonly HeldStep[]): HeldStep | undefined {
  const stopped = held.filter(({ kind }) => kind === 'stopped');
  return stopped.length === 1 ? stopped[0] : undefined;
}

export function describeHeld(held: readonly HeldStep[]): string {
  const told = resumableHold(held) ?? held[0];
  if (!told) return "Nothing could start, and the team didn't say why.";
  const sentence = `Nothing started — ${heldSentence(told)}`;
  const others = held.length - 1;
  if (others === 0) return `${sentence}.`;
  return `${sentence}; ${others} more ${others === 1 ? 'step is' : 'steps are'} behind it.`;
}
