// @vitest-environment jsdom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { LogProgressEvent } from '@/common/channels/quarn';
import { clearSharedReads } from './reads';
import { belongTo } from './remembered-person';
import { useBuildLog, usePublish, usePublishing } from './use-publishing';

// Shared reads live outside the components. Left in place, they would answer the next test, which
// asks for the same project and app.
afterEach(() => {
  cleanup();
  clearSharedReads();
});

/**
 * Takes a single digit, as it stands behind a fixed 0: 3 gives 00:00:03, while 10 would give an
 * invalid time.
 */
const line = (second: number, message: string) => ({ ts: `2026-01-01T00:00:0${second}.000Z`, message });

test('a build’s log grows with each push, holds no line twice and none of another build, and stays at the end', async () => {
  let push: (event: LogProgressEvent) => void = () => {};
  const asked: string[] = [];
  // The project's log reaches back beyond this build. The build begins at second 2, so the line of
  // second 1 has to go and the one of second 3 stays.
  const answers: Record<string, unknown> = {
    '/projects/p/logs': { entries: [line(1, 'of the build before'), line(3, 'install')] },
    '/projects/p/deployments/old/logs': { events: [{ type: 'error', text: 'No such module' }] },
  };
  window.quarnApi = {
    fetch: async ({ path }: { path: string }) => {
      asked.push(path);
      return { ok: true, status: 200, data: answers[path] };
    },
    onLogProgress: (listener: typeof push) => {
      // Keeps the hook's own listener, so that the test can push lines as the process would.
      push = listener;
      return () => {};
    },
  } as never;
  const build = { id: 'd', environment: 'preview' as const, created_at: line(2, '').ts };
  const { result, rerender } = renderHook(({ shown }) => useBuildLog('p', 'shop', shown), {
    initialProps: { shown: { ...build, status: 'building' } },
  });
  const words = () => result.current.map(({ message }) => message);
  // An empty async act gives the effects and the answered reads time to land before the list is
  // looked at.
  await act(async () => {});
  expect(words()).toEqual(['install']);

  const source = { projectId: 'p', webAppId: 'shop', environment: 'preview' as const };
  // The first push overlaps with what was already read: “install” is in both and may show once
  // only. The other two differ in just the environment or just the app, and each must be filtered
  // out on that ground alone.
  act(() => {
    push({ ...source, entries: [line(3, 'install'), line(4, 'compile')] });
    push({ ...source, environment: 'production', entries: [line(5, 'a visitor')] });
    push({ ...source, webAppId: 'blog', entries: [line(5, 'another app')] });
  });
  expect(words()).toEqual(['install', 'compile']);

  // The same build, now through. The hook remembers that it saw this id running, so it stays with
  // the pushed lines instead of turning to the stored log.
  rerender({ shown: { ...build, status: 'ready' } });
  await act(async () => {});
  expect(words()).toEqual(['install', 'compile']);

  // One that was through before anybody looked is read as it was stored.
  rerender({ shown: { ...build, id: 'old', status: 'error' } });
  await act(async () => {});
  // A stored event's type becomes the level and its text the message.
  expect(result.current).toEqual([{ level: 'error', message: 'No such module' }]);
  // The one request is for “old”. The build that was watched never asked for its stored log.
  expect(asked.filter((path) => path.includes('deployments'))).toHaveLength(1);
});

test('a publish that has to wait begins in its time, also when its page was left, and isn’t lost unasked', async () => {
  // The clock is faked along with the timers, so the end of the wait can be compared to the
  // millisecond further down.
  vi.useFakeTimers();
  const asked: unknown[] = [];
  const wait = { code: 'too_soon', message: 'Wait.', details: { retryAfterSeconds: 30 } };
  // Handed out one by one: the first try is told to wait 30 seconds, the second is accepted.
  const answers = [
    { ok: false, status: 429, error: wait },
    { ok: true, status: 200, data: { id: 'd', status: 'queued' } },
  ];
  window.quarnApi = {
    fetch: async ({ body }: { body: unknown }) => {
      asked.push(body);
      return answers.shift();
    },
  } as never;
  const open = () => renderHook(() => usePublish('p', 'shop', null, () => {}));
  const first = open();
  // The promise is deliberately not awaited: it settles only after the 30 seconds, which pass only
  // when the test moves the timers.
  await act(async () => void first.result.current.send('production'));
  first.unmount();

  // dispatchEvent answers false when a listener prevented the default, so false means that the
  // window objects to being closed.
  const mayLeave = () => window.dispatchEvent(new Event('beforeunload', { cancelable: true }));
  const { result } = open();
  // A new mount finds the wait of the one that left, because what is under way is kept by app in
  // the module and not in the component.
  expect(result.current.sending?.waitsUntil).toBe(Date.now() + 30_000);
  expect(mayLeave()).toBe(false);
  await act(() => vi.advanceTimersByTimeAsync(30_000));
  // The loop begun by the first mount sent the second request. Its success cleared the entry, and
  // with it the objection to leaving.
  expect([asked.length, result.current.sending, mayLeave()]).toEqual([2, null, true]);
  vi.useRealTimers();
});

