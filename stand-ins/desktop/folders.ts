import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';

function dataFolder(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library/Application Support');
  if (process.platform === 'win32') return process.env.APPDATA ?? join(homedir(), 'AppData/Roaming');
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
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
    desktop: inHome('Desktop'),
    documents: inHome('Documents'),
    downloads: inHome('Downloads'),
    music: inHome('Music'),
    pictures: inHome('Pictures'),
    videos: inHome(mac ? 'Movies' : 'Videos'),
    logs: mac ? inHome('Library/Logs', appName) : join(userData, 'logs'),
    crashDumps: join(userData, 'Crashpad'),
  };
}
