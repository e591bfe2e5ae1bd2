/*
 * Checks that a named lock stays taken while any process holds its descriptor: a helper takes it
 * and hands the descriptor to a second program, then both are killed in turn.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { pathToFileURL } from 'node:url';
import { expect, test, vi } from 'vitest';
import { takeLock } from './process-lock.mjs';

const MODULE = pathToFileURL('stand-ins/process-lock.mjs').href;

test('a lock is free as soon as its process and the programs that it was handed to are gone, however they ended', async () => {
  const name = `a test of ${process.pid}`;
  const script = `
    import { spawn } from 'node:child_process';
    import { takeLock } from '${MODULE}';
    const { fd } = takeLock('${name}');
    const tool = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { stdio: ['ignore', 'ignore', 'ignore', fd] });
    console.log(tool.pid);
    setInterval(() => {}, 1000);`;
  const holder = spawn(process.execPath, ['--input-type=module', '-e', script]);
  const [tool] = await once(holder.stdout, 'data');
  expect(takeLock(name)).toBeUndefined();

  holder.kill('SIGKILL');
  await once(holder, 'exit');
  // The holder is gone, but its tool inherited the descriptor and keeps the lock taken.
  expect(takeLock(name)).toBeUndefined();

  process.kill(Number(tool), 'SIGKILL');
  // The kill only sends the signal, so the lock is tried until the tool has really ended.
  const lock = await vi.waitUntil(() => takeLock(name));
  expect(takeLock(name)).toBeUndefined();
  lock.release();
  takeLock(name)!.release();
});
