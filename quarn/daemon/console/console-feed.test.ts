/*
 * Runs the feeder on a fake clock, with reads that stay open until a test answers them.
 * Subscribing, refreshing or letting time pass starts a read; the test answers it by its place in
 * `reads`, then looks at what went to the windows in `events` and to the owner through `announce`.
 * As reads are found by their order, one too many or too few shifts the rest of a test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ConsoleFeedEvent } from '@/common/channels/quarn';
import { recordCommandActivity } from '@/quarn/daemon/server/command-center-activity';
import { localWork, notifyAgentRequest, refreshConsoleFeed } from '@/quarn/daemon/server/local-work';
import { OpenProject } from '@/quarn/daemon/server/project-scope';
import type { SelfAnswer } from '@/quarn/daemon/server/server';
import { setPageChannels } from '@/system/page-channels';
import type { AttentionNotice } from './attention-news';
import { ConsoleFeeder, consoleFeedHasLiveWork } from './console-feed';

/** Answers when the test says so. */
const reads: { path: string; answer: (text: string, status?: number) => Promise<void> }[] = [];
let events: [number, ConsoleFeedEvent][] = [];
const announce = vi.fn<(notice: AttentionNotice) => void>();
let feed: ConsoleFeeder;
let open: OpenProject;

// The clock is faked before the feeder exists, so that its waits run on it.
beforeEach(() => {
  vi.useFakeTimers();
  setPageChannels({
    handle: () => () => {},
    broadcast: () => {},
    sendTo: (pageId, _, event) => events.push([pageId, event as ConsoleFeedEvent]),
  });
  // The promise stays open until `answer` is called, which lets a test change project or ask again
  // in the middle of a read.
  const ask = (path: string) =>
    new Promise<SelfAnswer>((done) => {
      const answer = async (text: string, status = 200) => {
        done({ ok: status < 300, status, text });
        // Moving the clock by nothing lets waiting promise callbacks run, so the feeder has dealt
        // with the answer once `answer` is awaited.
        await vi.advanceTimersByTimeAsync(0);
      };
      reads.push({ path, answer });
    });
  open = new OpenProject();
  // The slash in the id shows that it is encoded in the path, as `p%2F1`.
  open.setActiveScope({ projectId: 'p/1' });
  feed = new ConsoleFeeder(open, ask, announce);
});
// The refresh functions are shared by the whole module, so the feeder is stopped before the next
// test makes its own. `reads` is constant and is emptied in place; resetting `announce` also takes
// away an implementation that throws.
afterEach(() => {
  feed.stopConsoleFeed();
  setPageChannels(undefined);
  announce.mockReset();
  reads.length = 0;
  events = [];
  vi.useRealTimers();
});

const snapshot = (more: object = {}) => JSON.stringify({ data: { apps: [], ...more } });
/**
 * Taking the events out means that each call tells only what was sent since the one before.
 */
const shown = () =>
  events.splice(0).map(([page, { projectId, data, error }]) => [page, projectId, data, error]);

it('answers a new window, then speaks only of changes, at the rate of what goes on', async () => {
  feed.subscribeConsoleFeed(1);
  expect(reads[0]?.path).toBe('/v1/projects/p%2F1/console');
  await reads[0]?.answer(snapshot());
  expect(shown()).toEqual([[1, 'p/1', { apps: [] }, null]]);

  // With nothing going on the next read comes after ten seconds, and an equal answer sends no
  // event.
  await vi.advanceTimersByTimeAsync(10_000);
  await reads[1]?.answer(snapshot());
  expect(shown()).toEqual([]);
  await vi.advanceTimersByTimeAsync(10_000);
  await reads[2]?.answer(snapshot({ activeTasks: [{}] }));
  expect(shown()).toHaveLength(1);
  // An active task shortens the wait to three seconds.
  await vi.advanceTimersByTimeAsync(3_000);
  expect(reads).toHaveLength(4);
  await reads[3]?.answer(snapshot());
  // Expanding the window reads at once, and keeps the three seconds though the answer shows no
  // work.
  feed.setConsoleFeedExpanded(1, true);
  await reads[4]?.answer(snapshot());
  await vi.advanceTimersByTimeAsync(3_000);
  expect(reads).toHaveLength(6);

  // What begins to wait is announced also while no window is open.
  feed.unsubscribeConsoleFeed(1);
  shown();
  // This read began while the window was open. Its answer reaches nobody, but its active task
  // still sets the quick pace.
  await reads[5]?.answer(snapshot({ activeTasks: [{}] }));
  await vi.advanceTimersByTimeAsync(3_000);
  expect([reads.length, shown()]).toEqual([7, []]);
  await reads[6]?.answer(snapshot());
  feed.stopConsoleFeed();
  refreshConsoleFeed();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(reads).toHaveLength(7);
});

it('makes one read of however many are asked for during another', async () => {
  feed.subscribeConsoleFeed(1);
  for (let i = 0; i < 10; i++) refreshConsoleFeed();
  recordCommandActivity({ id: 'build-1', kind: 'build', status: 'running' });
  expect(reads).toHaveLength(1);
  // The running read may have missed what changed since it began, so one more follows; the eleven
  // requests share it.
  await reads[0]?.answer(snapshot());
  expect(reads).toHaveLength(2);
  await reads[1]?.answer(snapshot());
  expect(reads).toHaveLength(2);
});

