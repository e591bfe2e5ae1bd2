/*
 * Checks, with the channel actions mocked, that a list which can't be read is told from an empty
 * one, and that a channel is made only for the latter. The three answers come in this order
 * because `create` must still be uncalled after the first two.
 */
import { expect, test, vi } from 'vitest';
import * as channels from '@/src/actions/project-channels';
import { usualChannel } from './usual-channel';

vi.mock('@/src/actions/project-channels');

test('a project gets its first channel only when it is known to have none', async () => {
  const made = { data: { id: 'new', name: 'general' }, error: null, status: null };
  const create = vi.mocked(channels.createProjectChannelResult).mockResolvedValue(made as never);
  // Each answer serves one call, so it is given right before the call that uses it.
  const answer = (outcome: object) =>
    vi.mocked(channels.listProjectChannels).mockResolvedValueOnce(outcome as never);

  answer({ data: null, error: 'The cloud can’t answer.', status: 503 });
  await expect(usualChannel('p')).rejects.toThrow('The cloud can’t answer.');
  answer({ data: [{ id: 'old', name: 'ideas' }], error: null, status: null });
  expect(await usualChannel('p')).toMatchObject({ id: 'old' });
  expect(create).not.toHaveBeenCalled();
  answer({ data: [], error: null, status: null });
  expect(await usualChannel('p')).toMatchObject({ id: 'new' });
});
