import type {
  BrowserConfig,
  ConfigurationOwner,
  DesktopConfig,
  FilesystemConfig,
  TerminalConfig,
} from '@/common/records/desktop-configuration';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/**
 * How agents may use this computer, for one user and project. It is kept on the computer itself, where every call of an
 * agent is held against it.
 */
function desktop() {
  const api = desktopApi();
  if (!api) throw new Error('These settings belong to a computer: open them in the desktop app.');
  return api;
}

export const readConfiguration = async (owner: ConfigurationOwner) => desktop().configurationRead(owner);

type Saving<Payload> = ConfigurationOwner & { payload: Payload };

export const saveTerminalConfig = async ({ payload, ...owner }: Saving<TerminalConfig>) =>
  desktop().configurationSave(owner, { terminal: payload });

export const addBlockedCommand = async ({ command, ...owner }: ConfigurationOwner & { command: string }) =>
  desktop().configurationBlockCommand(owner, command);

export const removeBlockedCommand = async ({
  commandId,
  ...owner
}: ConfigurationOwner & { commandId: string }) => desktop().configurationUnblockCommand(owner, commandId);

export const saveDesktopConfig = async ({ payload, ...owner }: Saving<DesktopConfig>) =>
  desktop().configurationSave(owner, { desktop: payload });

/** What the system lets the app do. Only its own settings change that. */
export async function readDesktopPermissions(): Promise<Record<string, boolean> | null> {
  const answer = await desktop().checkSystemPermissions();
  if (!answer.success) throw new Error(answer.error);
  const { platform, accessibility, screen, microphone } = answer.permissions;
  // Elsewhere nobody is asked, so there is nothing to grant.
  if (platform !== 'darwin') return null;
  return {
    accessibility: accessibility.trusted,
    screenRecording: screen.granted,
    microphone: microphone.granted,
  };
}

export const saveFilesystemConfig = async ({ payload, ...owner }: Saving<FilesystemConfig>) =>
  desktop().configurationSave(owner, { filesystem: payload });

export const addAllowedFolder = async ({ path, ...owner }: ConfigurationOwner & { path: string }) =>
  desktop().configurationAllowFolder(owner, path);

export const checkFolders = async (paths: string[]) => desktop().configurationCheckFolders(paths);

export const checkShell = async (shell: TerminalConfig['shell']) => desktop().configurationCheckShell(shell);

export const saveBrowserConfig = async ({ payload, ...owner }: Saving<BrowserConfig>) =>
  desktop().configurationSave(owner, { browser: payload });

export const readBrowsers = async () => desktop().configurationDetectBrowsers();
