/*
 * Runs real node processes through the CLI runner to pin down which endings are returned as
 * answers and which are thrown, and with what message.
 */
import { expect, test } from 'vitest';
import { isCliAvailable, runCli, runCliJson } from './cli-runner';

const script = (code: string) => ({ args: ['-e', code] });

test('tells an end with an error from a program that never ran or never ended', async () => {
  // The output is broken JSON and the exit code is 2; runCliJson must name the code, because it
  // checks that before it parses.
  const failing = script('console.log("{"); process.exit(2)');
  expect(await runCli('node', failing)).toEqual({ exitCode: 2, stdout: '{\n', stderr: '' });
  await expect(runCliJson('node', failing)).rejects.toThrow('"node" exited with code 2: {');
  await expect(runCliJson('node', script('console.log("{")'))).rejects.toThrow(
    'Failed to parse JSON from "node" output: {',
  );
  await expect(runCli('no-such-program')).rejects.toThrow('Failed to execute "no-such-program": ');
  // The interval keeps node alive, so only the timeout ends it.
  await expect(runCli('node', { ...script('setInterval(() => {}, 9)'), timeout: 50 })).rejects.toThrow(
    'CLI command "node" timed out after 50ms',
  );
  expect([await isCliAvailable('node'), await isCliAvailable('no-such-program')]).toEqual([true, false]);
});
