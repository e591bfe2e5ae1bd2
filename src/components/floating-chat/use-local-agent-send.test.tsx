// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { giveLocks } from '@/test/window-locks';
import { useLocalAgentSend } from './use-local-agent-send';

/**
 * Mock factories are lifted above the imports, so the array they fill has to be lifted with them.
 */
const posted = vi.hoisted(() => [] as unknown[]);
vi.mock('@/src/actions/project-channels', () => ({
  // With no channel to be found, the send has to create one. The fake id comes from its name,
  // hence 'c-general' below.
  listProjectChannels: async () => ({ data: [], error: null }),
  createProjectChannelResult: async (_: string, name: string) => ({ data: { id: `c-${name}`, name } }),
  postChannelMessage: async (...message: unknown[]) => {
    posted.push(message);
    return { data: { id: 'm' } };
  },
}));
afterEach(() => {
  delete window.quarnApi;
});

beforeEach(giveLocks);

test('a request goes into the project’s channel, about its main app, to the chosen agent', async () => {
  let apps = [{ id: 'a' }, { id: 'b', name: 'Shop', isPrimary: true }];
  const turns: unknown[] = [];
  // The fake bridge answers with this when asked without a body for something other than the apps.
  // Set to true, it makes a turn look as if it were running.
  let active = false;
  window.quarnApi = {
    fetch: async ({ path, body }: { path: string; body?: unknown }) => {
      if (path === '/apps') return { ok: true, data: apps };
      if (!body) return { ok: true, data: { active } };
      // Gives the body back as it came and returns early, so that this call is not counted among
      // the turns.
      if (path.endsWith('/masked')) return { ok: true, data: body };
      turns.push([path, body]);
      return { ok: true, data: { started: true } };
    },
  } as never;
  const options = { projectId: 'p', cwd: '/work', agentType: 'codex', model: 'gpt-5', effort: 'high' };
  const { result } = renderHook(() => useLocalAgentSend(options));
  // The spaces around the words show that they are trimmed before they are posted.
  const send = () => act(() => result.current.send(' Sell cakes '));

  expect(await send()).toMatchObject({
    started: true,
    href: expect.stringContaining('/channel/c-general?app=b'),
  });
  // App 'b' is mentioned although 'a' comes first in the list, because it is the primary one.
  const mentions = [{ type: 'app', label: 'Shop', value: 'b' }];
  // By this it is known again, should the app have closed before it was heard of.
  const waitingId = expect.any(String);
  expect(posted).toEqual([['p', 'c-general', 'Sell cakes', mentions, [], waitingId]]);
  const runner = { agentType: 'codex', model: 'gpt-5', effort: 'high' };
  const body = { messageId: 'm', content: 'Sell cakes', ...runner, mentions, waitingId };
  expect(turns).toMatchObject([['/project-channels/c-general/turn', body]]);

  // Posted now, it would part the answer that is being written from its question.
  active = true;
  expect(await send()).toMatchObject({ started: true });
  // Still one post and one turn: the second request was accepted but held back while the agent was
  // busy.
  expect([posted.length, turns.length]).toEqual([1, 1]);

  // The apps are read anew for each send, so emptying the list is enough to make the next one
  // fail.
  apps = [];
  expect(await send()).toBeNull();
  expect(result.current.error).toContain('does not have an app yet');
});
