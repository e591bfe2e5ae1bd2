import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { access, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, parse } from 'node:path';
import type { SecurityPolicy } from '@/common/bridge/bridge-types';
import type { ConfigurationRequests, ConfigurationView } from '@/common/channels/bridge';
import type {
  ConfigurationArea,
  ConfigurationOwner,
  DesktopConfiguration,
  FolderCheck,
  TerminalConfig,
} from '@/common/records/desktop-configuration';
import { pathEntries, pathText } from '@/quarn/cli/path-variable.pure';
import { announceChange } from '@/system/changes';
import { answerPages } from '@/system/page-channels';
import { placesMeantBy, resolvePath } from './bridge-security';
import { detectBrowsers } from './capabilities/browser/chromium-browsers';
import type { ConfigurationStore } from './configuration-store';
import { foldersOfPolicy } from './project-rules';

const MEBIBYTE = 1024 * 1024;

/** Lets the pages read and change what agents may do on this computer, one project at a time. */
export function registerConfigurationChannels(
  store: Pick<ConfigurationStore, 'of' | 'change'>,
  policy: () => SecurityPolicy,
): void {
  const view = (saved: DesktopConfiguration): ConfigurationView => ({
    ...standard(policy()),
    ...saved,
    saved: Object.keys(saved) as ConfigurationArea[],
  });
  /** Changes one area, which begins with what the page shows for it. */
  const change = async (
    owner: ConfigurationOwner,
    changes: (current: ConfigurationView) => DesktopConfiguration,
  ) => {
    const saved = await store.change(owner, (current) => ({ ...current, ...changes(view(current)) }));
    announceChange({ kind: 'configuration' });
    return view(saved);
  };

  answerPages<ConfigurationRequests>({
    'configuration:read': (_page, owner) => view(store.of(owner)),
    'configuration:save': (_page, owner, changes) => change(owner, () => changes),
    'configuration:blockCommand': (_page, owner, command) =>
      change(owner, ({ terminal }) => {
        const { blockedCommands } = terminal.commandAccessControl;
        const known = blockedCommands.some((entry) => entry.command === command);
        const added = known ? [] : [{ id: randomUUID(), command }];
        return { terminal: withBlocked(terminal, [...blockedCommands, ...added]) };
      }),
    'configuration:unblockCommand': (_page, owner, commandId) =>
      change(owner, ({ terminal }) => {
        const { blockedCommands } = terminal.commandAccessControl;
        const kept = blockedCommands.filter(({ id }) => id !== commandId);
        return { terminal: withBlocked(terminal, kept) };
      }),
    'configuration:allowFolder': (_page, owner, path) =>
      change(owner, ({ filesystem }) => {
        const { allowedDirectories } = filesystem;
        if (allowedDirectories.some((folder) => folder.path === path)) return { filesystem };
        const added = { id: randomUUID(), path, permission: 'read_only' } as const;
        return { filesystem: { ...filesystem, allowedDirectories: [...allowedDirectories, added] } };
      }),
    'configuration:checkFolders': (_page, paths) => Promise.all(paths.map(checkFolder)),
    'configuration:checkShell': (_page, shell) => missingFor(shell),
    'configuration:detectBrowsers': () => ({ browsers: detectBrowsers() }),
  });
}

type Terminal = ConfigurationView['terminal'];

const withBlocked = (
  terminal: Terminal,
  blockedCommands: Terminal['commandAccessControl']['blockedCommands'],
): Terminal => ({
  ...terminal,
  commandAccessControl: { ...terminal.commandAccessControl, blockedCommands },
});

/** What a page begins with while nothing is saved. Saving it as it is takes nothing away from agents. */
function standard({ allowedPaths, maxFileSizeBytes }: SecurityPolicy): Required<DesktopConfiguration> {
  return {
    terminal: {
      shell: {
        defaultShell: '',
        workingDirectory: '',
        commandTimeoutSeconds: 120,
        maxConcurrentCommands: 3,
        inheritSystemEnvironment: true,
      },
      commandAccessControl: { mode: 'blocklist', blockedCommands: [] },
      safety: { allowSudo: true, allowElevatedPrivileges: true },
    },
    desktop: {
      controls: {
        mouseControl: true,
        keyboardControl: true,
        screenCapture: true,
        confirmBeforeActions: false,
      },
    },
    filesystem: {
      allowedDirectories: foldersOfPolicy(allowedPaths, parse(homedir()).root).map((path) => ({
        id: path,
        path,
        permission: 'read_write',
      })),
      storage: { tempDirectory: '', maxFileSizeMb: Math.round(maxFileSizeBytes / MEBIBYTE) },
    },
    browser: { browserType: 'chromium', headlessMode: false, persistSession: false },
  };
}

/** With either of them missing no command of an agent would run, and the owner would never hear of it. */
async function missingFor({
  defaultShell,
  workingDirectory,
}: TerminalConfig['shell']): Promise<string | null> {
  const is = (path: string, what: 'isFile' | 'isDirectory') =>
    stat(path).then(
      (found) => found[what](),
      () => false,
    );
  if (defaultShell && process.platform !== 'win32') {
    const folders = defaultShell.includes('/') ? [''] : pathEntries(pathText(process.env));
    const found = await Promise.all(folders.map((folder) => is(join(folder, defaultShell), 'isFile')));
    if (!found.includes(true)) {
      return `There is no shell “${defaultShell}” on this computer. Name another, or leave the field empty for your own.`;
    }
  }
  if (workingDirectory && !(await is(resolvePath(workingDirectory), 'isDirectory'))) {
    return `There is no folder “${workingDirectory}” on this computer. Name another, or leave the field empty for your home folder.`;
  }
  return null;
}

async function checkFolder(path: string): Promise<FolderCheck> {
  const places = placesMeantBy(path).map((place) => resolvePath(place.replace(/\*+$/, '')));
  const can = (mode: number) =>
    Promise.any(places.map((place) => access(place, mode))).then(
      () => true,
      () => false,
    );
  return { path, exists: await can(constants.F_OK), accessible: await can(constants.R_OK) };
}
