/*
 * Tests opening files, applications and commands as on a Mac, whatever system runs them. A
 * temporary home holds small shell scripts named after Mac tools, which append their arguments to
 * one log, while the mocked desktop runtime records what was opened and asked. Home, `PATH` and
 * platform are set before the tested modules are imported, so that their top-level code already
 * meets them. Before each test the log and records are emptied and the owner's answer goes back to
 * no, so a test that needs consent sets `desktop.response` to 0. Files made in the home stay for
 * later tests.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { onPlatform } from '@/test/on-platform';
import { startsWhenOpened } from './program-files.pure';

const home = mkdtempSync(join(tmpdir(), 'brimlet-opening-'));
const bin = join(home, 'bin');
const calls = join(home, 'calls');
mkdirSync(bin);
process.env.HOME = home;
// Being first in the list, these scripts win over real tools of the same name; the rest stays for
// `sh`, `touch` and the like.
process.env.PATH = [bin, process.env.PATH].join(delimiter);
Object.defineProperty(process, 'platform', { value: 'darwin' });

/** A Mac's tool, noting how it was called. */
function tool(name: string, does = '') {
  // Each part ends with the byte 037 and each call with a line break, so spaces inside an argument
  // can't blur where it ends. `does` runs after the call is noted, and its output is what the
  // caller reads.
  writeFileSync(
    join(bin, name),
    `#!/bin/sh\nfor part in ${name} "$@"; do printf '%s\\037' "$part"; done >> '${calls}'\necho >> '${calls}'\n${does}`,
  );
  chmodSync(join(bin, name), 0o755);
}
/**
 * `open -a Preview` is stored as `open\x1f-a\x1fPreview\x1f\n` and comes back without the last
 * separator and line break.
 */
const called = () => (existsSync(calls) ? readFileSync(calls, 'utf8') : '').split('\x1f\n').filter(Boolean);

/**
 * Vitest lifts `vi.mock` above ordinary declarations, so the state its factory uses has to be
 * hoisted too.
 */
const desktop = vi.hoisted(() => ({ opened: [] as string[], asked: [] as string[], response: 1 }));
vi.mock('@/desktop/runtime', () => ({
  app: {
    getPath: () => join(process.env.HOME!, 'data'),
    getFileIcon: async () => ({ isEmpty: () => false, toDataURL: () => 'data:icon' }),
  },
  BrowserWindow: { getFocusedWindow: () => ({}) },
  dialog: {
    showMessageBox: async (_window: object, { message, detail }: Record<string, string>) => {
      desktop.asked.push(`${message} ${detail}`);
      return { response: desktop.response };
    },
  },
  shell: {
    openPath: async (path: string) => {
      desktop.opened.push(path);
      // The runtime reports a failure as text instead of throwing; an empty string means that it
      // opened.
      return path.endsWith('.xyz') ? 'No application knows it' : '';
    },
    showItemInFolder: (path: string) => desktop.opened.push(`shown ${path}`),
    openExternal: async (url: string) => desktop.opened.push(url),
  },
}));

/**
 * Imported only now: static imports would be evaluated before the home and platform above are set.
 */
const { openInApp } = await import('./open-in-app');
const { getResolvedMap, initAppResolver } = await import('./app-resolver');
const { defaultApplicationForFile } = await import('./default-application');

const report = join(home, 'report.pdf');
const installer = join(home, 'install.command');
for (const path of [report, installer, join(home, 'odd.xyz')]) writeFileSync(path, '');
// The name promises a document, but the link leads to the installer, so only a resolved path gives
// it away.
symlinkSync(installer, join(home, 'harmless.pdf'));

beforeEach(() => {
  writeFileSync(calls, '');
  // Fields are replaced on the same object because the mock holds on to it; the arrays themselves
  // are new for each test.
  Object.assign(desktop, { opened: [], asked: [], response: 1 });
  tool('open');
  tool('osascript');
});

// The same name can differ by system: `run.JS` starts on Windows, whatever its case, while
// `run.js` doesn't on a Mac. The executable bit counts for `server` there, but not for `notes` on
// Windows.
test.each([
  ['a.pdf', true, 'linux', false],
  ['Makefile', false, 'darwin', false],
  ['server', true, 'darwin', true],
  ['Evil.app', false, 'darwin', true],
  ['run.js', false, 'darwin', false],
  ['run.JS', false, 'win32', true],
  ['notes', true, 'win32', false],
] as const)('opening %s (executable: %s) on %s starts it: %s', (path, executable, platform, starts) => {
  expect(startsWhenOpened(path, executable, platform)).toBe(starts);
});

test('opens files, and starts a program only when its owner says so', async () => {
  const open = (location: string) => openInApp({ location, action_type: 'open_file' });
  await open('~/report.pdf');
  expect(desktop).toMatchObject({ opened: [report], asked: [] });
  await expect(open('~/odd.xyz')).rejects.toThrow('No application knows it');
  await expect(open('~/gone.pdf')).rejects.toThrow("can't find");
  // `odd.xyz` was noted although opening it failed, and would spoil the check for an empty list
  // below.
  desktop.opened.length = 0;
  await expect(open('~/harmless.pdf')).rejects.toThrow('install.command was not started');
  expect(desktop.opened).toEqual([]);
  desktop.response = 0;
  await open(`file://${installer}`);
  // Two questions by now: the refused one about the link and the accepted one about the installer
  // itself.
  expect(desktop).toMatchObject({ opened: [installer], asked: { length: 2 } });

  await openInApp({ location: '~/bin', action_type: 'open_folder' });
  await openInApp({ location: 'http://localhost:3000', action_type: 'open_url' });
  expect(desktop.opened.slice(1)).toEqual([`shown ${bin}`, 'http://localhost:3000']);
  await expect(openInApp({ location: 'ftp://x', action_type: 'open_browser' })).rejects.toThrow(
    'Invalid URL',
  );
  await expect(openInApp({ location: '/', action_type: 'melt' })).rejects.toThrow(
    'Unknown action_type: melt',
  );
});

