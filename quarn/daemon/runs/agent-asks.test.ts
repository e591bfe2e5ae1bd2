/*
 * Checks the life of an agent's question: how it is put, answered, left, timed out or cancelled,
 * and what its agent, its timeline and the windows get of it. Most tests make a question with
 * `createAsk` or `askFor`, settle it through `answerAsk` or a cancellation, and await the outcome.
 * Open questions live in state that the module keeps between tests, so each test has to leave none
 * behind. The last tests look at the forms a question or an answer takes on its way to a card or
 * an agent.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { toAgentAsk } from '@/common/cards/ai-request';
import { type Change, isOldAfter } from '@/common/daemon/kinds';
import { setPageChannels } from '@/system/page-channels';
import {
  answerAsk,
  askFor,
  cancelAsk,
  cancelAsksForRun,
  createAsk,
  listAsks,
  summarizeAnswer,
  toAiRequestShape,
} from './agent-asks';

/**
 * Spread first, so that a test can override its fields. It names no run, since `runKey` differs
 * from test to test.
 */
const question = {
  type: 'input',
  title: 'Which colour?',
  message: 'For the button',
  timeoutSeconds: 600,
} as const;
/**
 * `createStep` gives the id under which `patchStep` must later report the outcome.
 */
const recorder = () => ({
  createStep: vi.fn(async () => 'step-1'),
  patchStep: vi.fn(async () => {}),
});

afterEach(() => {
  // A question left open would turn up in the next test's `listAsks({ all: true })`. Cancelling
  // comes before the real timers return, so that a fake timer is cleared by the clock that made
  // it.
  for (const ask of listAsks({ all: true })) cancelAsk(ask.id);
  vi.useRealTimers();
});

describe('a question', () => {
  it('gives its agent the first answer, and keeps it on the timeline', async () => {
    const timeline = recorder();
    const { ask, answered } = createAsk({
      ...question,
      type: 'create_app',
      metadata: { appType: 'web', appName: 'Shop', secret: 'x' },
      runKey: 'r',
      recorder: timeline,
    });
    // The inner `metadata` is compared whole, so this fails if `secret` reaches the record.
    expect(timeline.createStep).toHaveBeenCalledWith(
      expect.objectContaining({
        status: 'in_progress',
        refId: ask.id,
        input: expect.objectContaining({ metadata: { appType: 'web', appName: 'Shop' } }),
      }),
    );
    // The first answer removes the question from the open ones, so the second finds nothing to
    // settle and gets false.
    expect([answerAsk(ask.id, { value: 'blue' }), answerAsk(ask.id, 'red')]).toEqual([true, false]);
    expect(await answered).toEqual({ status: 'answered', response: { value: 'blue' } });
    // The outcome is written after the promise of the recorded step resolves, which may be later
    // than the agent's answer.
    await vi.waitFor(() =>
      expect(timeline.patchStep).toHaveBeenCalledWith('step-1', {
        status: 'completed',
        output: expect.objectContaining({ output: 'blue', resolution: 'answered' }),
      }),
    );
  });

  it('hands its agent the places of files, and keeps them beside the words of the answer', async () => {
    const timeline = recorder();
    const { ask, answered } = createAsk({ ...question, runKey: 'r', recorder: timeline });
    const cover = { type: 'file', label: 'cover.png', value: '/home/ada/cover.png', note: 'the cover' };
    const words = 'For these pages:\n- /shop/cakes';
    // The mention of a task has no file line: it is neither added to the agent's words nor kept
    // among the timeline's mentions.
    answerAsk(ask.id, words, [{ type: 'task', label: 'Shop', value: 't' }, cover]);
    const response = `${words}\n- /home/ada/cover.png — the cover`;
    expect(await answered).toEqual({ status: 'answered', response });
    await vi.waitFor(() =>
      expect(timeline.patchStep).toHaveBeenCalledWith('step-1', {
        status: 'completed',
        output: expect.objectContaining({ output: words, mentions: [cover] }),
      }),
    );
  });

  it.each([
    ['information', { acknowledged: true }, 'Acknowledged'],
    ['file_upload', { file_url: 'file:///tmp/hall.png', file_name: 'hall.png' }, 'hall.png'],
    ['choice', { selected: ['June', 'July'] }, 'June, July'],
  ] as const)('of type %s shows in words what its card has sent', async (type, sent, words) => {
    const timeline = recorder();
    const { ask } = createAsk({ ...question, type, runKey: 'r', recorder: timeline });
    answerAsk(ask.id, sent);
    const output = expect.objectContaining({ output: words });
    await vi.waitFor(() =>
      expect(timeline.patchStep).toHaveBeenCalledWith('step-1', { status: 'completed', output }),
    );
  });

  // Windows are told once when the question is made and once when it is settled, hence two
  // matching changes for each kind.
  it.each<[string, Change]>([
    ['its task', { kind: 'tasks', of: { projectId: 'p' } }],
    ['its AI task', { kind: 'ai-tasks', of: { taskId: 't' } }],
  ])('renews what windows tell of %s as it comes and as it goes', (_, shown) => {
    const changes: unknown[] = [];
    const broadcast = (_: string, change: unknown) => changes.push(change);
    setPageChannels({ handle: () => () => {}, sendTo: () => {}, broadcast });
    const { ask } = createAsk({ ...question, runKey: 'r', projectId: 'p', taskId: 't' });
    cancelAsk(ask.id);
    expect(changes.filter((change) => isOldAfter(change as Change, shown))).toHaveLength(2);
  });

  it('never waits for a timeline that fails', async () => {
    // The failed recording is caught and yields no step id, so there is nothing to patch and the
    // agent still gets its outcome.
    const broken = { createStep: vi.fn(async () => Promise.reject(new Error('down'))), patchStep: vi.fn() };
    const { ask, answered } = createAsk({ ...question, runKey: 'r', recorder: broken });
    cancelAsk(ask.id);
    expect(await answered).toEqual({ status: 'cancelled', reason: 'The user dismissed the question.' });
  });

  it('is put to the owner once, though the shell of its agent gives up waiting for it', async () => {
    // Each call is a new shell with the same words in the same run, which is what `askFor`
    // recognises a question by.
    const ask = () => {
      const shell = new AbortController();
      return { giveUp: () => shell.abort(), outcome: askFor(shell.signal, { ...question, runKey: 'r' }) };
    };
    const answer = (value: string) => answerAsk(listAsks({ all: true })[0]!.id, value);
    // A shell that is gone before it asks must not put a question to the owner.
    await askFor(AbortSignal.abort(), { ...question, runKey: 'r' });
    expect(listAsks({ all: true })).toEqual([]);
    ask().giveUp();
    const second = ask();
    // The second call took up the question that the first had left, so there is still one.
    expect(listAsks({ all: true })).toHaveLength(1);
    second.giveUp();
    // Nobody waits at this moment. The settled promise is kept, and the third call gets `blue`
    // from it without a new question.
    answer('blue');
    const third = ask();
    expect(await third.outcome).toEqual({ status: 'answered', response: 'blue' });

    // Once it is heard, the same words are a new question, and so they are in the next run.
    third.giveUp();
    // This question is left and answered unheard. The end of the run drops it, so the next call
    // must ask anew and hear `green`, not `red`.
    ask().giveUp();
    answer('red');
    cancelAsksForRun('r');
    const next = ask();
    answer('green');
    expect(await next.outcome).toEqual({ status: 'answered', response: 'green' });
  });

  it('ends with its time limit or its run', async () => {
    vi.useFakeTimers();
    const late = createAsk({ ...question, runKey: 'a' });
    // These two types ask for a decision, so silence tells the agent to leave the thing undone
    // instead of going on with an assumption.
    const decisions = (['approval', 'confirmation'] as const).map((type) =>
      createAsk({ ...question, type, runKey: 'a' }),
    );
    const other = createAsk({ ...question, runKey: 'b', timeoutSeconds: 6000 });
    // 600,000 ms are the 600 seconds of run `a`; the question of run `b` has 6,000 and stays open.
    vi.advanceTimersByTime(600_000);
    expect(await late.answered).toMatchObject({
      status: 'timeout',
      reason: expect.stringContaining('within 600s. Continue'),
    });
    for (const { answered } of decisions)
      expect(await answered).toMatchObject({ reason: expect.stringContaining('Leave it undone') });
    // Its questions have timed out and are no longer pending, so there is none left to cancel.
    expect(cancelAsksForRun('a')).toBe(0);
    expect(cancelAsksForRun('b')).toBe(1);
    expect(await other.answered).toMatchObject({ status: 'cancelled' });
  });
});

