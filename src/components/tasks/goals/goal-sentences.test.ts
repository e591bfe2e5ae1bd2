/*
 * Checks the pure functions that turn goal records into sentences, nudges and choices. Most checks
 * collect several results in one array and compare it with the expected array, so a case and its
 * answer are matched by position. The records come from small builders that fill in only what a
 * case is about. In the evidence test two functions work in sequence: the parts that
 * `joinEvidence` returns are what `partToOpen` chooses from.
 */
import { expect, it } from 'vitest';
import type { GoalPart } from '@/common/records/goal';
import { NO_WORK } from '@/common/records/task-work';
import {
  checkSentence,
  goalNudge,
  goalSentence,
  goalsOfChannel,
  joinEvidence,
  partToOpen,
  phaseJustFinished,
} from './goal-sentences.pure';

/**
 * The defaults make a part that waits and has no counted work; `more` is spread last, so it
 * overrides them.
 */
const part = (name: string, index: number, more: Partial<GoalPart> = {}): GoalPart => ({
  name,
  index,
  state: 'waiting',
  total: 0,
  done: 0,
  ...more,
});

it('says in one sentence where a goal stands', () => {
  const pages = part('Pages', 1, { state: 'working', total: 5, done: 2 });
  const opening = part('Opening', 2, { state: 'done', total: 3, done: 3 });
  // Parts are passed out of order on purpose: "API for partners" has index 2 and stands before
  // "Pages" with index 1, yet it is named as what comes next. "Launch" is done and skipped,
  // although its index 2 precedes the 3 of "Open day". The first letter is lowered in "open day"
  // but not in "API".
  const say = (currentPhase: string | null, ...progress: GoalPart[]) =>
    goalSentence({ status: 'agreed', currentPhase, progress });
  expect([
    say('Pages', part('API for partners', 2), pages),
    say('Pages', pages, part('Open day', 3), part('Launch', 2, { state: 'done' })),
    say('Pages', part('Pages', 0)),
    say('gone', pages),
    say('gone'),
    say(null, part('Pages', 1, { state: 'done' }), opening),
    goalSentence({ status: 'delivered' }),
  ]).toEqual([
    'Pages — 2 of 5 done. Next: API for partners.',
    'Pages — 2 of 5 done. Next: open day.',
    'Pages — not started yet.',
    'Ready to start.',
    'No parts planned yet.',
    'Opening — 3 of 3 done.',
    'All of it is done.',
  ]);
});

it('counts what was asked for', () => {
  // `met` has three values: true is checked, false is not working, null is not judged yet. A
  // single false decides the sentence, so true, false, null gives "1 thing". Without a false the
  // checked ones are counted: true, null gives "1 of 2". No criteria give null.
  const criteria = (...met: (boolean | null)[]) =>
    checkSentence({
      progress: [part('A', 0, { criteria: met.map((one, at) => ({ id: `${at}`, text: 'x', met: one })) })],
    });
  expect([
    criteria(true, false, null),
    criteria(false, false),
    criteria(true),
    criteria(true, null),
    criteria(),
  ]).toEqual([
    "1 thing you asked for isn't working yet.",
    "2 things you asked for aren't working yet.",
    'The one thing you asked for has been checked.',
    '1 of 2 things you asked for have been checked.',
    null,
  ]);
});

it('suggests the next part only while nobody works', () => {
  const nudge = (...progress: GoalPart[]) => goalNudge({ status: 'agreed', progress })?.text;
  const done = part('A', 0, { state: 'done' });
  expect([
    nudge(done, part('B', 1)),
    nudge(done),
    nudge(part('A', 0, { state: 'working' }), part('B', 1)),
  ]).toEqual(['Ready to start B.', 'Every part is done.', undefined]);
  // `toBe` demands the very object of the newer record. With no earlier record the answer is null,
  // so a part that was already done at the first look is not announced.
  const finished = part('A', 0, { state: 'done', total: 2 });
  expect(phaseJustFinished({ progress: [part('A', 0)] }, { progress: [finished] })).toBe(finished);
  expect(phaseJustFinished(null, { progress: [finished] })).toBeNull();
});

it('keeps work that fits no part, and opens what needs a look', () => {
  // The evidence outweighs the recorded state: A is recorded as working, but its one task is
  // merely ready, so it comes out as waiting. "Left" has a working task without workers and waits
  // too, while "Empty" has no tasks and is dropped. Names that match no part follow the planned
  // ones with a null index.
  const worker = { stepId: null, role: 'web', agentType: 'codex', here: true };
  const task = (status: string, workers = [worker]) => ({
    id: status,
    title: 'x',
    status,
    role: null,
    work: { ...NO_WORK, workers },
  });
  const parts = joinEvidence(
    {
      progress: [
        part('A', 0, { state: 'working' }),
        part('B', 1, { criteria: [{ id: 'c', text: 'x', met: false }] }),
      ],
    },
    {
      A: { tasks: [task('ready')], artifacts: [] },
      Other: { tasks: [task('accepted'), task('working')], artifacts: [] },
      Left: { tasks: [task('working', [])], artifacts: [] },
      Empty: { tasks: [], artifacts: [] },
    },
  );
  expect(parts.map(({ name, index, state }) => [name, index, state])).toEqual([
    ['A', 0, 'waiting'],
    ['B', 1, 'waiting'],
    ['Other', null, 'working'],
    ['Left', null, 'waiting'],
  ]);
  // B has a criterion that is not met and goes before "Other", where work is under way.
  // `toSpliced` takes B out of a copy, after which "Other" is chosen.
  expect([partToOpen(parts), partToOpen(parts.toSpliced(1, 1))]).toEqual(['B', 'Other']);
});

it('shows in a channel what it works towards, else what it brought about last', () => {
  const goal = (id: string, status: string, channel_id = 'c') => ({ id, status, channel_id });
  // Newest first: with nothing under way, only the first delivered goal is shown, and an abandoned
  // one never stands in for it.
  const over = [goal('stopped', 'abandoned'), goal('latest', 'delivered'), goal('older', 'delivered')];
  const shown = (...goals: ReturnType<typeof goal>[]) => goalsOfChannel(goals, 'c', 'b').map(({ id }) => id);
  expect([
    shown(...over, goal('a', 'agreed'), goal('elsewhere', 'agreed', 'd'), goal('b', 'working')),
    shown(...over),
    shown(over[0]!),
  ]).toEqual([['b', 'a'], ['latest'], []]);
});
