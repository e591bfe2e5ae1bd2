/** Why a step doesn't run. */
export type HoldKind =
  | 'approval'
  | 'goal'
  | 'unreachable'
  | 'agent'
  | 'stopped'
  | 'stranded'
  | 'dependency'
  | 'phase'
  | 'files'
  | 'queue';

/** A step of a plan that didn't start when the team was asked to. */
export interface HeldStep {
  id: string;
  title: string;
  kind: HoldKind;
  /** Completes `"<title>" is …`. */
  reason: string;
}

/** What came of asking the team to go on with a plan. */
export interface DispatchResult {
  /** Ids of steps, in the order they were started. */
  started: string[];
  held: HeldStep[];
}

/** Why a step of a plan, or all of it, doesn't run, as a sentence without its full stop. Some reasons bring their own verb. */
export function heldSentence({ title, reason }: Pick<HeldStep, 'title' | 'reason'>): string {
  if (reason.startsWith("can't start")) return `"${title}" ${reason}`;
  return /^(can't|this) /.test(reason) ? reason : `"${title}" is ${reason}`;
}
