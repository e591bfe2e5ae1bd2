import { changesFiles } from '@/common/agents/role-capabilities';
import type { ProjectTask } from '@/common/records/project-task';

/** How big a step is meant to be, and what checking one's own work means for the role that does it. */

export interface StepBudget {
  /** What the agent is told to aim for; 0 when the plan could not bound the step. */
  minutes: number;
  /** When it is ended at the latest, well above the aim. */
  ceilingMs: number;
}

const budget = (minutes: number, ceilingMinutes: number): StepBudget => ({
  minutes,
  ceilingMs: ceilingMinutes * 60_000,
});

const BUDGETS: ReadonlyMap<string | undefined, StepBudget> = new Map([
  ['10m', budget(10, 20)],
  ['30m', budget(30, 45)],
  ['45m', budget(45, 60)],
  ['1h', budget(60, 90)],
  ['1h+', budget(0, 120)],
]);

export const stepBudget = (estimate: string | null | undefined): StepBudget | null =>
  BUDGETS.get(estimate?.trim()) ?? null;

/** Always the step's own estimate: that of the task sizes the whole job. */
export function budgetBlock({ estimate }: Pick<ProjectTask, 'estimate'>): string[] {
  const found = stepBudget(estimate);
  if (!found) return [];
  if (found.minutes === 0) {
    return [
      'HOW BIG THIS IS: the plan could not bound this one — it is sized "1h+".',
      'Work in the order that gets something reviewable first.',
      'When it starts to look like several jobs, say so instead of doing all of them.',
      '',
    ];
  }
  return [
    `HOW LONG THIS SHOULD TAKE: about ${found.minutes} minutes of work.`,
    "This is the plan's own estimate. It is not a stopwatch on your turn but the size of the job you were handed: treat it as the box.",
    'Do what was asked and stop. Do not widen the step, do not polish past working, and do not pick up an improvement next to it.',
    'When the step turns out to be materially bigger, STOP and say so: what you found, what you did, what is left. The owner can act on a step that reports back half done, and not on one that silently takes four times its estimate.',
    '',
  ];
}

/** For the roles that write code. The others report what they see, or test. */
export function checkingBlock({ role }: Pick<ProjectTask, 'role'>): string[] {
  if (!changesFiles(role)) return [];
  return [
    'YOU DECIDE WHAT DONE MEANS FOR THIS STEP, and you are trusted with it.',
    `- Nothing runs a build behind you to grade your work; the judgement is yours. Leave the thing working, and satisfy yourself of that however this step needs, often by no more than reading what you wrote. \`brimlet verify\` typechecks, lints and builds when you want that: it is a tool available to you, not a step you owe anyone.`,
    '- Spend that judgement in proportion. A copy change needs no build; a change to shared types or a new dependency probably does. Checking must not become a second project.',
    '- Testing is a separate step that the tester owns, and it runs after this one.',
    '- Look at the running app whenever looking is how you DO the work: the bug shows only on screen, the layout has to be read to be changed. Do not look in order to GRADE it: no walking through the screens once it works, no trying the feature from end to end, no throwaway script to prove it, no verdict on your own change. Whoever wrote it walks the path they meant to build, which makes them the weakest and the most expensive reader of it.',
    '- When you believe that the work is right, say what changed and hand it over. When you are not confident, because you could not run it, something looked wrong or an edge is not handled, say THAT in your handover, and never imply a check you did not make. "It compiles, but I could not try it" is worth more to the next teammate than a confident summary.',
    '',
  ];
}
