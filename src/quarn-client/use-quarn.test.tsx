// @vitest-environment jsdom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { askDaemon } from './ask-daemon';
import { clearSharedReads, readFailedAgain, renewReads } from './reads';
import { useSharedRead } from './shared-read';
import { useQuarnFetch } from './use-quarn';

const fetch = vi.fn<(request: { path: string }) => Promise<ApiFetchResult>>();
/** Any address does: what reads it is the same for all. */
const at = (path: string) => path as '/app-types';
const ok = (data: unknown): ApiFetchResult => ({ ok: true, status: 200, data });

// The reset also drops answers queued with the “Once” calls, which would otherwise be served to
// the next test.
beforeEach(() => {
  vi.useFakeTimers();
  fetch.mockReset();
  window.quarnApi = { fetch } as never;
});
// Components go first, while the timers are still fake, so no refresh of theirs runs on into real
// time.
afterEach(() => {
  cleanup();
  clearSharedReads();
  vi.useRealTimers();
});

/**
 * Moves the clock and lets promises settle inside act. With 0 it only lets answers arrive that are
 * already there.
 */
const settle = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));

test('readers of one route share its requests, and an equal answer stays the same object', async () => {
  // Builds a new array for each request, so the identity check at the end can't pass by accident.
  fetch.mockImplementation(async () => ok([{ id: 1 }]));
  const options = { refreshMs: 1000 };
  const first = renderHook(() => useQuarnFetch(at('/a'), options));
  const second = renderHook(() => useQuarnFetch(at('/a'), options));
  expect(first.result.current.loading).toBe(true);
  await settle();
  const { data } = second.result.current;
  expect(data).toEqual([{ id: 1 }]);
  await settle(1000);
  // One request for the first reading and one for the refresh after a second, though two
  // components read.
  expect(fetch).toHaveBeenCalledTimes(2);
  expect(first.result.current.data).toBe(data);
});

test('a hidden window rests, but for what is followed from elsewhere', async () => {
  fetch.mockImplementation(async () => ok(1));
  const followed = vi.fn(async () => 1);
  const visibility = vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('hidden');
  renderHook(() => useQuarnFetch(at('/hidden'), { refreshMs: 1000 }));
  renderHook(() =>
    useSharedRead('followed', followed, { about: null, refreshMs: 1000, refetchIntervalInBackground: true }),
  );
  // Five intervals pass. The followed read runs once at the start and five times more, which makes
  // 6, while the ordinary one stays at its first.
  await settle(5000);
  expect(fetch).toHaveBeenCalledOnce();
  expect(followed).toHaveBeenCalledTimes(6);
  visibility.mockReturnValue('visible');
  await settle(1000);
  expect(fetch).toHaveBeenCalledTimes(2);
  visibility.mockRestore();
});

test('what may have changed on another computer is read again, what lies here or was refused is not', async () => {
  // Counts the requests a route gets within 35 seconds of being shown. Each call uses another
  // path, so no answer of the one before is reused.
  const asked = async (path: string, answer: ApiFetchResult) => {
    fetch.mockReset().mockImplementation(async () => answer);
    const { unmount } = renderHook(() => useQuarnFetch(at(path)));
    await settle(35_000);
    unmount();
    return fetch.mock.calls.length;
  };
  const refused: ApiFetchResult = {
    ok: false,
    status: 423,
    error: { code: 'awaiting_approval', message: 'Ask.' },
  };
  // The first reading and one repeat fit into the 35 seconds, though no refreshMs was given.
  expect(await asked('/projects/p1/documents', ok([]))).toBe(2);
  expect(await asked('/skills', ok([]))).toBe(1);
  expect(await asked('/projects/p2/documents', refused)).toBe(1);
});

test('after a sign-in, what was refused before is read again, also when the refusal comes later', async () => {
  const refusal = { code: 'unauthorized', message: 'Not signed in.' } as const;
  const refused: ApiFetchResult = { ok: false, status: 401, error: refusal };
  fetch.mockImplementationOnce(async () => refused);
  const early = renderHook(() => useQuarnFetch(at('/early')));
  await settle();
  // This refusal is still 100 ms away when the sign-in is announced below, so it belongs to the
  // time before and mustn't be taken as final.
  fetch.mockImplementationOnce(() => new Promise((done) => setTimeout(() => done(refused), 100)));
  const late = renderHook(() => useQuarnFetch(at('/late')));
  // From here on requests succeed. The two refusals above were already taken by the two mounts.
  fetch.mockImplementation(async () => ok('mine'));
  readFailedAgain();
  await settle(200);
  expect([early.result.current.data, late.result.current.data]).toEqual(['mine', 'mine']);
});

test('a read that is followed by its answer rests once there is nothing more to follow', async () => {
  let state = 'running';
  fetch.mockImplementation(async () => ok(state));
  const { result } = renderHook(() =>
    useQuarnFetch(at('/job'), { refreshMs: (job) => (job === 'running' ? 1000 : undefined) }),
  );
  // Reads happen at 0, 1000 and 2000 ms. The next one, at 3000, falls into the second advance and
  // is the first to see “done”.
  await settle(2500);
  state = 'done';
  await settle(1000);
  expect(result.current.data).toBe('done');
  fetch.mockClear();
  await settle(60_000);
  // For “done” refreshMs gives undefined, which ends the repeating: a whole minute brings no
  // request.
  expect(fetch).not.toHaveBeenCalled();
});

