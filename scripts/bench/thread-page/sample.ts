/*
 * Makes conversations out of fixed texts and a fixed start time, so nothing in them depends on
 * chance or the clock. `longTalk` walks through the message numbers, where even ones ask and odd
 * ones answer, and picks the texts by remainder. Its steps come from `makeStep`, which the page
 * also calls for single steps. All times are seconds after `START`.
 */
import type {
  ConversationArtifact,
  ConversationMessage,
  ConversationStep,
} from '@/common/records/conversation';

/** Conversations to look at and to measure with: the same words for the same numbers every time. */
export interface Sample {
  messages: ConversationMessage[];
  steps: ConversationStep[];
  artifacts: ConversationArtifact[];
}

const START = Date.parse('2026-05-04T08:00:00Z');
const at = (seconds: number) => new Date(START + seconds * 1000).toISOString();

const QUESTIONS = [
  'Can you show the opening hours on the start page?',
  'The cart forgets what is in it when I reload the page.\nPlease mend that.',
  'How many cups did we sell last week?',
  'Make the menu work on phones, it covers the **whole** picture now.',
];

const ANSWERS = [
  'The opening hours stand in the footer and on the start page. They come from `src/data/hours.ts`, so that there is only one place to change them.',
  'The cart is kept now, also when the page is closed.\n\n- It is stored in the browser for 30 days\n- Prices are read anew when it opens\n- Sold-out things are marked, not removed\n\nYou can see the change in [the cart](src/cart/store.ts:12).',
  'You sold **214 cups** last week, 12 more than the week before.\n\n| Day | Cups |\n|---|---|\n| Monday | 31 |\n| Saturday | 58 |\n| Sunday | 44 |\n\nSaturday was the best day.',
  'The menu opens below the picture on small screens.\n\n```css\n@media (max-width: 40rem) {\n  .menu {\n    position: static;\n  }\n}\n```\n\nI tried it at 360 and 414 pixels.',
];

const WORK: Partial<ConversationStep>[] = [
  { type: 'tool_call', title: 'Read hours.ts', input: { tool: 'Read', file_path: 'src/data/hours.ts' } },
  { type: 'tool_call', title: 'Search the project for “opening”', input: { query: 'opening' } },
  {
    type: 'file_edit',
    title: 'Edit footer.tsx',
    input: { file_path: 'src/footer.tsx', old_string: '<p>Soon</p>', new_string: '<p>{hours}</p>' },
  },
  { type: 'command', title: 'Run the tests', input: { command: 'npm test' } },
];

/** `count` messages, half of them answers, each answer with eight steps. */
export function longTalk(count: number): Sample {
  const messages: ConversationMessage[] = [];
  const steps: ConversationStep[] = [];
  for (let index = 0; index < count; index++) {
    const asks = index % 2 === 0;
    // A question and its answer share a turn: messages 6 and 7 are both turn 3, and take the
    // fourth question and the fourth answer.
    const turn = index >> 1;
    const id = `m${index}`;
    // The texts repeat every four turns, so the number at the end tells them apart. The thread
    // benchmark waits for “Answer 2500.”, which ends a talk of 5,000 messages.
    messages.push({
      id,
      role: asks ? 'user' : 'assistant',
      sender: asks ? 'user' : 'claude_code',
      content: `${asks ? QUESTIONS[turn % 4] : ANSWERS[turn % 4]}\n\n${asks ? 'Request' : 'Answer'} ${turn + 1}.`,
      created_at: at(turn * 100 + (asks ? 0 : 90)),
      agent_role: asks ? null : 'web',
      agent_type: asks ? null : 'claude_code',
      agent_model: asks ? null : 'opus',
    });
    if (asks) continue;
    // The steps lie 5, 15 and so on up to 75 seconds into the turn, between the question at 0 and
    // the answer at 90.
    for (let step = 0; step < 8; step++) {
      // In turns 0, 5, 10 and so on the sixth step fails. The first of them is `m1-5`, a search,
      // as 5 % 4 is 1.
      const failed = turn % 5 === 0 && step === 5;
      steps.push(
        makeStep(
          `${id}-${step}`,
          turn * 100 + step * 10 + 5,
          WORK[step % 4],
          failed ? 'failed' : 'completed',
          id,
        ),
      );
    }
  }
  return { messages, steps, artifacts: [] };
}

export function makeStep(
  id: string,
  seconds: number,
  work: Partial<ConversationStep> = WORK[0]!,
  status = 'completed',
  message_id: string | null = null,
): ConversationStep {
  // The order matters: `work` replaces the type, title and input above it, but can't touch the
  // status, message and time below it. Without a `message_id` the step names no message.
  return {
    id,
    type: 'tool_call',
    title: 'Look around',
    input: null,
    ...work,
    status,
    message_id,
    created_at: at(seconds),
  };
}
