import { readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join, resolve } from 'node:path';

function dataFolder(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library/Application Support');
  if (process.platform === 'win32') return process.env.APPDATA ?? join(homedir(), 'AppData/Roaming');
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
}

/** On Linux a folder of its user has the name that is listed, in their language; one that isn't there is the home folder. */
function userFolder(usual: string, listedAs: string, missing = homedir()): string {
  if (process.platform !== 'linux') return join(homedir(), usual);
  let list = '';
  try {
    list = readFileSync(join(dataFolder(), 'user-dirs.dirs'), 'utf8');
  } catch {
    // Without a desktop there is none.
  }
  const [, path] = list.match(new RegExp(`^XDG_${listedAs}_DIR="((?:\\$HOME)?/[^"]*)"`, 'm')) ?? [];
  return path ? resolve(path.replace('$HOME', homedir())) : missing;
}

/** The folders that an application asks its system for, by the runtime's names for them. */
export function knownFolders(
  appName: string,
  userData = join(dataFolder(), appName),
): Record<string, string> {
  const inHome = (...path: string[]) => join(homedir(), ...path);
  const mac = process.platform === 'darwin';
  return {
    home: homedir(),
    appData: dataFolder(),
    userData,
    sessionData: userData,
    temp: tmpdir(),
    exe: process.execPath,
    module: process.execPath,
    desktop: userFolder('Desktop', 'DESKTOP', inHome('Desktop')),
    documents: userFolder('Documents', 'DOCUMENTS'),
    downloads: userFolder('Downloads', 'DOWNLOAD'),
    music: inHome('Music'),
    pictures: inHome('Pictures'),
    videos: inHome(mac ? 'Movies' : 'Videos'),
    logs: mac ? inHome('Library/Logs', appName) : join(userData, 'logs'),
    crashDumps: join(userData, 'Crashpad'),
  };
}