test('a failed refresh and a wait for approval keep what is on screen', async () => {
  fetch.mockResolvedValueOnce(ok('old'));
  const { result } = renderHook(() => useQuarnFetch(at('/kept')));
  await settle();
  fetch.mockResolvedValueOnce({
    ok: false,
    status: 423,
    error: { code: 'awaiting_approval', message: 'Ask the owner.' },
  });
  act(() => result.current.reload());
  await settle();
  // The wait for approval is a flag beside the data, not a replacement for it.
  expect(result.current).toMatchObject({ data: 'old', awaitingApproval: true, loading: false });
  fetch.mockRejectedValueOnce(new Error('gone'));
  act(() => result.current.reload());
  await settle();
  // A request that throws ends up as an error like any other, and the flag of the earlier answer
  // is cleared.
  expect(result.current).toMatchObject({ data: 'old', awaitingApproval: false, error: { message: 'gone' } });
});

test('what nobody answered is asked for again, what was refused is not', async () => {
  const refuse = (status: number): ApiFetchResult => ({
    ok: false,
    status,
    error: { code: 'internal', message: 'No.' },
  });
  // Only the status differs: 500 counts as not answered, 404 as an answer that won't change by
  // asking again.
  fetch.mockImplementation(async ({ path }) => refuse(path === '/away' ? 500 : 404));
  const away = renderHook(() => useQuarnFetch(at('/away')));
  renderHook(() => useQuarnFetch(at('/refused')));
  await settle();
  let answer: (result: ApiFetchResult) => void = () => {};
  // The repeat is held open until the test answers it, so the state in between can be looked at.
  // The reset also sets the count back to zero.
  fetch.mockReset().mockReturnValue(new Promise((done) => (answer = done)));
  await settle(60_000);
  // Until then the page goes on saying why there is nothing.
  expect(away.result.current).toMatchObject({ loading: false, refreshing: true, error: { message: 'No.' } });
  answer(ok('back'));
  await settle();
  expect(away.result.current).toMatchObject({ data: 'back', error: null });
  // The single request is the repeat for “/away”; the route that gave 404 adds none.
  expect(fetch).toHaveBeenCalledOnce();
});

test('an answer that was overtaken is dropped', async () => {
  let answerSlow: (result: ApiFetchResult) => void = () => {};
  fetch.mockImplementation(({ path }) =>
    path === '/slow' ? new Promise((done) => (answerSlow = done)) : Promise.resolve(ok('new')),
  );
  const { result, rerender } = renderHook(({ path }) => useQuarnFetch(path && at(path)), {
    initialProps: { path: '/slow' as string | null },
  });
  await settle();
  rerender({ path: '/fast' });
  await settle();
  // The first path's answer arrives after the reader has moved on to the other one, and must not
  // replace what is shown.
  answerSlow(ok('old'));
  await settle();
  expect(result.current.data).toBe('new');
  // Without a path there is nothing to show or wait for, so the data of the last one goes too.
  rerender({ path: null });
  expect(result.current).toMatchObject({ data: null, loading: false });
});

test('a change is read by whoever shows it, once for a group of them, and after the read that was under way', async () => {
  const answers: ((data: string) => void)[] = [];
  // Each request stays open until its entry in the list is called, which lets the test decide when
  // a reading ends.
  fetch.mockImplementation(() => new Promise((done) => answers.push((data) => done(ok(data)))));
  const { result } = renderHook(() => useQuarnFetch(at('/projects/p1/architecture-decisions')));
  renewReads({ kind: 'documents' });
  renewReads({ kind: 'decisions', of: { projectId: 'p1' } });
  renewReads({ kind: 'decisions', of: { decisionId: 'd1' } });
  await settle(100);
  // The changes were announced while the first reading was still open, so the next has to wait for
  // it: what is under way may have been read before the change.
  expect(answers).toHaveLength(1);
  answers[0]!('before');
  await settle();
  // This entry exists only because the end of the first reading let the second begin.
  answers[1]!('after');
  await settle(1000);
  // Several announcements in a row cost one more reading, not one each.
  expect([result.current.data, answers.length]).toEqual(['after', 2]);
});

test('a hidden window reads what changed as soon as it is seen', async () => {
  fetch.mockResolvedValue(ok(1));
  renderHook(() => useQuarnFetch(at('/apps')));
  await settle();
  // Hidden only after the first reading, so that the count starts at one.
  const visibility = vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('hidden');
  renewReads({ kind: 'apps' });
  await settle(1000);
  expect(fetch).toHaveBeenCalledOnce();
  visibility.mockRestore();
  // Giving the real visibility back fires no event, so the test sends it. The change noted while
  // hidden is read then, without another announcement.
  window.dispatchEvent(new Event('visibilitychange'));
  await settle();
  expect(fetch).toHaveBeenCalledTimes(2);
});

// Raw texts as they may come from below: bare status codes, a page of HTML, addresses and system
// error codes. The owner is to get one plain sentence instead of each.
test.each([
  'Upstream 503',
  'Internal daemon error: Upstream 500',
  '<html><h1>502 Bad Gateway</h1></html>',
  "Couldn't reach Brimlet (http://localhost:8000): connect ECONNREFUSED. Nothing is answering there.",
  "Couldn't reach the service (ECONNREFUSED).",
])('“%s” is no reason to read', async (message) => {
  fetch.mockResolvedValue({ ok: false, status: 500, error: { code: 'internal', message } });
  const { error } = await askDaemon({ path: '/apps' });
  // No colon or opening bracket may stand between “can’t” and “try again”, so an address or an
  // error code in brackets that slipped through there would fail the match.
  expect(error?.message).toMatch(/^Brimlet’s cloud can’t [^:(]+ try again/i);
});