it('never shows a project under the name of another, nor a failed read as an empty project', async () => {
  feed.subscribeConsoleFeed(1);
  // The project changes while the read of the first one is still open, so its late answer must be
  // dropped.
  open.setActiveScope({ projectId: 'p2' });
  feed.resetConsoleFeed();
  await reads[0]?.answer(snapshot({ attention: [{ id: 'old' }] }));
  expect(shown()).toEqual([]);
  await reads[1]?.answer('{"ok": false}', 502);
  expect(shown()).toEqual([[1, 'p2', null, { status: 502, message: 'Console read failed.' }]]);
  refreshConsoleFeed();
  // The status is fine here and only the text is unreadable, so the error carries no status. In
  // both failures the data is null, not an empty snapshot.
  await reads[2]?.answer('<html>');
  expect(shown()).toEqual([[1, 'p2', null, { message: 'Console returned something unreadable.' }]]);

  open.setActiveScope({});
  // Without a project there is nothing to read, and the window is told at once.
  feed.resetConsoleFeed();
  expect(shown()).toEqual([[1, null, null, null]]);
});

it('says that it is well again, though nothing else has changed', async () => {
  feed.subscribeConsoleFeed(1);
  await reads[0]?.answer(snapshot());
  await vi.advanceTimersByTimeAsync(10_000);
  await reads[1]?.answer('', 503);
  await vi.advanceTimersByTimeAsync(10_000);
  // This answer equals the first. Comparing data alone would send nothing and leave the error
  // standing in the window.
  await reads[2]?.answer(snapshot());
  expect(shown().map(([, , , error]) => error !== null)).toEqual([false, true, false]);
});

it('announces what begins to wait, not what waited before', async () => {
  // A notice that throws must not stop the feeder: the second announcement below still has to
  // come.
  announce.mockImplementation(() => {
    throw new Error('the window is gone');
  });
  const quiet = vi.spyOn(console, 'warn').mockImplementation(() => {});
  refreshConsoleFeed();
  // The first read only sets what is known, so 'a' is backlog.
  await reads[0]?.answer(snapshot({ attention: [{ id: 'a' }] }));
  expect(announce).not.toHaveBeenCalled();
  refreshConsoleFeed();
  const planned = { id: 'p', kind: 'task_approval', title: 'Shop', proposal: 'unplanned' };
  const down = { id: 'b', kind: 'task_failure', title: 'Shop is down', dismissible: true };
  await reads[1]?.answer(snapshot({ asks: [{ id: 'q' }], attention: [{ id: 'a' }, planned, down] }));
  // The total of 3 is 'a', 'b' and 'q'; the unplanned task is no news and isn't counted. 'b' leads
  // because attention goes before asks, and it gives the notice its kind and words.
  expect(announce.mock.lastCall).toEqual([
    {
      projectId: 'p/1',
      fresh: ['b', 'q'],
      total: 3,
      kind: 'approval',
      title: 'An app has a problem',
      body: 'Shop is down',
    },
  ]);
  const href = '/projects/p/home';
  // A blank project id falls back to the open project, and the notice goes out without another
  // read.
  notifyAgentRequest({ projectId: ' ', title: 'Pick one', body: null, href });
  expect(announce).toHaveBeenCalledTimes(2);
  expect(announce.mock.lastCall).toMatchObject([{ projectId: 'p/1', kind: 'ask', total: 1, href }]);
  expect(reads).toHaveLength(2);
  quiet.mockRestore();
});

it('a question that was announced as it was asked is no news once its task waits, and the next wait is', async () => {
  const asks = { id: 't', taskId: 't', kind: 'task_approval', title: 'Shop', proposal: 'asks' };
  // Round 0 sets what is known. In round 1 the task waits with the question just announced, so it
  // stays quiet; round 2 finds it gone and forgets the question, so the wait in round 3 is news.
  for (const [at, attention] of [[], [asks], [], [asks]].entries()) {
    if (at === 1)
      notifyAgentRequest({ projectId: 'p/1', taskId: 't', title: 'Deploy?', body: null, href: '/t' });
    refreshConsoleFeed();
    await reads[at]?.answer(snapshot({ attention }));
  }
  expect(announce.mock.calls.map(([{ title }]) => title)).toEqual([
    'Deploy?',
    'Your team waits for your answer',
  ]);
});

it('nobody hears of what they have accepted themselves', async () => {
  const done = (...ids: string[]) =>
    snapshot({ handedOver: ids.map((taskId) => ({ taskId, title: taskId })) });
  for (const [at, ids] of [[], ['mine'], ['mine', 'theirs']].entries()) {
    // The acceptance is noted before the read that first shows 'mine', or that read would announce
    // it.
    if (at === 1) localWork.emit('accepted', 'mine');
    refreshConsoleFeed();
    await reads[at]?.answer(done(...ids));
  }
  expect(announce.mock.calls).toMatchObject([[{ fresh: ['handover:theirs'], kind: 'handover' }]]);
});

it('an agent that waits in another project is heard of at once, one in the open project with all that waits there', () => {
  for (const projectId of ['p/1', 'another'])
    notifyAgentRequest({ projectId, title: 'Blue?', body: null, href: '/c', isWaitedFor: true });
  // The request of the open project came first, yet only the other one is announced here.
  expect(announce.mock.calls).toMatchObject([[{ projectId: 'another', kind: 'ask', href: '/c' }]]);
});

it.each([
  [{ work: { waiting: 3 } }, false],
  [{ apps: [{ agent: null }], activities: [{ status: 'succeeded' }] }, false],
  [{ apps: [{ agent: {} }] }, true],
  [{ activities: [{ status: 'queued' }] }, true],
])('knows live work: %o', (data, live) => {
  // The same answer is due for a feed event, which wraps its data, and for the bare data. Waiting
  // work alone isn't live; a queued activity already is.
  expect([consoleFeedHasLiveWork({ data }), consoleFeedHasLiveWork(data)]).toEqual([live, live]);
});
