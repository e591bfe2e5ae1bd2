import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { loginShellPath } from './login-shell';

const home = mkdtempSync(join(tmpdir(), 'shell-'));
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

test('reads the PATH that start-up files make, whatever else they print', async () => {
  writeFileSync(join(home, '.profile'), 'echo Welcome\nPATH="$HOME/my tools:/usr/bin:/bin"\necho done\n');
  vi.stubEnv('HOME', home);
  vi.stubEnv('SHELL', '/bin/sh');
  expect(await loginShellPath()).toBe(`${home}/my tools:/usr/bin:/bin`);
});
