/*
 * Runs whole replies through readAgentText and agentTextInBrief, to check that words, cards, asks,
 * notices and next steps each end up in their own place.
 */
import { expect, it } from 'vitest';
import { agentTextInBrief, readAgentText } from './agent-text.pure';
import { requestNoticeFor } from './message-type.pure';

/**
 * Takes the body as raw text rather than an object, so that a case can hold broken JSON.
 */
const block = (tag: string, body: string) => `\`\`\`brimlet-${tag}\n${body}\n\`\`\``;

it('takes a reply apart', () => {
  const reply = [
    'The shop is ready.',
    block('card', '{"kind":"result","title":"Shop","verdict":"done"}'),
    '```subtasks\n[{"title":"x"}]\n```',
    block('ask', '{"kind":"choice","title":"Which colour?","choices":["Red","Blue"]}'),
    'NEXT: Publish it\nNEXT: Add a chart',
  ].join('\n\n');
  // The empty list for unclear is a real check: toMatchObject compares the length of arrays.
  expect(readAgentText(reply)).toMatchObject({
    words: 'The shop is ready.',
    cards: [{ title: 'Shop' }],
    asks: [{ title: 'Which colour?' }],
    unclear: [],
    nextSteps: ['Publish it', 'Add a chart'],
    hasPlan: true,
  });
});

it.each([
  ['a kind that nobody knows', block('ask', '{"kind":"vote","title":"Which?","options":["A","B"]}')],
  ['a comma too many', block('ask', '{"kind":"choice","title":"Which?",}')],
  ['options without words', block('options', '{"kind":"options","title":"Which?","choices":[1,2]}')],
])('keeps a question with %s in the words of its notice', (_, content) => {
  // A sound question follows the broken block, to show that one slip doesn't cost the others.
  const good = block('ask', '{"kind":"question","title":"And when?"}');
  const { asks, cards, unclear } = readAgentText(`${content}\n${good}`);
  expect([asks.length, cards.length]).toEqual([1, 0]);
  expect(unclear).toEqual([requestNoticeFor({ role: 'assistant', content })]);
});

it('says in brief what a reply without words is about', () => {
  const card = block('card', '{"kind":"result","title":"Shop","verdict":"done"}');
  // The inputs go down the order of fallbacks: words, card title, ask title, notice, nothing. The
  // NEXT line must not count as words.
  expect(
    ['Done.', card, block('ask', '{"kind":"confirm"}'), block('ask', '{"kind":"choice",}'), ''].map((text) =>
      agentTextInBrief(text && `${text}\n\nNEXT: Go on`),
    ),
  ).toEqual(['Done.', 'Shop', 'Your agent needs your go-ahead', 'The team has a request', '']);
});
