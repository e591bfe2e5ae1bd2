import { mkdirSync, mkdtempSync, readdirSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { processAlive } from '@/system/child-registry';
import { workFor } from '@/system/for-caller';
import { shellCapability } from './shell';

let home: string;
let temporary: string;
beforeEach(() => {
  home = realpathSync(mkdtempSync(join(tmpdir(), 'capability-shell-')));
  temporary = join(home, 'temporary files');
  mkdirSync(temporary);
  vi.stubEnv('HOME', home);
  vi.stubEnv('TMPDIR', temporary);
  vi.stubEnv('SHELL', '/bin/bash');
  // What only an interactive shell reads.
  writeFileSync(join(home, '.bash_profile'), '. ~/.bashrc');
  writeFileSync(join(home, '.bashrc'), 'case $- in *i*) export FROM_MY_TERMINAL=yes ;; esac');
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

test('runs a command line as the terminal of the user would', async () => {
  mkdirSync(join(home, 'work'));
  const args = ['$FROM_MY_TERMINAL', '&&', 'pwd', '&&', 'echo', 'oh', '>&2;', 'exit', '3'];
  expect(await shellCapability.runCommand({ command: 'echo', args, cwd: '~/work' })).toEqual({
    exitCode: 3,
    stdout: `yes\n${home}/work\n`,
    stderr: 'oh\n',
    timedOut: false,
  });
  const nowhere = await shellCapability.runCommand({ command: 'ls', cwd: '~/nowhere' });
  expect(nowhere).toEqual({ exitCode: 'ENOENT', stdout: '', stderr: '', timedOut: false });
  await expect(shellCapability.runCommand({ command: 'ls', args: '-la' })).rejects.toThrow('args');
  await expect(shellCapability.runCommand({ command: 'ls', timeout: -1 })).rejects.toThrow('timeout');
});

test('finds the tools that Brimlet itself was started with', async () => {
  writeFileSync(join(home, 'pytest'), '#!/bin/sh\necho passed', { mode: 0o755 });
  vi.stubEnv('PATH', `${home}:${process.env.PATH}`);
  // As Debian has it for everybody.
  writeFileSync(join(home, '.bash_profile'), 'PATH=/usr/bin:/bin');
  expect(await shellCapability.runCommand({ command: 'pytest' })).toMatchObject({
    exitCode: 0,
    stdout: 'passed\n',
  });
});

test('an argument with blanks in it stays one', async () => {
  const names = ['my file', 'my', 'file', "it's mine"];
  for (const name of names) writeFileSync(join(home, name), '');
  await shellCapability.runCommand({ command: 'rm', args: ['my file'] });
  await shellCapability.runCommand({ command: 'rm', args: ["it's mine"] });
  expect(readdirSync(home).filter((name) => names.includes(name))).toEqual(['file', 'my']);
});

test('ends a command that takes too long with all it started', async () => {
  const command = 'sleep 60 & echo $!; sleep 60; touch ~/went-on';
  const { stdout, ...rest } = await shellCapability.runCommand({ command, timeout: 2_500 });
  expect(rest).toEqual({ exitCode: -1, stderr: 'Command timed out', timedOut: true });
  expect(Number(stdout)).toBeGreaterThan(1);
  expect(processAlive(Number(stdout))).toBe(false);
  expect(readdirSync(home)).not.toContain('went-on');
});

test('a command ends with the agent that waits for it', async () => {
  const agent = new AbortController();
  const running = workFor(agent.signal, () =>
    shellCapability.runCommand({ command: 'touch ~/begun; sleep 60; touch ~/went-on' }),
  );
  await vi.waitFor(() => expect(readdirSync(home)).toContain('begun'));
  agent.abort();
  expect(await running).toMatchObject({ timedOut: false });
  expect(readdirSync(home)).not.toContain('went-on');
});

test('stops a command that never stops printing', async () => {
  const { exitCode, stdout, timedOut } = await shellCapability.runCommand({ command: 'yes' });
  expect({ exitCode, timedOut }).toEqual({
    exitCode: 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER',
    timedOut: false,
  });
  expect(stdout.length).toBe(10 * 1024 * 1024);
});

test('runs scripts and leaves no file of them', async () => {
  const code = 'import sys\nprint("it\'s", sys.version_info[0], file=sys.stderr)\nsys.exit(4)';
  expect(await shellCapability.runPython({ code })).toMatchObject({ exitCode: 4, stderr: "it's 3\n" });
  expect(await shellCapability.runNode({ code: 'console.log(process.cwd())' })).toMatchObject({
    stdout: `${home}\n`,
  });
  expect(await shellCapability.runNode({ code: 'setInterval(() => {}, 9)', timeout: 1_000 })).toMatchObject({
    timedOut: true,
  });
  expect(readdirSync(temporary)).toEqual([]);
});

test('starts nothing destructive, whoever allowed it', async () => {
  const line = { command: 'touch started; rm', args: ['-rf', '/'] };
  expect(await shellCapability.runCommand(line)).toEqual({
    exitCode: 126,
    stdout: '',
    stderr: expect.stringMatching(/^\[brimlet-guardrail\] Blocked \(rm-rf-broad\): .* safety policy\.$/),
    timedOut: false,
    blocked: true,
  });
  const code = 'open("started", "w")\nimport os\nos.system("rm -rf ~")';
  expect(await shellCapability.runPython({ code })).toMatchObject({ exitCode: 126, blocked: true });
  expect(readdirSync(home)).not.toContain('started');
});
