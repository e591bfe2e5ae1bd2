/*
 * Checks `buildWindowApi` against a fake link, without a window or a process. `link` hands back
 * the built objects together with two records that the tests read: the requests sent, as text, and
 * the listeners still in place. A test calls a member or pushes a payload, then compares these
 * records.
 */
import { expect, test, vi } from 'vitest';
import { buildWindowApi } from './window-api';

function link() {
  const listeners: [string, (payload: unknown) => void][] = [];
  const calls: string[] = [];
  const api = buildWindowApi({
    request: async (channel, args) => {
      // JSON text leaves out properties that are undefined, so `method`, `body` and `query` vanish
      // from the expected line when the caller gave none.
      calls.push(`${channel} ${JSON.stringify(args)}`);
    },
    subscribe: (channel, listener) => {
      // The pair is kept as one object so that `indexOf` finds this very subscription, even beside
      // another one of the same channel.
      const entry: (typeof listeners)[number] = [channel, listener];
      listeners.push(entry);
      return () => void listeners.splice(listeners.indexOf(entry), 1);
    },
    versions: { node: '20', chrome: '1', desktop: '2' },
    pathForFile: ({ name }) => (name === 'dropped' ? '/home/dropped' : ''),
  });
  const push = (channel: string, payload?: unknown) => {
    for (const [name, listener] of listeners) if (name === channel) listener(payload);
  };
  return { api, calls, listeners, push };
}

test('calls carry what their channel takes and nothing else a page might add', async () => {
  const { api, calls } = link();
  const request = { path: '/projects', headers: { authorization: 'Bearer x' } };
  await api.quarnApi.fetch(request);
  await api.quarnApi.respondApproval('a', true);
  await api.quarnApi.ensureCli();
  await api.desktopApi.desktopAuthConsume('t', 'c');
  // The second name yields an empty path from the fake link, so just one `files:handed-over` is
  // expected.
  for (const name of ['dropped', 'made by a script']) api.desktopApi.getPathForFile(new File([], name));
  expect(calls).toEqual([
    'quarn:apiFetch [{"path":"/projects"}]',
    'quarn:approval:respond [{"id":"a","allow":true}]',
    'quarn:ensureCli [{}]',
    'desktop-auth:consume ["t","c"]',
    'files:handed-over ["/home/dropped"]',
  ]);
});

test('each unsubscribe removes its own listener, and the command center is told of the last', () => {
  const { api, calls, listeners, push } = link();
  const [first, second] = [vi.fn(), vi.fn()];
  const stopFirst = api.quarnApi.onScopeChanged(first);
  api.quarnApi.onScopeChanged(second);
  stopFirst();
  push('quarn:scope:changed', { projectId: 'p' });
  expect(first).not.toHaveBeenCalled();
  expect(second).toHaveBeenCalledExactlyOnceWith({ projectId: 'p' });

  api.quarnApi.console.subscribe(vi.fn())();
  api.desktopApi.onUpdaterStateChange(vi.fn());
  api.desktopApi.offUpdaterStateChange();
  // Both updater and console listeners are gone by now; what remains is `second`.
  expect(listeners.map(([channel]) => channel)).toEqual(['quarn:scope:changed']);
  expect(calls).toEqual(['quarn:console:subscribe [{}]', 'quarn:console:unsubscribe []']);
});
