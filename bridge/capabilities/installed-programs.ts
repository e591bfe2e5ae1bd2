/*
 * Collects the programs on this computer as one list, applications first and command-line tools
 * after them, each part sorted by name. The applications come from a source that depends on the
 * system: application folders on macOS, the Start menu on Windows, menu entries elsewhere. The
 * tools come from the folders on the agent's PATH, without the system's own. Both searches run
 * side by side and bring their finds into the same entry shape.
 */
import type { Dirent } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { extname, join, parse } from 'node:path';
import type { ExecutableEntry } from '@/common/channels/desktop';
import { isRecord } from '@/common/daemon/json.pure';
import { envWithAgentPath } from '@/quarn/cli/agent-path';
import { pathEntries, pathText } from '@/quarn/cli/path-variable.pure';
import { menuEntries } from './linux-menu';
import { iconOf, isWebShellApp } from './platform/app-icons';
import { powershell } from './platform/powershell';

/** What the user can point an agent to: the applications, then the command-line tools that were installed by hand. */
export async function listInstalledPrograms(): Promise<ExecutableEntry[]> {
  const list = { darwin: macApps, win32: windowsApps }[process.platform as string] ?? linuxApps;
  // If the applications can't be listed, the tools still are.
  const [apps, tools] = await Promise.all([list().catch(() => []), commandLineTools()]);
  return [...byName(apps), ...byName(tools)];
}

const byName = (entries: ExecutableEntry[]) => entries.sort((a, b) => a.name.localeCompare(b.name));

/**
 * Without a description the path is shown in its place. Callers that know more, as on macOS,
 * spread this entry and override its fields.
 */
const entry = (kind: 'app' | 'cli', name: string, path: string, description = ''): ExecutableEntry => ({
  kind,
  name,
  path,
  description: description || path,
  cliCommands: [],
  isWebShellApp: false,
});

/**
 * A folder that is missing or can't be read counts as empty, so one bad PATH entry doesn't end the
 * search.
 */
const filesIn = (folder: string): Promise<Dirent[]> =>
  readdir(folder, { withFileTypes: true }).catch(() => []);

async function macApps(): Promise<ExecutableEntry[]> {
  const roots = ['/Applications', '/System/Applications', join(homedir(), 'Applications')];
  // Folders are read one level deep, so "Utilities" has to be named for each root.
  const folders = roots.flatMap((root) => [root, join(root, 'Utilities')]);
  const lists = await Promise.all(
    folders.map(async (folder) => (await filesIn(folder)).map(({ name }) => join(folder, name))),
  );
  const apps = lists.flat().filter((path) => extname(path) === '.app');
  return Promise.all(
    apps.map(async (path) => ({
      ...entry('app', parse(path).name, path),
      icon: (await iconOf(path)) ?? undefined,
      isWebShellApp: isWebShellApp(path),
    })),
  );
}

async function windowsApps(): Promise<ExecutableEntry[]> {
  // For these entries the path is the AppID from the Start menu, which need not be a file.
  const output = await powershell('ConvertTo-Json -Compress @(Get-StartApps)', { timeout: 15_000 });
  const apps: unknown = JSON.parse(output || '[]');
  // A list is flattened into its entries and a lone object becomes a list of one, so both shapes
  // of output work.
  return [apps]
    .flat()
    .filter(isRecord)
    .map(({ Name, AppID }) => entry('app', String(Name), String(AppID)));
}

const linuxApps = async () =>
  menuEntries().map(({ name, program, comment }) => entry('app', name, program, comment));

/** The system's own folders hold thousands of programs that nobody would name to an agent. */
const SYSTEM_FOLDERS = /^(\/usr)?\/s?bin\/?$|^[a-z]:\\windows/i;

const isProgram = async (path: string) => {
  // `stat` follows links, so a link to a program counts as one, while a broken link gives nothing
  // and is left out.
  const found = await stat(path).catch(() => undefined);
  return Boolean(found?.isFile() && found.mode & 0o111);
};

async function commandLineTools(): Promise<ExecutableEntry[]> {
  // The set drops repeated folders but keeps their order, which decides below which of two equal
  // names wins.
  const onPath = new Set(pathEntries(pathText(envWithAgentPath())));
  // "/usr/bin" and "/sbin" are left out, while "/usr/local/bin" stays.
  const folders = [...onPath].filter((folder) => !SYSTEM_FOLDERS.test(folder));
  const tools = new Map<string, ExecutableEntry>();
  for (const folder of folders) {
    // One folder after the other, not side by side, so that the order of the PATH holds.
    for (const file of await filesIn(folder)) {
      const path = join(folder, file.name);
      const { name, ext } = parse(file.name);
      const isWindows = process.platform === 'win32';
      // What begins so is a part of other programs.
      if (/^[._]/.test(name)) continue;
      const runs = isWindows ? /^\.(exe|cmd|bat)$/i.test(ext) : await isProgram(path);
      // Windows runs "git.exe" as "git". Elsewhere the ending is part of the command: "python3.12"
      // would otherwise become "python3".
      const command = isWindows ? name : file.name;
      // The first one on the path is the one that runs.
      if (runs && !tools.has(command)) tools.set(command, entry('cli', command, path));
    }
  }
  return [...tools.values()];
}
