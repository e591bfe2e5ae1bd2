/*
 * Checks how a channel's log joins two separate answers, its messages and the steps of work, with
 * the server actions mocked. One test opens the log and then reads an earlier page, to see which
 * steps may show. The other writes a talk in shorthand, sends it through `open`, `underRequests`
 * and `groupIntoTurns`, and compares the turns as text.
 */
import { expect, it, vi } from 'vitest';
import * as actions from '@/src/actions/project-channels';
import { groupIntoTurns, messagesOf, type Turn } from '@/src/components/conversation/thread/turns.pure';
import { channelLog, stepsOnPage, underRequests } from './channel-log';

vi.mock('@/src/actions/project-channels');

/**
 * Messages and steps share this clock: message 5 is from 10:05 and step 7 from 10:07, so a number
 * tells which came first.
 */
const at = (minute: number) => `2026-05-04T10:${String(minute).padStart(2, '0')}:00Z`;
const message = (seq: number) => ({
  id: `m${seq}`,
  seq,
  createdAt: at(seq),
  authorKind: 'user',
  content: '',
  attachments: [],
});
const answer = (seq: number) => ({ ...message(seq), authorKind: 'agent' });
const step = (minute: number) => ({
  id: `s${minute}`,
  type: 'command',
  status: 'completed',
  created_at: at(minute),
});

it('keeps the work on older messages back until those are read', async () => {
  const page = (messages: object[], hasMoreBefore: boolean) =>
    ({ data: { data: messages, hasMoreBefore }, error: null }) as never;
  // The order matters: the first page answers `open`, the second answers `earlier`.
  vi.mocked(actions.loadChannelMessages)
    .mockResolvedValueOnce(page([message(5), message(6)], true))
    .mockResolvedValueOnce(page([message(1)], false));
  const steps = { data: [step(2), step(7)], lastSeq: '9' };
  vi.mocked(actions.getChannelMessageSteps).mockResolvedValue({ data: steps, error: null } as never);

  const log = channelLog('project', 'channel');
  const known = await log.open();
  // The page starts at 10:05 and more lies before it, so the step of 10:02 is held back. Once
  // message 1 is read and nothing is left before it, that step shows too.
  expect(stepsOnPage(known).map(({ id }) => id)).toEqual(['s7']);
  // `earlier` resolves to a function that adds the page to a given log, not to a finished log.
  const add = await log.earlier(known);
  expect(stepsOnPage(add!(known)).map(({ id }) => id)).toEqual(['s2', 's7']);
});

const [ask, reply] = [message, answer];
const failure = (seq: number) => ({
  ...answer(seq),
  content: '```brimlet-card\n{"kind":"error","title":"Broke off","message":"Sign in."}\n```',
});
// Each row holds what was said, which request each piece of work ended with which answer, and the
// expected turns. In the first, `m1 m4` puts reply 4 under question 1 although question 3 came
// between.
it.each([
  // Two colleagues ask at once, and either agent is done first.
  [[ask(1), reply(2), ask(3), reply(4), reply(5)], ['m1 m4', 'm3 m5'], 'm1 m2 m4, m3 m5'],
  [[ask(1), reply(2), ask(3), reply(4), reply(5)], ['m3 m4', 'm1 m5'], 'm1 m2 m5, m3 m4'],
  // Nobody could answer the first; its answer comes late, or never.
  [[ask(1), ask(2), reply(3), reply(4)], ['m2 m4'], 'm1, m2 m3 m4'],
  [[ask(1), ask(2), reply(3), reply(4)], [], 'm1, m2 m3 m4'],
  [[ask(1), ask(2), reply(3), reply(4), reply(5)], ['m2 m3', 'm1 m5'], 'm1 m4 m5, m2 m3'],
  [[ask(1), ask(2), reply(3), reply(4)], ['m2 m3', 'm1 m4 without-end'], 'm1 m4, m2 m3'],
  // Stopped or broken off, it stays there while the talk goes on.
  [
    [ask(1), ask(2), reply(3), reply(4), ask(5), reply(6)],
    ['m2 m3', 'm1 m4 without-end', 'm5 m6'],
    'm1 m4, m2 m3, m5 m6',
  ],
  [
    [ask(1), ask(2), reply(3), reply(4), failure(5), ask(6)],
    ['m2 m3', 'm1 m4 without-end'],
    'm1 m4 m5, m2 m3, m6',
  ],
  [[ask(1), ask(2), failure(3), reply(4), reply(5)], ['m1 m5'], 'm1 m4 m5, m2 m3'],
])('puts every word of an answer under its question: %#', async (said, answered, read) => {
  // `m1 m4` becomes a step of 10:04 for request m1 that refers to m4 as its end; `without-end`
  // leaves that reference out, so just the time hints at the answer.
  const ends = answered.map((pair) => {
    const [request, answer = '', without] = pair.split(' ');
    const end = without ? {} : { ref_type: 'change_summary', ref_id: answer };
    return { ...step(Number(answer.slice(1))), message_id: request, ...end };
  });
  vi.mocked(actions.loadChannelMessages).mockResolvedValueOnce({
    data: { data: said },
    error: null,
  } as never);
  const steps = { data: ends, lastSeq: '2' };
  vi.mocked(actions.getChannelMessageSteps).mockResolvedValueOnce({ data: steps, error: null } as never);
  const known = await channelLog('project', 'channel').open();
  // The loop below relies on the log having moved each step: `request` keeps the question, while
  // `message_id` now names the last message of the turn, such as m5 in `m1 m4 m5`.
  const turns = groupIntoTurns(underRequests(known.messages, known.steps));
  const idsOf = (turn: Turn) => messagesOf(turn).map(({ id }) => id);
  expect(turns.map((turn) => idsOf(turn).join(' ')).join(', ')).toBe(read);
  // What was done stands with the last word of its turn.
  for (const { request, message_id } of known.steps)
    expect(read.split(', ').find((turn) => turn.startsWith(request!))).toMatch(RegExp(`${message_id}$`));
});
