/*
 * Pins how the text of an answer and the tools named in it are read: the first test feeds
 * parseEveStream one JSON event per line, the table gives extractReply a content type with a body.
 */
import { expect, test } from 'vitest';
import { extractReply, parseEveStream } from './agent-reply.pure';

test('a tool is named once and stays at work until its result; other events say nothing', () => {
  const asked = { type: 'actions.requested', action: { toolName: 'refund' } };
  // asked comes twice yet refund appears once; mail has a result without a request and is still
  // listed, as done.
  const events = [
    asked,
    { type: 'step.started', text: 'hm' },
    asked,
    { type: 'action.result', name: 'mail' },
  ];
  expect(parseEveStream(events.map((event) => JSON.stringify(event)).join('\n'))).toEqual({
    reply: '',
    activity: [
      { name: 'refund', status: 'running' },
      { name: 'mail', status: 'done' },
    ],
  });
});

test.each([
  ['text/plain', ' Hello ', 'Hello'],
  ['application/json', '{"message": {"content": "Hello"}}', 'Hello'],
  ['application/json', '{"choices": [{"message": {"content": "Hello"}}]}', 'Hello'],
  ['application/json', '{"text": " ", "messages": [{"text": "Hi"}, {"text": "Hello"}]}', 'Hello'],
  ['text/event-stream', 'data: {"text":"Hel"}\r\n\r\ndata: {"text":"lo"}\r\ndata: [DONE]\r\n', 'Hello'],
  ['text/plain', 'data: one \ndata: two', 'one two'],
  ['application/json', '{"status": 1}', undefined],
  ['application/json', '{broken', undefined],
  ['text/plain', ' ', undefined],
])('the reply in an answer of %s: %j', (type, body, reply) => {
  // toBe tells undefined from an empty string: blank, broken or textless bodies must give
  // undefined.
  expect(extractReply(type, body)).toBe(reply);
});
