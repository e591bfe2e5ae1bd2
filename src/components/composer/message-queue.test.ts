// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { giveLocks } from '@/test/window-locks';

/** What stands in the channel, whether the cloud answers whoever posts there, and what goes wrong with the next message. */
const channel = vi.hoisted(() => ({
  messages: [] as object[],
  answers: false,
  fault: undefined as 'lost' | 'unheard' | 'cut' | 'gone' | undefined,
  looksUntil: undefined as Promise<void> | undefined,
}));
// The channel in the cloud, kept in memory. Reading it copies the list, so that a message pushed
// later doesn't show up in an answer already given.
vi.mock('@/src/actions/project-channels', () => ({
  loadChannelMessages: async () => {
    // Undefined lets the look pass at once; a promise holds it open until the test resolves it.
    await channel.looksUntil;
    if (channel.fault === 'gone') return { data: null, status: null };
    return { data: { data: [...channel.messages] } };
  },
  postChannelMessage: async (_project: string, _channel: string, content: string) => {
    // A post that never settles, as when the app closes while it is under way.
    if (!channel.answers) return new Promise(() => {});
    const { fault } = channel;
    if (fault === 'gone') return { data: null, error: 'Check your connection.', status: null };
    // The other faults hit one message only. 'gone' has returned before this line, so it lasts
    // until a test clears it.
    channel.fault = undefined;
    // Only 'lost' keeps the message out. 'unheard' and 'cut' put it into the channel and report a
    // failure all the same. The id comes from the length: beside two messages the next one is m2.
    if (fault !== 'lost')
      channel.messages.push({ id: `m${channel.messages.length}`, authorKind: 'user', content });
    if (fault) return { data: null, error: 'Try again.', status: fault === 'cut' ? null : 502 };
    return { data: channel.messages.at(-1) };
  },
}));

type Request = {
  path: string;
  method?: string;
  body?: { prompt: string; messageId?: string; waitingId?: string };
};

const turn = '/conversations/c/turn';
const toSend = (prompt: string) => ({
  to: 'conversation' as const,
  conversationId: 'c',
  prompt,
  options: { projectId: 'p', cwd: '/work', projectTaskId: 't', agentType: 'codex' },
});

/** Undefined: the daemon doesn't answer. */
let active: boolean | undefined = true;
/**
 * The reason with which the daemon turns down each turn while this is set.
 */
let refusal: string | undefined;
let sent: string[] = [];
/**
 * The waitingId of each turn asked for, refused ones included.
 */
let ids: unknown[] = [];
/** The messages of the channel that an agent was asked to answer. */
let asked: string[] = [];

/** A page of its own, as after a reload: only the browser's storage is left. */
async function newPage() {
  // Drops what the modules hold in memory, so that the import runs message-queue from its top and
  // it starts watching whatever lies in storage.
  vi.resetModules();
  return import('./message-queue');
}

beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
  // The channel isn't reset here: tests that post there set its messages and answers themselves.
  [active, refusal, sent, asked, ids] = [true, undefined, [], [], []];
  giveLocks();
  const never = () => () => {};
  window.quarnApi = {
    onChanged: never,
    onTasksChanged: never,
    onDeployProgress: never,
    fetch: async ({ path, method, body }: Request) => {
      if (active === undefined) return { ok: false, status: 0, error: { message: 'Nobody is there.' } };
      if (path.endsWith('/masked')) return { ok: true, status: 200, data: body };
      // Whatever isn't a POST is taken as the question whether a turn is running.
      if (method !== 'POST') return { ok: true, status: 200, data: { active } };
      ids.push(body!.waitingId);
      if (refusal) return { ok: true, status: 200, data: { started: false, reason: refusal } };
      // A turn once started keeps the agent busy until the test sets this to false, which stands
      // for its end.
      active = true;
      // With a messageId the agent answers what stands in a channel already; without one the
      // prompt itself is what was sent.
      if (body!.messageId) asked.push(body!.messageId);
      else sent.push(body!.prompt);
      return { ok: true, status: 200, data: { started: true } };
    },
  } as never;
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  delete window.quarnApi;
});

test('messages go out one by one, each once the turn before has ended, also after a reload', async () => {
  const page = await newPage();
  page.queueMessage(toSend('first'));
  page.queueMessage(toSend('second'));
  await vi.advanceTimersByTimeAsync(5000);
  expect(sent).toEqual([]);
  active = false;
  await vi.advanceTimersByTimeAsync(5000);
  expect(sent).toEqual(['first']);

  // Stops the timers of the first page, so that the second message can only come from the new one.
  vi.clearAllTimers();
  await newPage();
  active = false;
  await vi.advanceTimersByTimeAsync(5000);
  expect(sent).toEqual(['first', 'second']);
  // An emptied list is removed from storage instead of being kept as [].
  expect(localStorage.length).toBe(0);
});

