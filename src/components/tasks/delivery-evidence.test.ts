/*
 * Pins down how raw delivery records become the words people read: check headlines, a summary, a
 * change request, lines about attempts and a list of stale steps. Most cases go through
 * `readEvidence`, and its result is what the sentence functions receive. Attempts and staleness
 * are tested on their own, straight from lists of runs. The two small builders below keep each
 * case down to the fields that matter to it.
 */
import { expect, test } from 'vitest';
import {
  attemptHistory,
  changeRequestMessage,
  checksHeadline,
  evidenceSummary,
  readEvidence,
  staleSteps,
} from './delivery-evidence.pure';

/**
 * `more` is spread last, so a case can replace any default, such as `dependsOn` or
 * `resultSummary`.
 */
const step = (id: string, status: string, more = {}) => ({
  id,
  title: `Step ${id}`,
  status,
  dependsOn: [] as string[],
  resultSummary: null,
  ...more,
});
const verify = (output: object) => ({ ref_type: 'verify', output });

test('a check that fails is told to whoever redoes the work', () => {
  // The second run turns `build` from passed to failed while `lint` keeps its earlier pass, hence
  // 1 of 2. The bare string 'odd' and the checks on the `file_edit` step must not count.
  const evidence = readEvidence({
    steps: [
      verify({ checks: [{ name: 'build', ok: true }, { name: 'lint', ok: true }, 'odd'] }),
      verify({ checks: [{ name: 'build', ok: false }] }),
      { ref_type: 'file_edit', output: { checks: [{ name: 'no', ok: false }] } },
    ],
    subtasks: [
      step('a', 'ready', { resultSummary: ' Orders are stored. ' }),
      step('b', 'failed'),
      step('c', 'todo'),
    ],
    artifacts: [{ kind: 'file' }, { kind: 'image' }, { kind: 'image' }],
  });
  expect(checksHeadline(evidence)).toBe('1 of 2 checks failed.');
  expect(evidenceSummary(evidence)).toBe('1 of 2 checks failed. Accepting this ships it anyway.');
  // The images are expected first although the file leads the input.
  expect(evidence.artifacts[0]).toEqual({ kind: 'image', count: 2 });
  expect(changeRequestMessage(' Bigger buttons. ', evidence)).toBe(`Bigger buttons.

--- the delivery I am asking you to change ---
Checks that did NOT pass: build.
Checks that passed: lint.
What was delivered:
- Step a: Orders are stored.
Steps that did not finish: Step b.
Steps not started: Step c.`);
});

// Runs merge by check name and the later result wins, but the same name under another `cwd` counts
// separately. In the text output 'no cake' is no check, so `build`, `lint` and `tests` make three.
test.each([
  [[], 'Nothing has been checked yet.'],
  [[verify({ checks: [] })], 'A check ran but had nothing to test.'],
  [[verify({ unverifiable: true })], 'This project has no checks I can run — nothing here proves it works.'],
  [
    [verify({ checks: [{ name: 'a', ok: true }] }), verify({ checks: [{ name: 'a', ok: true }] })],
    'All 1 check passed, 2 times over.',
  ],
  [
    [verify({ checks: [{ name: 'mended', ok: false }] }), verify({ checks: [{ name: 'mended', ok: true }] })],
    'All 1 check passed.',
  ],
  // An agent's own, as a program and as an agent reads them.
  [
    [
      { ref_type: null, output: { brimlet_verify: { ran: true, checks: [{ name: 'build', ok: false }] } } },
      { ref_type: null, output: { output: 'passed  lint\nFAILED  tests (npm test)\nno cake' } },
    ],
    '2 of 3 checks failed.',
  ],
  [
    [
      verify({ cwd: '/apps/shop-1a2b3c4d', checks: [{ name: 'build', ok: false }] }),
      verify({ cwd: '/apps/shop-5e6f7a8b', checks: [{ name: 'build', ok: true }] }),
    ],
    '1 of 2 checks failed.',
  ],
])('checks %j read %s', (steps, headline) => {
  expect(checksHeadline(readEvidence({ steps, subtasks: [], artifacts: [] }))).toBe(headline);
});

test.each([
  [['failed', 'passed'], '1 send-back, fixed', '2nd run passed'],
  [['interrupted'], null, 'interrupted before it finished'],
  [['changes_requested', 'interrupted', 'running'], '1 send-back, still open', '3rd run did not pass'],
  [['passed'], null, null],
])('attempts %j', (statuses, sendBackLine, outcomeLine) => {
  // Attempts are numbered from 1, so the second status is the '2nd run'.
  const attempts = statuses.map((status, index) => ({ attempt: index + 1, status }));
  expect(attemptHistory(attempts)).toMatchObject({ sendBackLine, outcomeLine });
});

test('a finished step is stale once one before it was done again; an open one never is', () => {
  // Takes a single digit only, as the zero before it is fixed.
  const at = (minute: number) => `2026-01-01T10:0${minute}:00Z`;
  // `a` ran again until 10:06, after `b` had ended at 10:02, so `b` is behind. `c` started just as
  // early but has no end yet.
  const attempts = new Map([
    ['a', [{ attempt: 1, status: 'passed', started_at: at(5), ended_at: at(6) }]],
    ['b', [{ attempt: 1, status: 'passed', started_at: at(1), ended_at: at(2) }]],
    ['c', [{ attempt: 1, status: 'running', started_at: at(1), ended_at: null }]],
  ]);
  // All three share the status 'ready', so only the attempts can tell `b` from `c`.
  const subtasks = [
    step('a', 'ready'),
    step('b', 'ready', { dependsOn: ['a'] }),
    step('c', 'ready', { dependsOn: ['a'] }),
  ];
  expect(staleSteps(subtasks, attempts)).toEqual([{ id: 'b', behind: ['a'] }]);
});
