import {
  count,
  dictionary,
  flag,
  id,
  listIn,
  listOf,
  optional,
  optionalText,
  part,
  type Read,
  record,
  textOr,
  withDefault,
  wordOf,
} from './schema';

const CommandAccessControl = record({
  /** `allowlist`: only what begins as the policy's allowed commands do, also while there are none. */
  mode: wordOf('allowlist', 'blocklist'),
  blockedCommands: listOf(record({ id: textOr(''), command: id() })),
});

const TerminalConfig = part({
  shell: part({
    /** Empty: the one that the owner logs in with. */
    defaultShell: textOr(''),
    /** Empty: the home folder. */
    workingDirectory: textOr(''),
    /** For commands that name no time of their own. */
    commandTimeoutSeconds: count(120),
    maxConcurrentCommands: count(3),
    inheritSystemEnvironment: flag(),
  }),
  commandAccessControl: withDefault(CommandAccessControl, { mode: 'allowlist', blockedCommands: [] }),
  safety: part({ allowSudo: flag(), allowElevatedPrivileges: flag() }),
});

const Controls = record({
  mouseControl: optional(flag()),
  keyboardControl: optional(flag()),
  screenCapture: optional(flag()),
  confirmBeforeActions: optional(flag(true)),
});
const NO_CONTROL = { mouseControl: false, keyboardControl: false, screenCapture: false };

const DesktopConfig = part({ controls: withDefault(Controls, NO_CONTROL) });

const AllowedDirectory = record({
  id: textOr(''),
  path: id(),
  permission: wordOf('read_only', 'read_write'),
});

const FilesystemConfig = part({
  /** All that file operations reach. */
  allowedDirectories: listIn(AllowedDirectory),
  storage: part({
    /** Empty: the system's own. */
    tempDirectory: textOr(''),
    maxFileSizeMb: count(),
  }),
});

const BrowserConfig = part({
  browserType: wordOf('chromium', 'firefox', 'webkit'),
  executablePath: optionalText(),
  userDataDirectory: optionalText(),
  browserProfileDirectory: optionalText(),
  headlessMode: flag(),
  /** Sign-ins and cookies last until the next session. */
  persistSession: flag(),
});

/**
 * How agents may use this computer in one project, as its owner set it. A part that isn't there was never saved and forbids
 * nothing. Of one that is there, whatever can't be read forbids.
 */
export const DesktopConfiguration = record({
  terminal: optional(TerminalConfig),
  desktop: optional(DesktopConfig),
  filesystem: optional(FilesystemConfig),
  browser: optional(BrowserConfig),
});

/** By the owner's id, then by the project's. */
export const DesktopConfigurations = dictionary(dictionary(DesktopConfiguration));

export type AllowedDirectory = Read<typeof AllowedDirectory>;
export type TerminalConfig = Read<typeof TerminalConfig>;
export type DesktopConfig = Read<typeof DesktopConfig>;
export type FilesystemConfig = Read<typeof FilesystemConfig>;
export type BrowserConfig = Read<typeof BrowserConfig>;
export type DesktopConfiguration = Read<typeof DesktopConfiguration>;
export type DesktopConfigurations = Read<typeof DesktopConfigurations>;

export type ConfigurationArea = 'terminal' | 'desktop' | 'filesystem' | 'browser';

export interface ConfigurationOwner {
  userId: string;
  projectId: string;
}

export interface DetectedBrowser {
  type: string;
  name: string;
  executablePath: string;
  userDataDirectory?: string;
}

export interface FolderCheck {
  path: string;
  exists: boolean;
  accessible: boolean;
}
