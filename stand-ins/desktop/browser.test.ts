/*
 * Starts real browsers in a temporary data folder and checks what happens around the profile's
 * lock: a browser left running, a lock that names a stranger, and a window ordered before the
 * browser is up. Browsers come from `start`, which lists them so that the cleanup can close them
 * before their folder goes.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { ensureBrowser } from '@/scripts/tools/browser.mjs';
import { Browser } from './browser';

// A browser starts slowly where many do.

let chromium: string;
let folder: string;
const started: Browser[] = [];

beforeAll(async () => {
  chromium = await ensureBrowser();
});
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'browser-'));
});
afterEach(async () => {
  // `splice(0)` empties the list as it hands it over, so no later test closes these again.
  await Promise.all(started.splice(0).map((browser) => browser.close()));
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

function start(program = chromium) {
  const onLost = vi.fn();
  const browser = new Browser({ program, folder, headless: true, switches: [], onLost });
  started.push(browser);
  return { browser, onLost };
}
const answers = ({ cdp }: Browser) => cdp.send('Browser.getVersion');

test('a browser that was left behind gives way to the next one', async () => {
  const left = start();
  await answers(left.browser);
  const next = start();
  await answers(next.browser);
  // `left` was never asked to close, so its end is reported as a loss.
  expect([left.onLost.mock.calls.length, next.onLost.mock.calls.length]).toEqual([1, 0]);
});

test.each([
  ['another computer', 'elsewhere-1'],
  // Were it ended, this test would end with it.
  ['a process that is no browser', `${hostname()}-${process.pid}`],
])('a lock that names %s keeps no browser from starting', async (_, holder) => {
  mkdirSync(join(folder, 'windows'));
  // The lock is a link whose target is only text, a host name and a process id: `elsewhere-1` is
  // process 1 on `elsewhere`.
  symlinkSync(holder, join(folder, 'windows/SingletonLock'));
  await answers(start().browser);
});

test('a window is opened by a browser that is there, however long that takes', async () => {
  const program = join(folder, 'slow');
  const seen = join(folder, 'seen');
  const lock = join(folder, 'windows/SingletonLock');
  writeFileSync(
    program,
    `#!/bin/sh
case "$*" in
  *--app=*) if [ -L '${lock}' ]; then echo taken; else echo free; fi > '${seen}' ;;
  *) sleep 1; exec '${chromium}' "$@" ;;
esac`,
  );
  chmodSync(program, 0o700);
  // Not awaited, because the script passes the order to no browser and the promise stays open.
  void start(program).browser.openAppWindow();
  // The shell creates the file before it writes the word, so an absent or empty one is tried
  // again.
  await vi.waitFor(() => expect(existsSync(seen) && readFileSync(seen, 'utf8')).toBe('taken\n'));
});
