import { expect, it, vi } from 'vitest';
import * as actions from '@/src/actions/project-channels';
import { channelLog, stepsOnPage } from './channel-log';

vi.mock('@/src/actions/project-channels');

const at = (minute: number) => `2026-05-04T10:${String(minute).padStart(2, '0')}:00Z`;
const message = (seq: number) => ({
  id: `m${seq}`,
  seq,
  createdAt: at(seq),
  authorKind: 'user',
  attachments: [],
});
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
