import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { ensureLoginShellPath } from '@/quarn/cli/agent-path';
import { onPlatform } from '@/test/on-platform';
import { ensureDependencies, missingProgram } from './dev-installs';
import { systemPython, systemRuntimeEnv } from './project-runtime';

const home = mkdtempSync(join(tmpdir(), 'dev-installs-'));
beforeAll(() => void vi.stubEnv('HOME', home));
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

test('an install that was broken off is done again, and one that ended is not', async () => {
  const cwd = mkdtempSync(join(home, 'app-'));
  const manifest = (scripts: Record<string, string>) =>
    writeFileSync(join(cwd, 'package.json'), JSON.stringify({ name: 'shop', scripts }));
  // `node_modules` appears at once while the script lingers for a minute, so the abort lands in
  // the middle of an install.
  manifest({ preinstall: `node -e "fs.mkdirSync('node_modules'); setTimeout(() => {}, 60000)"` });
  const stop = new AbortController();
  const first = ensureDependencies(cwd, { signal: stop.signal });
  await vi.waitUntil(() => existsSync(join(cwd, 'node_modules')));
  stop.abort();
  expect(await first).toMatchObject({ ran: true, ok: false });

  // The folder from the aborted run is still there, so `ran: true` shows that its existence alone
  // doesn't count as installed.
  manifest({});
  expect(await ensureDependencies(cwd)).toMatchObject({ ran: true, ok: true });
  expect(await ensureDependencies(cwd)).toEqual({ ran: false, ok: true });
});

test('what was missing is found once its owner has installed it, also where only new terminals look', async () => {
  const cwd = mkdtempSync(join(home, 'app-'));
  writeFileSync(join(cwd, 'package.json'), '{}');
  writeFileSync(join(cwd, 'bun.lockb'), '');
  const { missingRuntime, tool } = await ensureDependencies(cwd);
  expect(missingProgram(missingRuntime!, tool).name).toBe('bun');
  // As whoever looks for agents does in between.
  await ensureLoginShellPath();
  // It does nothing and exits with 0, which `runInstall` takes for a successful install.
  writeFileSync(join(cwd, 'bun'), '#!/bin/sh\n', { mode: 0o755 });
  // The loop leaves the last argument in `line`, which is then run with the app's folder on the
  // PATH.
  const shell = `#!/bin/sh\nfor line; do :; done\nPATH="$PATH:${cwd}"\neval "$line"\n`;
  writeFileSync(join(cwd, 'shell'), shell, { mode: 0o755 });
  // Set only now, so the first try still misses bun and the retry after `askLoginShell` has to
  // find it.
  vi.stubEnv('SHELL', join(cwd, 'shell'));
  expect(await ensureDependencies(cwd)).toMatchObject({ ran: true, ok: true });
});

const STORE = 'C:\\Users\\ann\\AppData\\Local\\Microsoft\\WindowsApps\\python.exe';
test.each([
  ['put on the PATH', { python: 'C:\\Python314\\python.exe', py: 'C:\\Windows\\py.exe' }, 'python'],
  ['installed as its installer offers it', { python: STORE, py: 'C:\\Windows\\py.exe' }, 'py'],
  ['taken from the store', { python: STORE }, 'python'],
])('on Windows, a Python is found that was %s', (_how, files: Record<string, string>, name) => {
  // A name absent from `files` gives undefined, as for a program that isn't found: with only the
  // store's `python`, `py` is no alternative.
  expect(systemPython('win32', (wanted) => files[wanted])).toBe(name);
});

test('on Windows an app is told where the system is, whatever the letters of that name, and no keys', async () => {
  vi.stubEnv('SYSTEMROOT', 'C:\\Windows');
  vi.stubEnv('BRIMLET_KEY', 'secret');
  const env = await onPlatform('win32', systemRuntimeEnv);
  expect(env).toMatchObject({ SYSTEMROOT: 'C:\\Windows' });
  expect(env).not.toHaveProperty('BRIMLET_KEY');
});