test('what finds its agent busy goes out again as the same message, for another window may send it on, too', async () => {
  const page = await newPage();
  refusal = 'agent_busy';
  const asked = await page.askAtOnce(toSend('first'));
  expect(asked).toMatchObject({ ok: false, reason: 'agent_busy' });
  [active, refusal] = [false, undefined];
  // The failed result carries `sentAs`, which queueMessage takes as the id of the new entry.
  page.queueMessage(toSend('first'), asked as object);
  await vi.advanceTimersByTimeAsync(3000);
  expect(sent).toEqual(['first']);
  // Two posts, the refused one and the one that went through, under one id.
  expect(ids).toEqual([ids[0], ids[0]]);
});

test('nothing goes out before this computer is signed in as its writer', async () => {
  const page = await newPage();
  // Imported after newPage, which resets the modules: this is the same instance that the page's
  // queue asks.
  const { belongTo, haveArrived } = await import('@/src/quarn-client/remembered-person');
  belongTo('me');
  active = false;
  page.queueMessage(toSend('mine'));
  await newPage();
  await vi.advanceTimersByTimeAsync(5000);
  expect(sent).toEqual([]);
  haveArrived();
  await vi.advanceTimersByTimeAsync(5000);
  expect(sent).toEqual(['mine']);
});

test('what is for a teammate doesn’t wait for the rest of the plan', async () => {
  const page = await newPage();
  page.queueMessage(toSend('to the manager'));
  const { options, ...message } = toSend('to the designer');
  // With an agentRole the entry may go out while the agent is busy; the one before it has none and
  // stays.
  page.queueMessage({ ...message, options: { ...options, agentRole: 'designer' } });
  active = undefined;
  await vi.advanceTimersByTimeAsync(5000);
  active = true;
  await vi.advanceTimersByTimeAsync(5000);
  expect(sent).toEqual(['to the designer']);
});

test.each([
  ['has arrived', true],
  ['was lost', false],
])(
  'a message over which the app closed is answered, and stands there once, where it %s',
  async (_, hasArrived) => {
    // The same words with an answer after them: this older message must not be taken for the new
    // one.
    const earlier = [
      { id: 'old', authorKind: 'user', content: 'Go on' },
      { id: 'answer', authorKind: 'agent', content: 'Done.' },
    ];
    [active, channel.messages, channel.answers] = [false, earlier, false];
    const message = { to: 'channel' as const, projectId: 'p', channelId: 'c', content: 'Go on' };
    const [{ putIntoChannel }, { sendToChannel }] = await Promise.all([newPage(), import('./task-send')]);
    // Not awaited, as the post never settles while `answers` is false.
    void putIntoChannel(sendToChannel, message);
    await vi.advanceTimersByTimeAsync(1000);

    vi.clearAllTimers();
    // The pending post would go on holding its lock, and the next page would believe that the
    // message is still being sent. A closed page holds none.
    giveLocks();
    channel.answers = true;
    await newPage();
    await vi.advanceTimersByTimeAsync(5000);
    // The cloud may still be at work on it.
    expect(asked).toEqual([]);
    if (hasArrived) channel.messages.push({ id: 'm2', authorKind: 'user', content: 'Go on' });
    // A message found in its channel needs only the next look. One that isn't there goes out again
    // only when more than 30 seconds have passed since it was sent.
    await vi.advanceTimersByTimeAsync(hasArrived ? 5000 : 40_000);
    // m2 either way: pushed above by hand, or numbered by the mock after the two earlier ones.
    expect(asked).toEqual(['m2']);
    expect(channel.messages).toHaveLength(3);
    expect(localStorage.length).toBe(0);
  },
);

test('a message whose answer got lost stands in its channel once, and one of the same words beside it', async () => {
  [active, channel.messages, channel.answers] = [false, [], true];
  const message = { to: 'channel' as const, projectId: 'p', channelId: 'c', content: 'Go on' };
  const [{ putIntoChannel }, { sendToChannel }] = await Promise.all([newPage(), import('./task-send')]);
  const send = async (fault?: 'lost' | 'unheard' | 'cut') => {
    // The turn before has made the agent busy. Without ending it, the next message would be queued
    // instead of sent.
    [active, channel.fault] = [false, fault];
    await putIntoChannel(sendToChannel, message);
  };
  await send('unheard');
  expect(asked).toEqual(['m0']);
  await send('cut');
  await send();
  await expect(send('lost')).rejects.toThrow('Try again.');
  // 'unheard', 'cut' and the plain one gave m0 to m2. The lost one left nothing in the channel, so
  // the next is m3.
  expect(asked).toEqual(['m0', 'm1', 'm2']);
  await send();
  expect(asked).toEqual(['m0', 'm1', 'm2', 'm3']);
  expect(channel.messages).toHaveLength(4);
});

