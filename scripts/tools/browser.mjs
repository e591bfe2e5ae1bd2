/*
 * Finds a Chromium-like browser for the windows, and has the system's package manager install one
 * where none turns up. What DESKTOP_BROWSER names goes before the usual places, and if it can't be
 * run, nothing else is tried in its stead. After an installation the same search is made again,
 * and its result, not the installer's exit code, tells whether there is a browser now.
 */
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { Obstacle, run } from './run.mjs';

const PROGRAMS = {
  linux: [
    '/usr/lib/chromium/chromium',
    'chromium',
    'chromium-browser',
    'google-chrome-stable',
    'google-chrome',
    'microsoft-edge',
    'brave-browser',
  ],
  darwin: ['Chromium', 'Google Chrome', 'Microsoft Edge', 'Brave Browser'].map(
    (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
  ),
  win32: ['PROGRAMFILES', 'PROGRAMFILES(X86)', 'LOCALAPPDATA'].flatMap((variable) => {
    const folder = process.env[variable];
    const programs = ['Google\\Chrome\\Application\\chrome.exe', 'Microsoft\\Edge\\Application\\msedge.exe'];
    return folder ? programs.map((program) => join(folder, program)) : [];
  }),
};

/** Package managers that bring a Chromium, with what they need first. */
const INSTALLERS = [
  {
    command: 'apt-get',
    before: ['update', '-q'],
    args: ['install', '-y', '-q', '--no-install-recommends', 'chromium'],
  },
  { command: 'dnf', args: ['install', '-y', 'chromium'] },
  { command: 'pacman', args: ['-Sy', '--noconfirm', 'chromium'] },
  { command: 'apk', args: ['add', 'chromium'] },
  { command: 'zypper', args: ['--non-interactive', 'install', 'chromium'] },
];

/**
 * Answers the path itself instead of true, so that a list mapped through it yields its first
 * usable program with find(Boolean).
 */
function runnable(path) {
  try {
    accessSync(path, constants.X_OK);
    return path;
  } catch {
    return undefined;
  }
}

export function onPath(name) {
  if (name.includes('/') || name.includes('\\')) return runnable(name);
  // An empty entry in PATH would make join give the bare name, which is then looked for in the
  // current folder.
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean);
  return folders.map((folder) => runnable(join(folder, name))).find(Boolean);
}

/** The browser that shows the windows where Electron's program is missing. */
export function findBrowser() {
  const named = process.env.DESKTOP_BROWSER;
  if (named) return onPath(named);
  return (PROGRAMS[process.platform] ?? PROGRAMS.linux).map(onPath).find(Boolean);
}

/** Finds a browser, or installs one where this machine lets us. */
export async function ensureBrowser() {
  const found = findBrowser();
  if (found) return found;
  if (process.env.DESKTOP_BROWSER) {
    throw new Obstacle(
      `DESKTOP_BROWSER names ${process.env.DESKTOP_BROWSER}, which can't be run. Name a Chromium or leave it out.`,
    );
  }
  const installer = INSTALLERS.find(({ command }) => onPath(command));
  // The prefix for the command: none for root, sudo where a terminal can ask for the password, and
  // undefined where neither will do. The empty list counts as true in the condition below, so root
  // gets through.
  const asRoot = process.getuid?.() === 0 ? [] : onPath('sudo') && process.stdin.isTTY ? ['sudo'] : undefined;
  if (installer && asRoot) {
    const { command, before, args } = installer;
    console.log(`Installing Chromium with ${command}. It shows Brimlet's windows on this machine.`);
    if (before) await inItsTurn([...asRoot, command, ...before]);
    await inItsTurn([...asRoot, command, ...args]);
    const installed = findBrowser();
    if (installed) return installed;
  }
  throw new Obstacle(
    'Brimlet needs a browser to show its windows. Install Chromium or Google Chrome, then run the same command again.',
  );
}

/** Another program may be installing something, as a new Ubuntu does in its first minutes. Then this one is run again. */
export async function inItsTurn([command, ...args], pauseMs = 3_000) {
  // The lock is recognised by apt's English words, so LC_ALL asks for untranslated messages.
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive', LC_ALL: 'C' };
  let isTold = false;
  for (;;) {
    const { output } = await run(command, args, { env, hidesErrors: true });
    // Only a held lock leads to another round. Success and other failures both end here with their
    // output shown, and the caller has to look for the browser itself.
    if (!output.includes('Could not get lock')) return void process.stderr.write(output);
    if (!isTold)
      console.log('Waiting for another program that installs packages just now. It may take some minutes.');
    isTold = true;
    await sleep(pauseMs);
  }
}
