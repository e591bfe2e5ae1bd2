/*
 * Runs `findFirstChannel` against mocked channel actions: a failed listing is passed on, an
 * existing channel is returned, and just an empty list leads to a new one.
 */
import { expect, test, vi } from 'vitest';
import * as channels from '@/src/actions/project-channels';
import { findFirstChannel } from './first-channel';

vi.mock('@/src/actions/project-channels');

test('a project gets a first channel only when it is known to have none', async () => {
  const made = { data: { id: 'new', name: 'general' }, error: null, status: null };
  const create = vi.mocked(channels.createProjectChannelResult).mockResolvedValue(made as never);
  // Serves a single call, so each lookup below needs its own answer set beforehand.
  const answer = (outcome: object) =>
    vi.mocked(channels.listProjectChannels).mockResolvedValueOnce(outcome as never);

  answer({ data: null, error: 'The cloud can’t answer.', status: 503 });
  expect(await findFirstChannel('p')).toMatchObject({ data: null, error: 'The cloud can’t answer.' });
  answer({ data: [{ id: 'old', name: 'ideas' }], error: null, status: null });
  expect(await findFirstChannel('p')).toMatchObject({ data: { id: 'old' } });
  // Has to come before the empty list, which does call `create`.
  expect(create).not.toHaveBeenCalled();
  answer({ data: [], error: null, status: null });
  expect(await findFirstChannel('p')).toMatchObject({ data: { id: 'new' } });
});