test('runs a recorded command only when its owner says so, in exactly its folder', async () => {
  // Quotes, spaces and semicolons in the name show whether quoting holds: if it broke, `touch
  // owned` could run as a command.
  const folder = join(home, `it's; touch owned; "x"`);
  mkdirSync(folder);
  const run = (action_type: string, command?: string) =>
    openInApp({ location: folder, action_type, command });
  await expect(run('run_command')).rejects.toThrow('No command specified');
  await expect(run('run_command', 'touch made')).rejects.toThrow('The command was not run');
  // One question after two calls: the call without a command failed before anybody was asked.
  expect([desktop.asked.length, existsSync(join(folder, 'made'))]).toEqual([1, false]);

  desktop.response = 0;
  await run('run_command', 'touch made');
  expect(existsSync(join(folder, 'made'))).toBe(true);
  // The text on stderr is preferred to the sentence with exit code 3.
  await expect(run('run_command', 'echo no such thing >&2; exit 3')).rejects.toThrow('no such thing');

  // What the terminal is told to do, done by a shell.
  tool('osascript', `for line in "$@"; do :; done; cd '${home}'; sh -c "$line"`);
  // `second` must land in the folder as well, which shows that the whole command waits for `cd`.
  // The script starts in the home, where a stray `owned` would turn up.
  await run('open_terminal', 'touch first; touch second');
  expect([existsSync(join(folder, 'second')), existsSync(join(home, 'owned'))]).toEqual([true, false]);

  // Nobody is asked for what can't be done.
  const asked = desktop.asked.length;
  // The answer is still yes here, so it is the platform alone that stops this.
  const elsewhere = await onPlatform('win32', () => run('open_terminal', 'touch third').catch(String));
  expect([elsewhere, desktop.asked.length]).toEqual([expect.stringContaining('only on a Mac'), asked]);
});

test('knows which applications are installed, and opens things in them', async () => {
  for (const name of ['Visual Studio Code', 'Cursor', 'iTerm', 'Terminal', 'Preview']) {
    const contents = join(home, `Applications/${name}.app/Contents`);
    mkdirSync(join(contents, 'Resources'), { recursive: true });
    writeFileSync(join(contents, 'Info.plist'), '');
    writeFileSync(join(contents, 'Resources/Icon.icns'), '');
  }
  tool('plutil', `echo '{"CFBundleIconFile":"Icon"}'`);
  // The loop leaves the last argument in `$png`, the file to write, which then holds just the
  // letters `png`.
  tool('sips', 'for png in "$@"; do :; done; printf png > "$png"');
  await initAppResolver();
  const apps = getResolvedMap();
  // Where several applications fit a general key, one is preferred: Cursor over VS Code, and
  // iTerm2 over Terminal.
  expect(Object.entries(apps).map(([key, app]) => `${key}: ${app.displayLabel}`)).toEqual([
    'code_editor: Cursor',
    'cursor: Cursor',
    'vs-code: VS Code',
    'terminal: iTerm2',
    'iterm2: iTerm2',
    'image_viewer: Preview',
    'preview: Preview',
    'pdf_viewer: Preview',
  ]);
  // `cG5n` is base64 for `png`, the text that the `sips` script wrote.
  expect(apps.preview?.iconDataUrl).toBe('data:image/png;base64,cG5n');
  // Eight keys share four applications, and each icon is converted once.
  expect(called().filter((call) => call.startsWith('sips'))).toHaveLength(4);

  writeFileSync(calls, '');
  await openInApp({ location: report, action_type: 'open_file', app_type: 'pdf_viewer' });
  await openInApp({ location: 'Google Chrome', action_type: 'open_application' });
  expect(called()).toEqual([`open\x1f-a\x1fPreview\x1f${report}`, 'open\x1f-a\x1fGoogle Chrome']);
  // A terminal runs whatever it is given.
  const inTerminal = openInApp({ location: report, action_type: 'open_file', app_type: 'terminal' });
  await expect(inTerminal).rejects.toThrow('was not started');
});

test('names the application of a file type, asking once for each', async () => {
  // The name is blank on purpose: `Preview` then has to come from the path.
  tool('osascript', `echo '{"path":"/Applications/Preview.app","name":" "}'`);
  const preview = { name: 'Preview', iconDataUrl: 'data:icon' };
  expect(await defaultApplicationForFile(report)).toEqual(preview);
  // This file doesn't exist, and its ending differs in case, yet the first answer serves it
  // without a second call.
  expect(await defaultApplicationForFile('/other.PDF')).toEqual(preview);
  expect(called()).toHaveLength(1);
  tool('osascript', 'echo');
  expect(await defaultApplicationForFile('/notes')).toBeNull();
});