test('a publish that waits ends when its owner signs out', async () => {
  vi.useFakeTimers();
  const error = { code: 'too_soon', message: 'Wait.', details: { retryAfterSeconds: 30 } };
  const fetch = vi.fn(async () => ({ ok: false, status: 429, error }));
  window.quarnApi = { fetch } as never;
  // Somebody has to be signed in first, so that the change to null below counts as leaving.
  belongTo('ada');
  const { result } = renderHook(() => usePublish('p', 'shop', null, () => {}));
  await act(async () => void result.current.send('production'));
  act(() => belongTo(null));
  // Signing out doesn't stop the timer. When it runs out, the loop finds its entry gone and
  // returns without a second request.
  await act(() => vi.advanceTimersByTimeAsync(30_000));
  expect([fetch.mock.calls.length, result.current.sending]).toEqual([1, null]);
  vi.useRealTimers();
});

test('what an owner does to an app in a terminal shows on its page once they are back', async () => {
  let branch = 'main';
  window.quarnApi = {
    fetch: async ({ path }: { path: string }) => {
      const data = path.endsWith('git/ship-status')
        ? { local: { linked: true, branch } }
        : { deployments: [] };
      return { ok: true, status: 200, data };
    },
    // No news of a deploy ever comes here, so the second reading can only be due to the focus
    // event.
    onDeployProgress: () => () => {},
  } as never;
  const { result } = renderHook(() => usePublishing('p', 'shop', '/shop'));
  const shown = () => result.current.ship?.local.branch;
  await vi.waitFor(() => expect(shown()).toBe('main'));
  branch = 'draft';
  window.dispatchEvent(new Event('focus'));
  await vi.waitFor(() => expect(shown()).toBe('draft'));
});

test('a publish that was refused is told until its change is taken back, and not again with the next one', async () => {
  let state = 'not_previewed';
  window.quarnApi = {
    fetch: async ({ path }: { path: string }) => {
      if (path.endsWith('/deploy')) {
        return { ok: false, status: 409, error: { code: 'conflict', message: 'Two versions meet.' } };
      }
      const data = path.endsWith('git/ship-status') ? { state } : { deployments: [] };
      return { ok: true, status: 200, data };
    },
    onDeployProgress: () => () => {},
  } as never;
  const { result } = renderHook(() => usePublishing('p', 'shop', '/shop'));
  // Moves the app to another state the way a visit to a terminal would, waits until the hook shows
  // it, and answers the failure that is still told then.
  const becomes = async (next: string) => {
    state = next;
    window.dispatchEvent(new Event('focus'));
    await vi.waitFor(() => expect(result.current.ship?.state).toBe(next));
    return result.current.sending?.error?.message;
  };
  const refused = 'Two versions meet.';
  await becomes('not_previewed');
  // A conflict isn't a matter of waiting, so the failure is stored after a single request.
  await act(async () => void (await result.current.send('preview')));
  // Neither state says that the change is on the test site or gone, so the refusal stays through
  // both.
  expect([await becomes('unknown'), await becomes('not_previewed')]).toEqual([refused, refused]);
  // “not_published” leaves nothing to preview, which puts the failure away. Going back to
  // “not_previewed” shows that it was dropped and not just hidden.
  expect([await becomes('not_published'), await becomes('not_previewed')]).toEqual([undefined, undefined]);

  await becomes('not_published');
  await act(async () => void (await result.current.send('production')));
  // Only a failed preview is put away like this. One for production stays, even in a state that
  // would have cleared the other.
  expect(await becomes('live')).toBe(refused);
});
