/*
 * Checks how agents join, leave and restart a browser that is already running, with a real
 * Chromium dressed up as a Mac application. Small shell scripts take the place of the app, ps and
 * osascript, and they find the browser through a shared pid file. The second test carries on with
 * the browser of the first and takes away its debugging port file.
 */
import { spawn } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { processAlive } from '@/system/child-registry';
import { browser } from '.';
import { listChromiumExecutables } from './chromium-browsers';

/**
 * Hoisted because vi.mock is moved above the imports and its factory needs this function. By
 * default it answers 0, which means no.
 */
const showBox = vi.hoisted(() => vi.fn(async (_box: { message: string }) => 0));
vi.mock('@/bridge/capabilities/platform/desktop-services', () => ({ showBox }));

/** A Mac with an open browser, played by what is installed here. */
const folder = mkdtempSync(join(tmpdir(), 'owners-browser-'));
/**
 * The spaces in the name test that a profile path is read whole from a command line.
 */
const profile = join(folder, 'profile of mine');
const app = join(folder, 'Chromium.app/Contents/MacOS/Chromium');
const pidFile = join(folder, 'pid');
/**
 * Read anew for each call, since a restarted browser writes another pid.
 */
const pid = () => Number(readFileSync(pidFile, 'utf8'));
const program = (path: string, script: string) => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, `#!/bin/sh\n${script}\n`);
  chmodSync(path, 0o755);
};

beforeAll(async () => {
  const [{ executablePath = '' } = {}] = listChromiumExecutables();
  const sandbox = process.getuid?.() === 0 ? '--no-sandbox' : '';
  // exec keeps the shell's pid, so the number written just before is the browser's own. "$@"
  // passes on the arguments of each start, such as the debugging port.
  program(
    app,
    `echo $$ > '${pidFile}'; exec '${executablePath}' --headless --no-first-run --disable-background-networking ${sandbox} '--user-data-dir=${profile}' "$@" 'data:text/html,<title>Mine</title>'`,
  );
  // The cat runs when the fake ps does, not here, so the row follows a restart.
  const row = `me $(cat '${pidFile}') 0.0 0.1 1 1 ?? S 9:00AM 0:01 ${app}`;
  // Prints nothing once the process is gone. The helper's row comes first, so taking the first
  // match by path would pick the wrong one.
  program(
    join(folder, 'bin/ps'),
    `kill -0 $(cat '${pidFile}') && echo "${row} Helper --type=gpu\n${row} --user-data-dir=${profile} --flag"`,
  );
  // Ends the browser whatever script it is given.
  program(join(folder, 'bin/osascript'), `kill $(cat '${pidFile}')`);
  // The folder goes in front, so that the fake programs are found before the system's.
  vi.stubEnv('PATH', `${join(folder, 'bin')}:${process.env.PATH}`);
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  // As when its owner has allowed it in the settings.
  spawn(app, ['--remote-debugging-port=0'], { stdio: 'ignore', detached: true });
  // Chromium writes this file when its debugging port is open, and with port 0 the file tells
  // which port it got.
  await vi.waitUntil(() => existsSync(join(profile, 'DevToolsActivePort')));
});
afterAll(async () => {
  await call('closeBrowser');
  vi.restoreAllMocks();
  // With its helpers, which would go on writing.
  process.kill(-pid(), 'SIGKILL');
  await vi.waitFor(() => rmSync(folder, { recursive: true }));
});

// biome-ignore lint/suspicious/noExplicitAny: answers of every shape.
const call = (method: keyof typeof browser, params = {}): Promise<any> => browser[method](params);
/**
 * The line break is deliberate: the owner's message must show the reason on one line.
 */
const attach = () => call('attachToExistingBrowser', { reason: 'Pay\nthe bill' });
const titles = async () => (await call('listTabs')).tabs.map(({ title }: { title: string }) => title);

test("agents join the owner's browser without touching their tabs, and leave it running", async () => {
  expect((await attach()).success).toBe(true);
  await call('open', { url: 'data:text/html,<title>Agent</title>' });
  expect(await titles()).toEqual(['Mine', 'Agent']);
  await expect(call('closeTab', { index: 0 })).rejects.toThrow("the owner's own");
  // The one question was about closing the owner's tab; joining and opening a page asked nothing.
  expect(showBox).toHaveBeenCalledOnce();
  await call('closeTab', { index: 1 });
  expect(await titles()).toEqual(['Mine']);
  await call('closeBrowser');
  expect((await attach()).tabs).toMatchObject([{ title: 'Mine' }]);
});

test('a browser that lets nobody in is started again only when its owner agrees', async () => {
  // The browser keeps running, but nothing tells its port any more, so it looks like one that
  // can't be joined.
  rmSync(join(profile, 'DevToolsActivePort'));
  const before = pid();
  // Forgets the question of the first test, so that the first recorded call is this test's own.
  showBox.mockClear();
  expect(await attach()).toMatchObject({ success: false, reason: 'User cancelled browser restart' });
  expect(showBox.mock.calls[0]![0].message).toContain('Reason: "Pay the bill"\n\nThis will restart Chromium');
  expect(processAlive(before)).toBe(true);

  showBox.mockResolvedValue(1);
  expect(await attach()).toMatchObject({ success: true, browser: 'Chromium' });
  // The old process has to be gone: success alone wouldn't show that the browser was restarted.
  expect(processAlive(before)).toBe(false);
  expect(await titles()).toContain('Mine');
});
