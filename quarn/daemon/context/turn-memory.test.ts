/*
 * Exercises what outlives a single turn: the limits of a role, the memory kept in a project's
 * folder and the journal of runs. The stores are tested on real files, some of them damaged or
 * oversized on purpose. Steps within a test build on each other, since later expectations count
 * what earlier calls wrote.
 */
import { appendFileSync, existsSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import {
  allowsCli,
  capabilityFor,
  DEFAULT_CAPABILITY,
  ROLE_CAPABILITIES,
  roleEnv,
} from '@/common/agents/role-capabilities';
import { projectMemoryBlock, readProjectMemory, rememberChecks, rememberStepOutcome } from './project-memory';
import {
  compareByPreamble,
  preambleFingerprint,
  type RunJournalEntry,
  readJournal,
  recordRun,
} from './run-journal';

let folder: string;
// One fresh folder serves as both project and home, so the journal lands in it too and no test
// sees the files of another.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'brimlet-memory-'));
  vi.stubEnv('HOME', folder);
});

it('keeps each role to its part', () => {
  const ids = Object.keys(ROLE_CAPABILITIES);
  expect(ids.filter((id) => capabilityFor(id).delegate)).toEqual(['pm']);
  expect(ids.filter((id) => capabilityFor(id).ship)).toEqual(['devops']);
  expect(ids.filter((id) => capabilityFor(id).fs === 'read-only')).toEqual([
    'qa',
    'security',
    'sre',
    'analyst',
  ]);
  expect(capabilityFor(null).fs).toBe('docs-only');
  // Every plain object inherits "constructor", so a bare lookup by that name would find a function
  // instead of falling back to the default.
  for (const unknown of ['frontend-engineer', 'constructor']) {
    expect(capabilityFor(unknown)).toBe(DEFAULT_CAPABILITY);
  }
  expect([allowsCli('qa', 'deploy'), allowsCli('sre', 'deploy'), allowsCli('nonesuch', 'artifact')]).toEqual([
    false,
    true,
    true,
  ]);
  expect([roleEnv('qa'), roleEnv(null)]).toEqual([{ BRIMLET_ROLE: 'qa' }, {}]);
});

it('remembers what was done last in a folder, not for ever', async () => {
  const day = (text: string) => Date.parse(text);
  const step = { title: 'Checkout', role: 'web', outcome: 'done' as const };
  await rememberStepOutcome(folder, step, day('2026-01-01'));
  // The same step is remembered in January and again in May; just the May entry is left, as the
  // length of 1 below confirms.
  await rememberStepOutcome(folder, { ...step, app: 'Shop', files: 4 }, day('2026-05-01'));
  expect(await projectMemoryBlock(folder)).toContain(
    '\n  - 2026-05-01 [Shop] Checkout — web, done, 4 files\n',
  );
  expect((await readProjectMemory(folder)).recent).toHaveLength(1);
  // Twenty more outcomes overflow the list: 12 stay, with the newest, T19, in front.
  for (let i = 0; i < 20; i++)
    await rememberStepOutcome(folder, { ...step, title: `T${i}` }, day('2026-05-02'));
  const { recent } = await readProjectMemory(folder);
  expect([recent.length, recent[0]?.title]).toEqual([12, 'T19']);

  await rememberChecks(folder, ['tests', 'lint']);
  const file = join(folder, '.brimlet/memory/project.json');
  // A file replaced by a new one would normally get another inode. The same number after the
  // second call shows that the same checks in another order don't replace it.
  const written = statSync(file).ino;
  await rememberChecks(folder, ['lint', 'tests']);
  expect(statSync(file).ino).toBe(written);
  expect(await projectMemoryBlock(folder)).toMatch(/^HOW THIS PROJECT IS CHECKED: lint, tests\./);

  // Unreadable memory counts as none, so the block begins with its advice on where to write.
  writeFileSync(file, '{ this is not json');
  expect(await projectMemoryBlock(folder)).toMatch(/^WHERE TO PUT WHAT YOU LEARN:/);
  // A project folder that is gone is not created again, and the call still resolves.
  await rememberStepOutcome(join(folder, 'gone'), step);
  expect(existsSync(join(folder, 'gone'))).toBe(false);
});

it('compares runs by the instructions they were given', async () => {
  // Exact values are pinned because runs are grouped by this text: computed differently, the same
  // instructions would no longer match entries already in a journal.
  expect(preambleFingerprint('abc')).toBe('3772q3-3');
  expect(preambleFingerprint('')).toBe('45h-0');
  const run = (preamble: string, gate: RunJournalEntry['gate'], at: number): RunJournalEntry => ({
    at,
    preamble,
    role: gate === 'failed' ? 'qa' : 'web',
    agent: 'codex',
    ms: 60_000,
    gate,
    fixes: at % 2 ? 2 : 0,
    step: false,
  });
  await recordRun(run('a', 'passed', 1));
  // The broken line sits between good ones to show that reading skips it and goes on.
  appendFileSync(join(folder, '.brimlet/run-journal.jsonl'), '{ not json\n');
  await recordRun(run('a', 'failed', 2));
  await recordRun(run('a', 'skipped', 3));
  await recordRun(run('b', 'unproven', 4));
  const entries = await readJournal();
  // Preamble a has one pass, one failure and one skipped run. Its rate of 0.5 is 1 of 2, so the
  // skipped run counts among the 3 runs but not in the rate.
  expect(compareByPreamble(entries)).toMatchObject([
    { preamble: 'b', runs: 1, passRate: 0, unprovenRate: 1 },
    { preamble: 'a', runs: 3, passRate: 0.5, meanMs: 60_000, firstSeen: 1, lastSeen: 3 },
  ]);
  // For web, a keeps its runs at 1 and 3, since the failed one belongs to qa; b has a single run
  // and falls below the minimum of 2.
  expect(compareByPreamble(entries, { role: 'web', minRuns: 2 })).toMatchObject([{ runs: 2, passRate: 1 }]);

  const journal = join(folder, '.brimlet/run-journal.jsonl');
  // Padding of 2 MiB makes the next record start a new file. That file holds one line, yet reading
  // still gives 5 entries: the four from before and this one.
  appendFileSync(journal, ' '.repeat(2 * 1024 * 1024));
  await recordRun(run('c', 'passed', 5));
  expect(readFileSync(journal, 'utf8').trim().split('\n')).toHaveLength(1);
  expect(await readJournal()).toHaveLength(5);
});
