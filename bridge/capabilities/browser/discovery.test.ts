/*
 * Tests how browsers, their processes and their profiles are found, without needing one installed.
 * Process lists and system settings are given as made-up text to the functions that parse them,
 * while programs, profiles and leftovers are files below a temporary `home`. `HOME` points there
 * for the whole run, and each test that needs files writes them to a subfolder of its own.
 */
import { spawnSync } from 'node:child_process';
import { chmodSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';
import {
  listChromiumBrowsers,
  listChromiumExecutables,
  pickChromiumForAutomation,
} from './chromium-browsers';
import { openChromiumExtensionsPage, openInChromium } from './open-in-chromium';
import {
  findRunningBrowser,
  leftoversOf,
  matchBrowserSignature,
  readMacHandlers,
  readPsLines,
  readWindowsProcesses,
} from './process-list.pure';
import { detectActiveChromiumProfile, listChromiumProfiles, removeAbandonedProfiles } from './profiles';

const home = mkdtempSync(join(tmpdir(), 'browsers-'));
// On macOS and Linux `homedir()` reads `HOME` when it is called, and the code asks for it inside
// its functions, so setting it after the imports is early enough.
vi.stubEnv('HOME', home);
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});
const file = (path: string, content = '') => {
  mkdirSync(dirname(join(home, path)), { recursive: true });
  writeFileSync(join(home, path), content);
};

const CHROME = '/Applications/Google Chrome.app/Contents';
const HELPER = `${CHROME}/Frameworks/Google Chrome Helper.app/Contents/MacOS/Google Chrome Helper --type=gpu`;
/**
 * Prints commands the way `ps aux` does, heading included. The process id is the place in the
 * arguments, counted from 1, which is what the expected ids below refer to.
 */
const ps = (...commands: string[]) =>
  readPsLines(
    ['USER PID %CPU %MEM VSZ RSS TT STAT STARTED TIME COMMAND']
      .concat(commands.map((command, i) => `ada  ${i + 1}  0.0  0.1 9 9 ??  S  9:00AM  0:01.00 ${command}`))
      .join('\n'),
  );

test("finds the owner's browser, not its helpers nor one that a program has started for itself", () => {
  const own = `${CHROME}/MacOS/Google Chrome`;
  // `ps` prints no quotes, so a folder with a space in its name ends only where the next ` --`
  // begins.
  const withData = `${own} --user-data-dir=/tmp/my data --remote-debugging-port=9333`;
  // None of the three is the owner's browser: a helper with `--type`, an editor that merely has
  // the browser's path as an argument, and a browser that a program steers through a pipe.
  expect(findRunningBrowser(ps(HELPER, `/usr/bin/vim ${own}`, `${own} --remote-debugging-pipe`))).toBe(
    undefined,
  );
  const brave = '/Applications/Brave Browser.app/Contents/MacOS/Brave Browser';
  expect(findRunningBrowser(ps(brave, HELPER, withData))).toEqual({
    pid: 3,
    name: 'Google Chrome',
    executablePath: own,
    userDataDir: '/tmp/my data',
    debugPort: 9333,
  });
  // The filter decides over the choice made without it, and the case of its letters doesn't
  // matter.
  expect(findRunningBrowser(ps(withData, brave), 'BRAVE')).toMatchObject({ pid: 2, executablePath: brave });

  // Quitting one ends nothing of another that works on other data.
  const running = findRunningBrowser(ps(own))!;
  // 1 is the browser and 2 its helper. 3 is the same program with a data folder of its own, and 4
  // only mentions the path.
  expect(leftoversOf(ps(own, HELPER, withData, `vim ${own}`), running)).toEqual([1, 2]);

  const path = 'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe';
  // The first process has no path, as Windows reports for some, and must be passed over without an
  // error. The second quotes its program, as it must with a space in the path.
  const windows = (args: string) =>
    readWindowsProcesses([
      { ProcessId: 4, ExecutablePath: null, CommandLine: 'x' },
      { ProcessId: 5, ExecutablePath: path, CommandLine: `"${path}" ${args}` },
    ]);
  expect(findRunningBrowser(windows('--type=renderer'))).toBe(undefined);
  // Within quotes, neither the comma nor the space ends the folder's name.
  expect(findRunningBrowser(windows('--user-data-dir="D:\\a, b" --x'))).toMatchObject({
    pid: 5,
    executablePath: path,
    userDataDir: 'D:\\a, b',
  });
});

test("knows the owner's default browser by what opens web links", () => {
  // Imitates what `defaults read` prints. The nested block has a `LSHandlerRoleAll` of its own,
  // with `-`, ahead of the one that counts, so taking the first match would be wrong.
  const handler = (scheme: string, role: string) => `{
        LSHandlerPreferredVersions =         {
            LSHandlerRoleAll = "-";
        };
        LSHandlerRoleAll = ${role};
        LSHandlerURLScheme = ${scheme};
    }`;
  // The entry for mail comes first and names another browser; only the one for `https` may decide.
  const printed = `(${handler('mailto', '"com.google.chrome"')},${handler('https', '"com.brave.browser"')})`;
  expect(readMacHandlers(printed)).toEqual({ engine: 'chromium', browserId: 'brave' });
  expect(readMacHandlers(handler('https', '"com.apple.safari"'))).toEqual({ engine: 'webkit' });
  expect(matchBrowserSignature('MSEdgeHTM')).toEqual({ engine: 'chromium', browserId: 'edge' });
  // Canary's id begins with that of Chrome itself, so the longer one has to win.
  expect(matchBrowserSignature('com.google.Chrome.canary')?.browserId).toBe('chrome-canary');
});

