/*
 * Feeds fenced sample messages to the notice functions and checks title, body and stored type.
 * Only an assistant's ask block or options card may count.
 */
import { expect, it } from 'vitest';
import { messageTypeFor, requestNoticeFor } from './message-type.pure';

/**
 * `end` sets the line breaks around the body, so one case can use Windows ones.
 */
const block = (tag: string, body: string, end = '\n') => `Text.\n\`\`\`${tag}${end}${body}${end}\`\`\``;

it.each([
  [
    'a choice',
    block('brimlet-ask', '{"kind":"choice","question":"Which one?"}'),
    'The team needs your choice',
    'Which one?',
  ],
  ['no JSON', block('BRIMLET_ASK  ', 'oops', '\r\n'), 'The team has a request', null],
  [
    'an options card',
    block('brimlet-options', '{"kind":"options","title":"Plan","choices":[1,2]}'),
    'The team needs your choice',
    'Plan',
  ],
])('takes %s as a request', (_, content, title, body) => {
  const message = { role: 'assistant', content };
  // Repeated calls must agree; a pattern that kept its position between them would fail here.
  for (let i = 0; i < 3; i++) expect(requestNoticeFor(message)).toEqual({ title, body });
  expect(messageTypeFor(message)).toBe('request');
  expect(messageTypeFor({ role: 'user', content })).toBe('text');
});

it('reads no prose and no other card', () => {
  for (const content of [
    'Which one?',
    block('json', '{}'),
    block('brimlet-result', '{"kind":"result"}'),
    '',
  ]) {
    expect(requestNoticeFor({ role: 'assistant', content })).toBeNull();
  }
});

it('cuts a long question to a notice', () => {
  const notice = requestNoticeFor({
    role: 'assistant',
    content: block('brimlet-ask', JSON.stringify({ kind: 'question', question: 'x'.repeat(240) })),
  });
  // 179 characters of the 240 and the ellipsis make 180.
  expect(notice?.body).toHaveLength(180);
});
