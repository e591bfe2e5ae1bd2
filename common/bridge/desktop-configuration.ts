/** How agents may use this computer in one project, as its owner set it. A part that isn't there was never saved. */
export interface DesktopConfiguration {
  terminal?: TerminalConfig;
  desktop?: DesktopConfig;
  filesystem?: FilesystemConfig;
  browser?: BrowserConfig;
}

export type ConfigurationArea = keyof DesktopConfiguration;

export interface ConfigurationOwner {
  userId: string;
  projectId: string;
}

interface BlockedCommand {
  id: string;
  command: string;
}

export interface TerminalConfig {
  shell: {
    /** Empty: the one that the owner logs in with. */
    defaultShell: string;
    /** Empty: the home folder. */
    workingDirectory: string;
    /** For commands that name no time of their own. */
    commandTimeoutSeconds: number;
    maxConcurrentCommands: number;
    inheritSystemEnvironment: boolean;
  };
  commandAccessControl: {
    /** `allowlist`: only what begins as the policy's allowed commands do, also while there are none. */
    mode: 'allowlist' | 'blocklist';
    blockedCommands: BlockedCommand[];
  };
  safety: { allowSudo: boolean; allowElevatedPrivileges: boolean };
}

export interface DesktopConfig {
  controls: {
    mouseControl?: boolean;
    keyboardControl?: boolean;
    screenCapture?: boolean;
    confirmBeforeActions?: boolean;
  };
}

export interface AllowedDirectory {
  id: string;
  path: string;
  permission: 'read_only' | 'read_write';
}

export interface FilesystemConfig {
  /** All that file operations reach. */
  allowedDirectories: AllowedDirectory[];
  storage: {
    /** Empty: the system's own. */
    tempDirectory: string;
    maxFileSizeMb: number;
  };
}

export interface BrowserConfig {
  browserType: 'chromium' | 'firefox' | 'webkit';
  executablePath?: string;
  userDataDirectory?: string;
  browserProfileDirectory?: string;
  headlessMode: boolean;
  /** Sign-ins and cookies last until the next session. */
  persistSession: boolean;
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
