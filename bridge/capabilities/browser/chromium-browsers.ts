import { existsSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, posix, win32 } from 'node:path';
import type { DetectedBrowser } from '@/common/records/desktop-configuration';

/** A browser that agents can be given: only those built on Chromium take the commands that drive one. */
export interface ChromiumBrowser {
  id: string;
  name: string;
  executablePath: string;
}

interface Entry {
  id: string;
  name: string;
  /** Where it is: the name of its bundle, its paths below a folder for programs, or its commands. */
  places: string[];
}

const entry = (id: string, name: string, ...places: string[]): Entry => ({ id, name, places });

/** The most preferred first. */
const MAC_APPS = [
  entry('chrome', 'Google Chrome', 'Google Chrome.app'),
  entry('edge', 'Microsoft Edge', 'Microsoft Edge.app'),
  entry('brave', 'Brave', 'Brave Browser.app'),
  entry('arc', 'Arc', 'Arc.app'),
  entry('vivaldi', 'Vivaldi', 'Vivaldi.app'),
  entry('opera', 'Opera', 'Opera.app'),
  entry('chromium', 'Chromium', 'Chromium.app'),
  entry('chrome-canary', 'Chrome Canary', 'Google Chrome Canary.app'),
];

const WIN_APPS = [
  entry('chrome', 'Google Chrome', 'Google\\Chrome\\Application\\chrome.exe'),
  entry('edge', 'Microsoft Edge', 'Microsoft\\Edge\\Application\\msedge.exe'),
  entry('brave', 'Brave', 'BraveSoftware\\Brave-Browser\\Application\\brave.exe'),
  entry('vivaldi', 'Vivaldi', 'Vivaldi\\Application\\vivaldi.exe'),
  // It mostly lies among the programs of one user.
  entry('opera', 'Opera', 'Programs\\Opera\\opera.exe', 'Opera\\opera.exe', 'Opera\\launcher.exe'),
];

const LINUX_APPS = [
  entry('chrome', 'Google Chrome', 'google-chrome', 'google-chrome-stable'),
  entry('chromium', 'Chromium', 'chromium', 'chromium-browser'),
  entry('edge', 'Microsoft Edge', 'microsoft-edge', 'microsoft-edge-stable'),
  entry('brave', 'Brave', 'brave-browser', 'brave'),
  entry('vivaldi', 'Vivaldi', 'vivaldi-stable', 'vivaldi'),
  entry('opera', 'Opera', 'opera'),
];

/** The browsers of this computer that can be started, the most preferred first. */
export function listChromiumExecutables(platform = process.platform): ChromiumBrowser[] {
  const [apps, find] =
    platform === 'darwin'
      ? ([MAC_APPS, inBundle] as const)
      : platform === 'win32'
        ? ([WIN_APPS, belowPrograms] as const)
        : ([LINUX_APPS, onPath] as const);
  return apps.flatMap(({ id, name, places }) => {
    const executablePath = firstOf(places, find);
    return executablePath ? [{ id, name, executablePath }] : [];
  });
}

export interface InstalledBrowser {
  id: string;
  name: string;
  /** The program that opens an address in it, and what comes before the address. */
  opener: [program: string, ...args: string[]];
}

/** The browsers of this computer, the most preferred first, also those that agents couldn't start. */
export const listChromiumBrowsers = (platform = process.platform): InstalledBrowser[] =>
  platform === 'darwin'
    ? MAC_APPS.flatMap(({ id, name, places: [bundle = ''] }) =>
        folderOf(bundle) ? [{ id, name, opener: ['open', '-a', bundle.slice(0, -'.app'.length)] }] : [],
      )
    : listChromiumExecutables(platform).map(({ id, name, executablePath }) => ({
        id,
        name,
        opener: [executablePath],
      }));

/** `preferredId` is the owner's default browser; when it can't be driven, the first that can will do. */
export const pickChromiumForAutomation = (
  preferredId: string | undefined,
  installed = listChromiumExecutables(),
): ChromiumBrowser | undefined => installed.find(({ id }) => id === preferredId) ?? installed[0];

function firstOf<T, R>(all: readonly T[], find: (each: T) => R | undefined): R | undefined {
  for (const each of all) {
    const found = find(each);
    if (found !== undefined) return found;
  }
  return undefined;
}

const existing = (path: string) => (existsSync(path) ? path : undefined);

const folderOf = (bundle: string) =>
  firstOf(['/Applications', join(homedir(), 'Applications')], (root) => existing(join(root, bundle)));

function inBundle(bundle: string): string | undefined {
  const folder = folderOf(bundle);
  if (!folder) return undefined;
  const programs = join(folder, 'Contents/MacOS');
  const own = existing(join(programs, bundle.slice(0, -'.app'.length)));
  if (own) return own;
  try {
    const [first] = readdirSync(programs);
    return first && join(programs, first);
  } catch {
    return undefined;
  }
}

function belowPrograms(path: string): string | undefined {
  const { ProgramFiles, 'ProgramFiles(x86)': ProgramFilesX86, LOCALAPPDATA } = process.env;
  return firstOf([ProgramFiles, ProgramFilesX86, LOCALAPPDATA], (root) =>
    root ? existing(win32.join(root, path)) : undefined,
  );
}

const onPath = (command: string) =>
  firstOf((process.env.PATH ?? '').split(':').filter(Boolean), (folder) =>
    existing(posix.join(folder, command)),
  );

/** Where browsers keep what their user is signed in to, below the folder that the system has for it. */
const DATA_FOLDERS: Readonly<Record<string, readonly [mac: string, windows: string, linux: string]>> = {
  chrome: ['Google/Chrome', 'Google\\Chrome\\User Data', 'google-chrome'],
  chromium: ['Chromium', 'Chromium\\User Data', 'chromium'],
  edge: ['Microsoft Edge', 'Microsoft\\Edge\\User Data', 'microsoft-edge'],
  brave: [
    'BraveSoftware/Brave-Browser',
    'BraveSoftware\\Brave-Browser\\User Data',
    'BraveSoftware/Brave-Browser',
  ],
  vivaldi: ['Vivaldi', 'Vivaldi\\User Data', 'vivaldi'],
};

/** The browsers of this computer, each with its owner's data where that is. */
export function detectBrowsers(platform = process.platform): DetectedBrowser[] {
  const [root, place] = {
    darwin: [join(homedir(), 'Library/Application Support'), 0] as const,
    win32: [process.env.LOCALAPPDATA ?? homedir(), 1] as const,
  }[platform as string] ?? [process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 2];
  return listChromiumExecutables(platform).map(({ id, name, executablePath }) => {
    const data = DATA_FOLDERS[id]?.[place];
    const userDataDirectory = data && existing(join(root, data));
    return { type: id, name, executablePath, ...(userDataDirectory && { userDataDirectory }) };
  });
}
