/*
 * Runs real shell commands through a job store and through `killTree`, and checks how each run
 * ends. A job object is changed in place while its program runs, so the tests keep the one they
 * got from the start and wait until it shows the outcome. The last test swaps in a fake `taskkill`
 * to follow the Windows path on a system with `/bin/sh`.
 */
import { once } from 'node:events';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { onPlatform } from '@/test/on-platform';
import { createJobStore, type JobOptions } from './child-job';
import { killTree, processAlive } from './child-registry';
import { startProcess } from './run-process';

const { startJob, cancelJob, isAlive } = createJobStore<{ app: string }>();
/**
 * Only 20 characters are kept: the 30 digits that `printf "%030d" 7` writes shrink to 19 zeros and
 * the 7.
 */
const sh = (line: string, options: Partial<JobOptions<never>> = {}) =>
  startJob({ app: 'shop' }, { start: () => startProcess('/bin/sh', ['-c', line]), maxChars: 20, ...options });
const ended = (id: string) => vi.waitFor(() => expect(isAlive(id)).toBe(false));

test.each([
  ['echo packed', {}, { status: 'succeeded', exitCode: 0, output: 'packed\n' }],
  ['echo no certificate >&2; exit 3', {}, { status: 'failed', exitCode: 3, output: 'no certificate\n' }],
  // A clean end without the thing it was for is no success.
  ['true', { judge: () => 'There is no installer.' }, { status: 'failed', error: 'There is no installer.' }],
  ['printf "%030d" 7', {}, { output: '00000000000000000007' }],
  // What it leaves running keeps its outputs open, and must not keep the job open.
  ['sleep 30 & echo done', {}, { status: 'succeeded', output: 'done\n' }],
  [
    'sleep 30',
    { limit: { ms: 50, error: 'It took too long.' } },
    { status: 'failed', error: 'It took too long.' },
  ],
] as [string, object, object][])('%s %o', async (line, options, outcome) => {
  const job = sh(line, options);
  expect(job.status).toBe('running');
  await ended(job.id);
  // The job stops being alive before its judge is awaited, so the last state can come a moment
  // later.
  await vi.waitFor(() => expect(job).toMatchObject({ ...outcome, finishedAt: expect.any(String) }));
});

test('a cancelled job stays cancelled, and nothing of it runs on', async () => {
  const onChange = vi.fn();
  // `$!` prints the number of the background `sleep`, so the output tells which process has to be
  // gone in the end.
  const job = sh('sleep 30 & echo $!; wait', { onChange });
  await vi.waitFor(() => expect(job.output).not.toBe(''));
  expect([cancelJob(job.id), cancelJob(job.id)]).toEqual([true, false]);
  await ended(job.id);
  await vi.waitFor(() => expect(processAlive(Number(job.output))).toBe(false));
  // One call for the start and one for the cancelling; the later exit finds a final state and
  // reports nothing.
  expect([job.status, onChange.mock.calls.length]).toEqual(['cancelled', 2]);
});

test('a program that is not there gives a failed job', async () => {
  const job = startJob({ app: 'shop' }, { start: () => startProcess('/no/such/tool', []), maxChars: 200 });
  await vi.waitFor(() =>
    expect(job).toMatchObject({ status: 'failed', error: expect.stringContaining('ENOENT') }),
  );
});

test('on Windows only what still runs is ended by its number, which others get soon', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'taskkill-'));
  // `killTree` passes `/pid <number> /T /F`, so `$2` is the number it wants ended.
  writeFileSync(join(folder, 'taskkill'), `#!/bin/sh\necho $2 >> ${folder}/asked; kill -9 $2`, {
    mode: 0o755,
  });
  // With `exec`, `sleep` takes over the shell's number, so killing that one number ends it.
  const [over, running] = ['exit 1', 'exec sleep 30'].map((line) => startProcess('/bin/sh', ['-c', line]));
  await once(over!, 'exit');
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
  await onPlatform('win32', () => Promise.all([killTree(over!), killTree(running!)]));
  vi.unstubAllEnvs();
  expect(readFileSync(join(folder, 'asked'), 'utf8')).toBe(`${running!.pid}\n`);
});
