import { existsSync, rmSync, statSync } from 'node:fs';
import { copyFile, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { resolvePath } from '@/bridge/bridge-security';
import { requiredText } from '@/bridge/capabilities/params.pure';
import type { BrowserProfile } from '@/common/channels/desktop';
import { parseRecord, recordOf, textOf } from '@/common/daemon/json.pure';
import { processAlive } from '@/system/child-registry';
import { isInside } from '@/system/safe-path';

/**
 * Agents are signed in where the owner is, without disturbing the browser that the owner works in: what a sign-in needs
 * is copied to a folder of its own, which is as secret as the original and goes as soon as its browser has ended.
 */

/** With the key that the cookies and sign-ins are encrypted with. */
const CHROMIUM_TOP_LEVEL_FILES = ['Local State'];
const CHROMIUM_PROFILE_FILES = [
  'Cookies',
  'Network/Cookies',
  'Login Data',
  'Login Data For Account',
  'Preferences',
  'Secure Preferences',
];
/** A database keeps its newest rows beside itself while its browser runs. */
const COMPANIONS = ['', '-journal', '-wal', '-shm'];
const FIREFOX_PROFILE_FILES = [
  'cookies.sqlite',
  'cookies.sqlite-wal',
  'cookies.sqlite-shm',
  'logins.json',
  'key4.db',
  'cert9.db',
  'prefs.js',
];

/** Whichever profile was copied, a copy has this one alone. */
export const COPIED_PROFILE = 'Default';

const PREFIX = 'brimlet-browser-profile-';
const tempProfileDirs = new Set<string>();
let cleansAtExit = false;

/** A new, empty folder that only this user can open. */
export async function makeTempProfile(): Promise<string> {
  if (!cleansAtExit) process.once('exit', removeAtOnce);
  cleansAtExit = true;
  // The number tells a later start of the app whose folder this was.
  const folder = await mkdtemp(join(tmpdir(), `${PREFIX}${process.pid}-`));
  tempProfileDirs.add(folder);
  return folder;
}

/** Removes those of browsers that have ended. One that is just ending may write again, so all are kept in mind. */
export async function cleanupTempProfileDirs(): Promise<void> {
  for (const folder of [...tempProfileDirs].filter((path) => existsSync(path))) {
    if (await removeFolder(folder)) console.log(`[browser] Cleaned up temp profile: ${folder}`);
  }
}

const removeFolder = (folder: string) =>
  rm(folder, { recursive: true, force: true, maxRetries: 5 }).then(
    () => true,
    () => false,
  );

function removeAtOnce(): void {
  for (const folder of tempProfileDirs) {
    try {
      rmSync(folder, { recursive: true, force: true });
    } catch {
      // The next start of the app tries again.
    }
  }
}

/** Removes what an app that was killed has left behind. */
export async function removeAbandonedProfiles(): Promise<void> {
  for (const name of await readdir(tmpdir()).catch(() => [])) {
    const owner = name.startsWith(PREFIX) && Number.parseInt(name.slice(PREFIX.length), 10);
    if (owner && !processAlive(owner)) await removeFolder(join(tmpdir(), name));
  }
}

export async function cloneProfileToTemp(
  sourceUserDataDir: string,
  engine: string,
  profileDirectory?: string,
): Promise<string> {
  const source = resolvePath(sourceUserDataDir);
  if (!isFolder(source) || (profileDirectory && !hasProfile(source, profileDirectory))) {
    throw new Error(`There is no browser profile in "${join(source, profileDirectory ?? '')}".`);
  }
  const folder = await makeTempProfile();
  const which = profileDirectory ? ` (profile: ${profileDirectory})` : '';
  console.log(`[browser] Cloning profile: ${source}${which} → ${folder}`);
  if (engine === 'firefox') await cloneFirefoxProfile(source, folder);
  else await cloneChromiumProfile(source, folder, profileDirectory);
  return folder;
}

/** The owner has allowed this data folder: a name that leads out of it would copy other sign-ins than they know of. */
const hasProfile = (source: string, name: string): boolean =>
  isInside(source, join(source, name)) && isFolder(join(source, name));

async function cloneChromiumProfile(source: string, target: string, directory?: string): Promise<void> {
  const profile = directory || (await detectActiveChromiumProfile(source));
  if (!directory) console.log(`[browser] Cloning the last-used Chromium profile: ${profile}`);
  for (const file of CHROMIUM_TOP_LEVEL_FILES) await copyFileIfExists(join(source, file), join(target, file));
  for (const file of CHROMIUM_PROFILE_FILES.flatMap((name) => COMPANIONS.map((end) => name + end))) {
    await copyFileIfExists(join(source, profile, file), join(target, COPIED_PROFILE, file));
  }
}

/** The first profile is often not the one in use, and a copy of it would be signed out everywhere. */
export async function detectActiveChromiumProfile(source: string): Promise<string> {
  const { profile } = await readJson(join(source, 'Local State'));
  const { last_used: lastUsed, info_cache: known } = recordOf(profile);
  const exists = (name: unknown): name is string =>
    typeof name === 'string' && name !== '' && hasProfile(source, name);
  if (exists(lastUsed)) return lastUsed;
  const activeTime = (entry: unknown) => Number(recordOf(entry).active_time) || 0;
  const [latest] = Object.entries(recordOf(known))
    .filter(([name]) => exists(name))
    .sort(([, a], [, b]) => activeTime(b) - activeTime(a));
  return latest?.[0] ?? 'Default';
}

async function cloneFirefoxProfile(source: string, target: string): Promise<void> {
  for (const file of FIREFOX_PROFILE_FILES) await copyFileIfExists(join(source, file), join(target, file));
  const root = findFirefoxRoot();
  const inRoot = root && relative(root, source);
  if (!inRoot) return;
  for (const file of ['profiles.ini', 'installs.ini']) {
    try {
      const text = await readFile(join(root, file), 'utf8');
      await writeFile(join(target, file), text.replaceAll(inRoot, relative(root, target)));
      console.log(`[browser] Patched ${file} for temp Firefox profile`);
    } catch {
      // Firefox does without it.
    }
  }
}

function findFirefoxRoot(): string | undefined {
  const root = {
    darwin: join(homedir(), 'Library/Application Support/Firefox'),
    win32: join(process.env.APPDATA || join(homedir(), 'AppData/Roaming'), 'Mozilla/Firefox'),
  }[process.platform as string];
  return root && isFolder(root) ? root : undefined;
}

async function copyFileIfExists(source: string, target: string): Promise<void> {
  if (!existsSync(source)) return;
  await mkdir(dirname(target), { recursive: true });
  await copyFile(source, target).catch((error: NodeJS.ErrnoException) => {
    // On Windows Chrome lets nobody else read its cookies while it runs.
    throw error.code === 'EBUSY'
      ? new Error(
          'The browser with these sign-ins is open and keeps them to itself. Close it, then try again.',
        )
      : error;
  });
}

/** Where each browser keeps its profiles: on macOS, and on Windows. */
const DEFAULT_PROFILE_PATHS: Readonly<Record<string, readonly [mac: string, windows?: string]>> = {
  'Google Chrome': ['Google/Chrome', 'Google/Chrome/User Data'],
  'Microsoft Edge': ['Microsoft Edge', 'Microsoft/Edge/User Data'],
  'Brave Browser': ['BraveSoftware/Brave-Browser', 'BraveSoftware/Brave-Browser/User Data'],
  Arc: ['Arc/User Data'],
  Vivaldi: ['Vivaldi', 'Vivaldi/User Data'],
  Opera: ['com.operasoftware.Opera'],
  Chromium: ['Chromium', 'Chromium/User Data'],
  'Google Chrome Canary': ['Google/Chrome Canary'],
};

export function inferDefaultUserDataDir(browserName: string): string | undefined {
  const [mac, windows] = DEFAULT_PROFILE_PATHS[browserName] ?? [];
  const folder = {
    darwin: mac && join(homedir(), 'Library/Application Support', mac),
    win32: windows && join(process.env.LOCALAPPDATA || join(homedir(), 'AppData/Local'), windows),
  }[process.platform as string];
  return folder && isFolder(folder) ? folder : undefined;
}

/** The profiles in a Chromium browser's data folder. Never fails. */
export async function listChromiumProfiles(userDataDir: string): Promise<BrowserProfile[]> {
  const folder = resolvePath(userDataDir);
  const names = await readdir(folder).catch(() => []);
  const profiles = names.filter(
    (name) => /^(Default|Profile \d+)$/.test(name) && isFolder(join(folder, name)),
  );
  return Promise.all(
    profiles.map(async (directory) => {
      const { profile, account_info: accounts } = await readJson(join(folder, directory, 'Preferences'));
      const [account]: unknown[] = Array.isArray(accounts) ? accounts : [];
      const text = (record: unknown, name: string) => textOf(recordOf(record)[name]) ?? null;
      return {
        directory,
        name: text(profile, 'name'),
        email: text(account, 'email'),
        shortcutName: text(profile, 'shortcut_name'),
      };
    }),
  );
}

export async function listBrowserProfiles(params: Record<string, unknown>) {
  if (!params.userDataDir) throw new Error('userDataDir is required');
  const profiles = await listChromiumProfiles(requiredText(params, 'userDataDir'));
  return { profiles, count: profiles.length };
}

const readJson = async (path: string): Promise<Record<string, unknown>> =>
  parseRecord(await readFile(path, 'utf8').catch(() => '')) ?? {};

const isFolder = (path: string): boolean => statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
