import { expect, it, vi } from 'vitest';
import * as actions from '@/src/actions/project-channels';
import { channelLog, stepsOnPage, underRequests } from './channel-log';

vi.mock('@/src/actions/project-channels');

const at = (minute: number) => `2026-05-04T10:${String(minute).padStart(2, '0')}:00Z`;
const message = (seq: number) => ({
  id: `m${seq}`,
  seq,
  createdAt: at(seq),
  authorKind: 'user',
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
  vi.mocked(actions.loadChannelMessages)
    .mockResolvedValueOnce(page([message(5), message(6)], true))
    .mockResolvedValueOnce(page([message(1)], false));
  const steps = { data: [step(2), step(7)], lastSeq: '9' };
  vi.mocked(actions.getChannelMessageSteps).mockResolvedValue({ data: steps, error: null } as never);

  const log = channelLog('project', 'channel');
  const known = await log.open();
  expect(stepsOnPage(known).map(({ id }) => id)).toEqual(['s7']);
  const add = await log.earlier(known);
  expect(stepsOnPage(add!(known)).map(({ id }) => id)).toEqual(['s2', 's7']);
});

it('has each of two colleagues find the answer under their own question, whichever agent is done first', async () => {
  const said = [message(1), answer(2), message(3), answer(4), answer(5)];
  const ends = (request: string, reply: string, minute: number) => ({
    ...step(minute),
    message_id: request,
    ref_type: 'change_summary',
    ref_id: reply,
  });
  for (const [first, second] of [
    ['m4', 'm5'],
    ['m5', 'm4'],
  ] as const) {
    const steps = { data: [ends('m1', first, 6), ends('m3', second, 7)], lastSeq: '2' };
    vi.mocked(actions.loadChannelMessages).mockResolvedValueOnce({
      data: { data: said },
      error: null,
    } as never);
    vi.mocked(actions.getChannelMessageSteps).mockResolvedValueOnce({ data: steps, error: null } as never);
    const known = await channelLog('project', 'channel').open();
    const read = underRequests(known.messages, known.steps);
    expect(read.map(({ id }) => id)).toEqual(['m1', 'm2', first, 'm3', second]);
    expect(known.steps.map(({ message_id }) => message_id)).toEqual([first, second]);
  }
});
