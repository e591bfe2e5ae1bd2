/*
 * Puts a script named `npx`, which prints its arguments, first on the PATH, so the test sees the
 * command line that `runNpx` builds without npm or a network being asked.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { runNpx } from './npx';

const bin = mkdtempSync(join(tmpdir(), 'npx-'));
writeFileSync(join(bin, 'npx'), '#!/bin/sh\necho "$@"\n');
chmodSync(join(bin, 'npx'), 0o755);
afterAll(() => rmSync(bin, { recursive: true }));

test('runs only what is installed, unless it may fetch the package', async () => {
  const env = { PATH: `${bin}:${process.env.PATH}` };
  expect((await runNpx(['eve', 'eval'], { env })).stdout).toBe('--no-install eve eval\n');
  expect((await runNpx(['skills', 'add'], { env, fetch: true })).stdout).toBe('skills add\n');
});
