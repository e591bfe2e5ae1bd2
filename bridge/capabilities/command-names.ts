import { existsSync } from 'node:fs';
import { basename, join } from 'node:path';
import { envWithAgentPath } from '@/quarn/cli/agent-path';
import { pathEntries, pathText } from '@/quarn/cli/path-variable.pure';
import { menuEntries } from './linux-menu';

/**
 * Whether a name that is to be opened stands for a command and not for an application: `reboot` also opens. A Mac opens
 * nothing but applications by name; Windows and Linux start whatever program is called so.
 */
export function namesCommand(wanted: string): boolean {
  if (process.platform === 'darwin') return false;
  const isWindows = process.platform === 'win32';
  // Windows overlooks blanks, dots and quotes around a name.
  const name = isWindows ? wanted.replace(/^\W+|\W+$/g, '') : wanted;
  const endings = isWindows ? ['', ...(process.env.PATHEXT || '.EXE').split(';')] : [''];
  const folders = pathEntries(pathText(envWithAgentPath()));
  return (
    name !== '' &&
    folders.some((folder) => endings.some((ending) => existsSync(join(folder, name + ending)))) &&
    !menuEntries().some(({ program }) => basename(program) === name)
  );
}