// Three kinds of bundle: Brave's program is named like its bundle, Vivaldi's isn't and is found as
// the first file in `Contents/MacOS`, and Chrome has no such folder, so it can't be started.
test('starts the preferred browser if it is there to be started, else the first that is', () => {
  file('Applications/Brave Browser.app/Contents/MacOS/Brave Browser');
  file('Applications/Vivaldi.app/Contents/MacOS/vivaldi-bin');
  file('Applications/Google Chrome.app/Contents/Info.plist');
  // The search also covers `/Applications`, where a Mac that runs this test may have browsers of
  // its own.
  const installed = listChromiumExecutables('darwin').filter(({ executablePath }) =>
    executablePath.startsWith(home),
  );
  expect(installed.map(({ id }) => id)).toEqual(['brave', 'vivaldi']);
  const path = join(home, 'Applications/Vivaldi.app/Contents/MacOS/vivaldi-bin');
  expect(pickChromiumForAutomation('vivaldi', installed)?.executablePath).toBe(path);
  // Chrome was left out above, so the first of the list takes its place: Brave, which ranks before
  // Vivaldi.
  expect(pickChromiumForAutomation('chrome', installed)?.id).toBe('brave');
  expect(pickChromiumForAutomation('chrome', [])).toBe(undefined);
  // One that can't be started by its program may still open a page.
  expect(listChromiumBrowsers('darwin')[0]?.opener).toEqual(['open', '-a', 'Google Chrome']);
});

test.runIf(process.platform === 'linux')(
  'opens pages, and nothing else, in the browser that is named',
  async () => {
    // Stands in for the browser and writes down its arguments, one line for each start.
    file('bin/brave', `#!/bin/sh\necho "$@" >> ${home}/opened\n`);
    chmodSync(join(home, 'bin/brave'), 0o755);
    const { PATH } = process.env;
    // Puts back `PATH` alone; undoing all stubs would also take `HOME` from the tests that follow.
    onTestFinished(() => void vi.stubEnv('PATH', PATH));
    // With this folder alone, no browser of the computer can be found. The script still runs, as
    // it names its shell by a full path and `echo` is built into that.
    vi.stubEnv('PATH', join(home, 'bin'));
    const opened = () => readFileSync(join(home, 'opened'), 'utf8');
    // The `&` and `$HOME` must arrive unchanged, which they wouldn't if a shell read the address.
    // The call returns before the script has written, and reading a file that isn't there yet just
    // makes `waitFor` try again.
    expect(openInChromium('brave', 'https://example.com/?a=1&b=$HOME')).toBe(true);
    await vi.waitFor(() => expect(opened()).toBe('https://example.com/?a=1&b=$HOME\n'));
    // A local file, a page of the browser's own, and text that the browser would take for a
    // switch.
    for (const url of ['file:///etc/hosts', 'brave://settings', '--load-extension=/tmp/x']) {
      expect(openInChromium('brave', url)).toBe(false);
    }
    expect(openInChromium('chrome', 'https://example.com')).toBe(false);
    expect(openChromiumExtensionsPage()).toBe(true);
    await vi.waitFor(() => expect(opened()).toMatch(/\nbrave:\/\/extensions\n$/));
  },
);

test('takes the profile in use, and lists those of people', async () => {
  const preferences = { profile: { name: 'Work' }, account_info: [{ email: 'ada@example.com' }] };
  file('data/Profile 1/Preferences', JSON.stringify(preferences));
  file('data/Default/Preferences', '{"account_info":[]}');
  // These look like profiles but belong to no person: `Profile` lacks a number, and the other two
  // are the browser's own.
  for (const name of ['Profile', 'System Profile', 'Guest Profile']) file(`data/${name}/Preferences`);
  const profiles = await listChromiumProfiles('~/data');
  expect(profiles).toHaveLength(2);
  expect(profiles).toContainEqual({
    directory: 'Profile 1',
    name: 'Work',
    email: 'ada@example.com',
    shortcutName: null,
  });
  expect(profiles).toContainEqual({ directory: 'Default', name: null, email: null, shortcutName: null });

  const inUse = () => detectActiveChromiumProfile(join(home, 'data'));
  // There is no `Local State` yet, so `Default` is the answer.
  expect(await inUse()).toBe('Default');
  // `Profile 9` is both the last used and the latest active but has no folder, so it can't be
  // taken. Of the other two, `Profile 1` was active later, 2 against 1.
  const known = {
    Default: { active_time: 1 },
    'Profile 1': { active_time: 2 },
    'Profile 9': { active_time: 3 },
  };
  file('data/Local State', JSON.stringify({ profile: { last_used: 'Profile 9', info_cache: known } }));
  expect(await inUse()).toBe('Profile 1');
});

test('removes copied sign-ins of an app that was killed, not those of one that runs', async () => {
  vi.stubEnv('TMPDIR', join(home, 'tmp'));
  // `spawnSync` returns once the program has ended, so this id belongs to a process that is gone.
  const ended = spawnSync('true').pid;
  const copy = (pid: number) => `brimlet-browser-profile-${pid}-abc`;
  // One copy of an ended process, one of this running one, and a folder that is no copy: only the
  // first may go.
  for (const name of [copy(ended), copy(process.pid), 'other']) file(`tmp/${name}/Default/Cookies`);
  await removeAbandonedProfiles();
  expect(readdirSync(join(home, 'tmp')).sort()).toEqual([copy(process.pid), 'other']);
});