it('lists only what was asked for', () => {
  createAsk({ ...question, runKey: 'a', projectChannelId: 'c1' });
  createAsk({ ...question, runKey: 'b', conversationId: 'v1' });
  const titles = (filter: object) => listAsks(filter).map((ask) => ask.runKey);
  // An id counts for the named field alone: `c1` is a channel, so as a conversation it finds
  // nothing. An empty filter lists nothing either.
  expect([
    titles({ projectChannelId: 'c1' }),
    titles({ conversationId: 'c1' }),
    titles({}),
    titles({ all: true }),
  ]).toEqual([['a'], [], [], ['a', 'b']]);
  // Without a task the card falls back to the conversation, then to the run: the first question
  // has just a channel and its run, which gives `a`.
  expect(listAsks({ all: true }).map((ask) => toAiRequestShape(ask).task_id)).toEqual(['a', 'v1']);
});

it('becomes a card', () => {
  const base = { id: 'x', type: 'input' };
  // Options make a choice even of type `input`. The blank one is dropped, and a label without a
  // value serves as both.
  expect(toAgentAsk({ ...base, options: ['Yes', ' ', { label: 'No' }] })).toMatchObject({
    kind: 'choice',
    choices: [
      { value: 'Yes', label: 'Yes' },
      { value: 'No', label: 'No' },
    ],
  });
  expect(toAgentAsk({ ...base, type: 'create_app', metadata: { appName: 'Shop' } })).toEqual({
    id: 'x',
    kind: 'question',
    multiple: false,
  });
  // What only has to be read is answered with a press.
  expect(toAgentAsk({ ...base, type: 'information' })?.choices).toHaveLength(1);
  // Without an id there is no card.
  expect(toAgentAsk({ type: 'input' })).toBeUndefined();
});

// A clear yes approves. A leading no declines and keeps the rest as the message; words that are
// neither, such as `On Monday`, don't confirm. For `input`, `yes` stays plain text.
it.each([
  ['approval', 'yes', { approved: true }, 'Approved'],
  ['approval', 'No, don’t do that — ask Bob', { approved: false, message: 'ask Bob' }, 'Declined: ask Bob'],
  ['confirmation', 'On Monday', { confirmed: false, message: 'On Monday' }, 'Not confirmed: On Monday'],
  ['input', 'yes', 'yes', 'yes'],
] as const)(
  'lets the agent of a question of type %s hear "%s" as what it may do',
  async (type, said, heard, told) => {
    const { ask, answered } = createAsk({ ...question, type, runKey: 'r' });
    answerAsk(ask.id, said);
    const outcome = await answered;
    expect(outcome).toEqual({ status: 'answered', response: heard });
    expect(summarizeAnswer(heard)).toBe(told);
  },
);
