import { homedir } from 'node:os';
import { join } from 'node:path';
import { cliOutput, runCliJson } from '@/bridge/capabilities/platform/cli-runner';
import { type ChromiumBrowser, pickChromiumForAutomation } from './chromium-browsers';
import {
  type DefaultBrowser,
  findRunningBrowser,
  type ListedProcess,
  type RunningBrowser,
  readMacHandlers,
  readPsLines,
  readWindowsHandler,
  readWindowsProcesses,
} from './process-list.pure';

const TIMEOUT = 5_000;
/** PowerShell alone takes a second or two to start. */
const POWERSHELL_TIMEOUT = 10_000;

/** What the owner opens web links with. Never fails. */
export async function detectDefaultBrowser(platform = process.platform): Promise<DefaultBrowser> {
  const ask = { darwin: macDefault, win32: windowsDefault }[platform as string];
  return (await ask?.().catch(() => undefined)) ?? { engine: 'chromium' };
}

const HANDLERS = 'Library/Preferences/com.apple.LaunchServices/com.apple.launchservices.secure';

const macDefault = async () =>
  readMacHandlers(
    await cliOutput('defaults', {
      args: ['read', join(homedir(), HANDLERS), 'LSHandlers'],
      timeout: TIMEOUT,
    }),
  );

const USER_CHOICE =
  'HKCU\\Software\\Microsoft\\Windows\\Shell\\Associations\\UrlAssociations\\https\\UserChoice';

const windowsDefault = async () =>
  readWindowsHandler(
    await cliOutput('reg', { args: ['query', USER_CHOICE, '/v', 'ProgId'], timeout: TIMEOUT }),
  );

/** So that callers can tell a computer without a suitable browser from any other failure. */
export class NoBrowserForAutomationError extends Error {
  override name = 'NoBrowserForAutomationError';
}

/** The browser to start for agents: the owner's default if it can be driven. */
export function resolveChromiumTarget(preferredId: string | undefined): ChromiumBrowser {
  const target = pickChromiumForAutomation(preferredId);
  if (target) return target;
  throw new NoBrowserForAutomationError(
    "No Chrome-based browser is installed, so there is nothing for the agent to drive. Screenshots, page checks and anything that needs a signed-in site need Chrome, Edge, Brave, Arc, Vivaldi or Opera — install one (it does not have to be your default browser) and try again. Firefox and Safari cannot be used: the automation needs Chrome's debugger API, which neither has.",
  );
}

const WINDOWS_PROCESSES = `[Console]::OutputEncoding = [Text.Encoding]::UTF8
ConvertTo-Json -Compress @(Get-CimInstance Win32_Process | Where-Object CommandLine |
  Select-Object ProcessId, CommandLine, ExecutablePath)`;

/** None where the system can't be asked. */
export async function listProcesses(platform = process.platform): Promise<ListedProcess[]> {
  try {
    if (platform === 'darwin') {
      return readPsLines(await cliOutput('ps', { args: ['aux', '-ww'], timeout: TIMEOUT }));
    }
    if (platform !== 'win32') return [];
    const args = ['-NoProfile', '-Command', WINDOWS_PROCESSES];
    return readWindowsProcesses(await runCliJson('powershell', { args, timeout: POWERSHELL_TIMEOUT }));
  } catch {
    return [];
  }
}

/** The browser that the owner has open now. `filter` is a part of its name. */
export const discoverRunningBrowser = async (filter?: string): Promise<RunningBrowser | undefined> =>
  findRunningBrowser(await listProcesses(), filter);