test.each([
  ['what nobody could take while the connection was gone goes out by itself, once', false],
  ['what had arrived as the connection went isn’t sent again', true],
])('%s, also after a restart', async (_, hasArrived) => {
  const page = await newPage();
  [active, channel.messages, channel.answers, channel.fault] = [false, [], true, 'gone'];
  const message = { to: 'channel' as const, projectId: 'p', channelId: 'c', content: 'Go on' };
  page.queueMessage(message);
  await vi.advanceTimersByTimeAsync(20_000);
  const [waiting] = JSON.parse(Object.values(localStorage)[0]);
  // Without an error it doesn't wait for its writer, but goes out when the cloud can be reached
  // again.
  expect(waiting).toMatchObject({ isUnheard: true });
  expect(waiting.error).toBeUndefined();

  vi.clearAllTimers();
  giveLocks();
  if (hasArrived) channel.messages.push({ id: 'm0', authorKind: 'user', content: 'Go on' });
  channel.fault = undefined;
  await newPage();
  // Longer than the 30 seconds in which the message might still arrive, so that the missing one is
  // sent again.
  await vi.advanceTimersByTimeAsync(40_000);
  expect(asked).toEqual(['m0']);
  expect(channel.messages).toHaveLength(1);
  expect(localStorage.length).toBe(0);
});

test('what its writer takes back while it is looked for stays unsent', async () => {
  const page = await newPage();
  [active, channel.messages, channel.answers, channel.fault] = [false, [], true, 'gone'];
  page.queueMessage({ to: 'channel', projectId: 'p', channelId: 'c', content: 'Go on' });
  await vi.advanceTimersByTimeAsync(40_000);
  const [waiting] = JSON.parse(Object.values(localStorage)[0]);
  let answer = () => {};
  channel.looksUntil = new Promise((done) => {
    answer = done;
  });
  channel.fault = undefined;
  // Time enough for the queue to start its look, which now hangs on `looksUntil`.
  await vi.advanceTimersByTimeAsync(5_000);
  page.takeBackMessage(waiting);
  // The look ends without a find. The queue then reads its list once more before sending, and the
  // entry is gone.
  answer();
  await vi.advanceTimersByTimeAsync(40_000);
  expect(channel.messages).toEqual([]);
});

test('a refused message keeps its place and its reason until the owner sends it again', async () => {
  const page = await newPage();
  // Any reason but agent_busy counts as a refusal and is stored as an error; a busy agent would
  // only make the message wait.
  [active, refusal] = [false, 'agent_not_available'];
  page.queueMessage(toSend('first'));
  page.queueMessage(toSend('second'));
  await vi.advanceTimersByTimeAsync(5000);
  const stored = () => JSON.parse(localStorage.getItem(`brimlet-waiting-messages:${turn}`) ?? '[]');
  expect(stored()[0].error).toMatch(/\w/);
  // Never tried: an entry with an error at the head holds back those behind it.
  expect(stored()[1].error).toBeUndefined();

  refusal = undefined;
  page.sendMessageAgain(stored()[0]);
  await vi.advanceTimersByTimeAsync(3000);
  expect(sent).toEqual(['first']);
});

test('whoever pauses a project isn’t worked for until they send what waited', async () => {
  const page = await newPage();
  page.queueMessage(toSend('first'));
  page.queueMessage(toSend('second'));
  page.holdMessages('another project');
  // Marks only the first message of the place; the second waits behind it without an error of its
  // own. The call for another project changes nothing.
  page.holdMessages('p');
  active = false;
  await vi.advanceTimersByTimeAsync(5000);
  expect(sent).toEqual([]);

  const [first] = JSON.parse(localStorage.getItem(`brimlet-waiting-messages:${turn}`)!);
  page.sendMessageAgain(first);
  await vi.advanceTimersByTimeAsync(3000);
  // Ends the turn of 'first', after which 'second' follows by itself.
  active = false;
  await vi.advanceTimersByTimeAsync(3000);
  expect(sent).toEqual(['first', 'second']);

  // A reset or deleted project has nobody left who could be asked.
  active = true;
  page.queueMessage(toSend('third'));
  page.forgetMessages('another project');
  expect(localStorage).toHaveLength(1);
  page.forgetMessages('p');
  expect(localStorage).toHaveLength(0);
});
