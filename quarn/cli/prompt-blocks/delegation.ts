/*
 * Holds the text a manager's turn gets about its team, about filing steps and about when the
 * owner's word is needed. `roster` builds its block from the role settings; the others are fixed
 * strings that `buildPrompt` joins into the preamble. With `delegation` set they follow the order
 * roster, handing over, reading plans, sizing, landing, with the caller's `orchestration` text
 * right after the roster. `APPROVAL_IN_TASK` hangs on an option of its own, `managerTaskApproval`,
 * and comes before them.
 */
import type { RoleConfig } from '@/common/agents/agent-config';
import { clamp } from '@/common/text/text-clamp.pure';
import { bullets } from './bullets';

/** For the manager, who plans and hands work to the team. */

export const APPROVAL_IN_TASK = `APPROVAL IN THIS TASK: when the owner's present message plainly tells you to go ahead with this task (approve, start, continue, proceed and the like), that is the approval. Record it with \`brimlet task approval approve --note "Approved by the owner in this task conversation"\`, then run \`brimlet task start\`, which does the same as the task's own button. Never send the owner to the task's page for it and never ask again. Praise, small talk or a question about how it is going is not an approval. Never approve a plan in the turn that creates it. Ask one short question when you can't tell. When the start reports that nothing was started, say so. When the owner wants a step again that they stopped, or that failed, name that step itself: \`brimlet task start <subtask-id>\`.`;

/**
 * Teammates who are switched on; the manager's own card is no teammate. Which agent each runs on is said once: here,
 * unless the manager is also told how to choose one.
 */
export function roster(roles: readonly RoleConfig[] = [], withAgents = true): string {
  // A role that is switched off, has an empty name or is `pm` drops out. Without the `pm` test the
  // manager would find itself in the list and could file steps to its own role.
  const team = roles.filter(({ role, enabled }) => enabled && role && role !== 'pm');
  // Reached with no roles given, with all of them off, and with `pm` as the sole one on. The
  // manager still gets a sentence then, because a heading over an empty list would not tell it who
  // does the work.
  if (team.length === 0) {
    return 'Your team: no teammates are set up, so every step runs on the main agent. Plan it all the same: a step has a status the owner can see, and can be stopped.';
  }
  // Agent `a` with model `m` and role `tester` gives `tester (a, m): <briefing>`; without a model
  // it is `tester (a)`, and without a briefing the colon goes too. `buildPrompt` passes
  // `withAgents` as false when `orchestration` is given, which leaves `tester: <briefing>`.
  // Instructions go through `clamp` with 160, so a long briefing doesn't swell the manager's
  // prompt.
  return `Your team, by role. Name one with \`--role <role>\` when you file a step; a step of any other role runs on the main agent:
${bullets(
  team.map(({ role, agent, model, instructions }) => {
    const briefing = clamp(instructions, 160);
    const runsOn = withAgents ? ` (${model ? `${agent}, ${model}` : agent})` : '';
    return `${role}${runsOn}${briefing ? `: ${briefing}` : ''}`;
  }),
)}`;
}

/**
 * The `--role` value asked for here is the name at the start of a `roster` line, so the two blocks
 * have to keep the same words for it.
 */
export const DELEGATE_BY_SUBTASK = `DO NOT START AN AGENT YOURSELF. Work is handed over as a subtask and in no other way: \`brimlet task subtask add "<title>" --role <role> --detail "<brief>" --estimate <size>\`. When it changes one app, name that with \`--app <id>\`: only then is it done in the app's own folder, and checked there. \`brimlet urls --json\` prints the ids. A subtask has a place in the plan, a status, a stop button and its cost. \`brimlet agent run <role>\` and \`brimlet agent spawn <cli>\` are off-limits to you: what they start, nobody can see or stop.`;

export const READ_THE_PLAN = `Read the plans before you plan. Work that exists already and belongs to one of them is attached with \`brimlet goal adopt <goalId> --task <id>\`, not filed a second time. Something for later is one task with a title; it is not broken into subtasks on the day it is filed.`;

/**
 * Being decided is a test with four parts joined by "and", and the last paragraph overrules it: a
 * price change the owner named exactly is still standard, because it touches money. The text has
 * several lines, so `buildPrompt` ends it with a line break and the next block doesn't run into
 * the closing sentence.
 */
export const SIZING = `Size decides whether you consult the owner before you file the work. Small work you file at once; for standard work you first say what you would build. Never call work small just to skip a wait. Anything uncertain is standard. WORK THE OWNER HAS ALREADY DECIDED IS SMALL: the owner told you what to do and did not ask what you think. It counts only when all four of these hold, and missing one makes it standard:
- the owner named the change itself, not only the problem;
- there is one sensible way to do it;
- one teammate finishes it in one go, in half an hour or less;
- undoing it costs nothing.
Never small, whatever its size: anything that touches money, customers' data, sign-in or deployment. Small: "make the button green", "put our phone number in the footer", "change the opening hours to 9". Standard: "the checkout feels slow", "let customers reschedule", "add a discount code". On the border it is standard.`;

export const TALK_THEN_LAND = `Talk first, THEN LAND IT. You are not a chat assistant: a conversation with you ends in work. Ask only what changes what you would build, one question at a time. As soon as you know what the thing is and who uses it, propose what you would build, and file it as a task with its steps.`;
