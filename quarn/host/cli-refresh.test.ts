/*
 * Runs the installer's refresh against a throwaway home folder, with a fake `npm` first on the
 * path. One test checks that a mere refresh leaves an untouched home untouched, the other how
 * often a failing registry is asked.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ensureCliInstalled, refreshNpmCli } from './cli-refresh';

let home: string;
/**
 * The mode makes every placed file executable, which the fake `npm` needs to run.
 */
const place = (path: string, text: string) => {
  mkdirSync(dirname(join(home, path)), { recursive: true });
  writeFileSync(join(home, path), text, { mode: 0o755 });
};

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'cli-'));
  vi.stubEnv('HOME', home);
  vi.stubEnv('SHELL', '/bin/sh');
  // The fake folder goes in front, so its `npm` is found before a real one.
  vi.stubEnv('PATH', `${home}/fake:${process.env.PATH}`);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(home, { recursive: true, force: true });
});

test('a start before anyone signed in writes nothing', async () => {
  expect(await ensureCliInstalled({ refreshOnly: true })).toEqual({ installed: false, firstInstall: true });
  expect(existsSync(join(home, '.brimlet'))).toBe(false);
});

test('a registry that is down is asked once in six hours and leaves the present tool in place', async () => {
  vi.stubEnv('BRIMLET_CLI_PACKAGE', 'some-tool');
  vi.stubEnv('BRIMLET_CLI_REGISTRY', 'http://localhost:1');
  // Adds a line to `asked` on each run and then fails, so counting lines counts the calls.
  place('fake/npm', `#!/bin/sh\necho asked >> "${home}/asked"\necho offline >&2\nexit 1\n`);
  const tool = '.brimlet/cli-npm/node_modules/some-tool';
  for (const file of ['dist/index.js', 'skills/brimlet/SKILL.md', 'AGENTS.md']) place(`${tool}/${file}`, '');
  place(`${tool}/package.json`, '{"version":"1.2.3"}');
  const asked = () => readFileSync(join(home, 'asked'), 'utf8').trim().split('\n').length;

  await refreshNpmCli();
  // The first call left its stamp although it failed, so this one isn't due; `force` below skips
  // that check.
  await refreshNpmCli();
  expect(asked()).toBe(1);
  await refreshNpmCli({ force: true });
  expect(asked()).toBe(2);
  expect(vi.mocked(console.warn).mock.calls[0]?.[0]).toMatch(
    /^\[Brimlet Code\] Keeping brimlet CLI 1\.2\.3 — update check failed: .*offline/,
  );
});
