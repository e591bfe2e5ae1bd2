/*
 * Tests the outage rules as pure functions on plain values, then the running watch with fake
 * timers and an upstream call that the test settles by hand. The first three tests keep nothing
 * between them. The last one depends on the order of its steps, since the project, the pending
 * answer and the count of calls carry over from one step to the next.
 */
import { expect, test, vi } from 'vitest';
import { AppList } from '@/common/records/app';
import { readAs } from '@/common/records/schema';
import { partsWith } from '@/test/daemon-parts';
import { getHealthWatchStatus, startHealthWatch } from './health-watch';
import { incidentSummary, recordProbe, type TargetState, targetsFrom } from './health-watch.pure';

/**
 * Probes and expected run in step, one word for each look. The number is the count of failures
 * left after the last look, so an "up" on the way starts it again: "up down down up down down"
 * leaves 2, not 4.
 */
type Case = ['production' | 'preview', probes: string, expected: string, failures: number];

test('only production that was up once and has failed for a while is an outage, and it is one', () => {
  const cases: Case[] = [
    ['production', 'up down down', '- - -', 2],
    ['production', 'up down down down down down down', '- - - open - - -', 6],
    ['production', 'down down down down down', '- - - - -', 5],
    ['production', 'up down down down up up', '- - - open over -', 0],
    ['production', 'up down down up down down', '- - - - - -', 2],
    ['production', 'up down down down up down down down', '- - - open over - - open', 3],
    ['preview', 'up down down down down', '- - - - -', 4],
  ];
  const words = { none: '-', 'open-incident': 'open', recovered: 'over' };
  for (const [environment, probes, expected, failures] of cases) {
    // Undefined at the start of each case, so the first probe falls back to FRESH_TARGET and no
    // case inherits an outage.
    let state: TargetState | undefined;
    const actions = probes.split(' ').map((word) => {
      const folded = recordProbe(state, { ok: word === 'up' }, environment);
      state = folded.state;
      return words[folded.action];
    });
    expect([probes, actions.join(' '), state?.failures]).toEqual([probes, expected, failures]);
  }
});

test('apps are looked at where they stay, production first', () => {
  // The second app has its address under the snake-case key and an empty name, yet must come out
  // as a target. Empty and null addresses give none.
  const apps = readAs(AppList, [
    {
      id: 'a',
      name: 'Shop',
      previewUrl: 'https://p',
      productionUrl: 'https://l',
      productionDeploymentUrl: 'x',
    },
    { id: 'b', name: '', production_url: 'https://b' },
    { id: 'c', name: 'Never published', previewUrl: '', production_url: null },
    { productionUrl: 'https://nobody' },
    null,
  ])!;
  expect(
    targetsFrom(apps).map(({ appName, environment, url }) => `${appName} ${environment} ${url}`),
  ).toEqual(['Shop production https://l', 'Shop preview https://p', 'Untitled app production https://b']);
});

test('an outage is told in words that its owner understands', () => {
  const outage = {
    appName: 'Shop',
    url: 'https://shop.example',
    failures: 3,
    intervalMs: 300_000,
    error: null,
  };
  // 3 failures × 300,000 ms make 15 minutes. An error that starts with "answered" continues the
  // sentence, any other follows a colon.
  expect(incidentSummary({ ...outage, error: 'answered 503' })).toBe(
    'Shop has not answered for about 15 minutes — 3 checks in a row failed. The last attempt answered 503. ' +
      'Checked at https://shop.example. This was opened automatically by the health check; nobody has looked at it yet.',
  );
  expect(incidentSummary({ ...outage, error: 'no answer within 10s' })).toContain(
    'attempt: no answer within',
  );
  // 10 seconds round to 0 minutes, which is raised to 1.
  const short = incidentSummary({ ...outage, failures: 1, intervalMs: 10_000 });
  expect(short).toContain('about 1 minute — ');
  expect(short).not.toContain('attempt');
});

test('the watch looks from time to time, never twice at once, and no more once it is stopped', async () => {
  vi.useFakeTimers();
  // Holds the resolver of the latest call, which stays pending until the test answers it.
  let answer = (_: unknown) => {};
  const call = vi.fn(() => new Promise<never>((done) => (answer = done as typeof answer)));
  let project: string | undefined;
  const daemon = partsWith({ call });
  daemon.host.getDefaultProjectId = () => project;
  const stop = startHealthWatch(daemon, 1000);
  await vi.advanceTimersByTimeAsync(2000);
  project = 'p1';
  expect(call).not.toHaveBeenCalled();
  // Three intervals pass, but the first call is still unanswered, so no second one may start.
  await vi.advanceTimersByTimeAsync(3000);
  expect(call).toHaveBeenCalledTimes(1);
  // Even an answer that is no result must leave the watch able to look again.
  answer(undefined);
  await vi.advanceTimersByTimeAsync(1000);
  expect(call).toHaveBeenCalledTimes(2);
  answer({ ok: true, data: [] });
  expect(getHealthWatchStatus()).toMatchObject({ running: true, intervalMs: 1000 });
  stop();
  await vi.advanceTimersByTimeAsync(5000);
  expect(call).toHaveBeenCalledTimes(2);
  expect(getHealthWatchStatus().running).toBe(false);
  vi.useRealTimers();
});
