/*
 * Carries out one recorded action: opening a file, folder, web address or application, starting a
 * terminal, or running a command. `openInApp` first settles the action word, the location, the
 * working folder and the chosen program, then hands over to one helper for each case. Paths go
 * through `openOwnersFile` or `revealPath`, which look them up first; commands pass `askToRun`
 * before any shell gets them. Whatever needs macOS tools ends in `runOnMac`, which refuses other
 * systems. No state is kept between calls, and failures reach the caller as thrown errors.
 */
import { stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { OpenInAppParams } from '@/common/channels/files';
import { quotedFor } from '@/common/text/shell-quoting.pure';
import { shell } from '@/desktop/runtime';
import { atHome } from '@/system/home-paths';
import { execLoginShell } from '@/system/login-shell';
import { type RunResult, runProcess } from '@/system/run-process';
import { resolveAppType } from './app-resolver';
import { askInBox } from './ask-owner';
import { openOwnersFile, revealPath } from './open-path';

/** Agents and older records use several words for one action. */
const SAME_ACTION: Readonly<Record<string, string>> = {
  open_app: 'open_file',
  open_folder: 'open_directory',
  open_url: 'open_browser',
  open: 'open_application',
};

const WEB_ADDRESS = /^https?:\/\//;

/** Applications that run the file they are given. */
const TERMINALS = ['iTerm', 'Terminal', 'Warp'];

/** Opens what an agent left on this computer the way its record says. Fails with a sentence for the owner. */
export async function openInApp(params: OpenInAppParams): Promise<void> {
  const { action_type, app_type, command } = params;
  // Checked at run time as well, because `resolve('')` would quietly mean the folder this process
  // runs in.
  if (typeof params.location !== 'string' || params.location === '')
    throw new Error('Nothing to open was named.');
  const location = atHome(params.location);
  // An empty working directory counts as none, hence `||`: the location itself is then the folder
  // to run in.
  const folder = resolve(atHome(params.working_directory || location));
  const app = app_type ? resolveAppType(app_type) : undefined;
  const program = app?.macosAppName;
  console.log('[LocalArtifact:openInApp]', {
    app_type,
    action_type,
    resolved: app?.displayLabel,
    program,
    location,
  });

  // An undefined opener lets the default of `openOwnersFile` apply, the system's own choice. With
  // a terminal as the program, even a plain `report.pdf` is asked about first.
  const openIt = (path: string) =>
    openOwnersFile(path, program ? openWith(program) : undefined, {
      runsFiles: program !== undefined && TERMINALS.includes(program),
    });
  switch (SAME_ACTION[action_type] ?? action_type) {
    case 'open_file':
      // A web address has to branch off before `openIt`, whose path lookup would fail on it.
      if (WEB_ADDRESS.test(location)) return program ? openWith(program)(location) : openInBrowser(location);
      return openIt(pathOf(location));
    case 'open_directory':
      return program ? openIt(pathOf(location)) : revealPath(pathOf(location));
    case 'open_browser':
      return openInBrowser(location);
    case 'open_application':
      await openApplication(program ?? location);
      return;
    case 'open_terminal':
      // The bare word `iterm2` is enough, even where the resolver found no such application.
      return openTerminal(folder, command, app?.iconKey === 'iterm2' || app_type === 'iterm2');
    case 'run_command':
      if (!command) throw new Error('No command specified');
      return runCommand(folder, command);
    default:
      throw new Error(`Unknown action_type: ${action_type}`);
  }
}

export async function openInBrowser(url: string): Promise<void> {
  if (!WEB_ADDRESS.test(url) || !URL.canParse(url)) throw new Error('Invalid URL');
  await shell.openExternal(url);
}

const pathOf = (location: string) => (location.startsWith('file:') ? fileURLToPath(location) : location);

/**
 * Takes the target in a second call, so that `openOwnersFile` can supply the path it has resolved.
 */
const openWith = (program: string) => (target: string) => runOnMac('open', ['-a', program, target]);

/** A name stands for an installed application. A path could be any program, so it is asked about. */
function openApplication(name: string): Promise<unknown> {
  // `Google Chrome` goes straight to `open -a`, while `/tmp/Tool.app` contains a slash and takes
  // the way that may ask.
  return /[\\/]/.test(name) ? openOwnersFile(name) : runOnMac('open', ['-a', name]);
}

/** The line is an argument of the script, never part of its text. */
const TERMINAL_SCRIPT = `on run argv
  tell application "Terminal"
    do script (item 1 of argv)
    activate
  end tell
end run`;
const ITERM_SCRIPT = `on run argv
  tell application "iTerm2"
    set opened to (create window with default profile)
    tell current session of opened to write text (item 1 of argv)
  end tell
end run`;

async function openTerminal(folder: string, command: string | undefined, inIterm: boolean): Promise<void> {
  // `runOnMac` checks this too, but only after the owner would have answered a question in vain.
  mustBeMac();
  if (command) await askToRun(folder, command);
  // As one word for `eval`: with `&&` alone, only the first of several commands would wait for the folder.
  const line = `cd ${quotedFor.posix(folder)}${command ? ` && eval ${quotedFor.posix(command)}` : ''}`;
  // `osascript` hands what follows the script to `run argv`, so quotes in the line need no
  // AppleScript escaping.
  await runOnMac('osascript', ['-e', inIterm ? ITERM_SCRIPT : TERMINAL_SCRIPT, line]);
}

async function runCommand(folder: string, command: string): Promise<void> {
  await askToRun(folder, command);
  // With `/s`, cmd strips the outer pair of quotes and keeps the rest. Verbatim arguments stop
  // Node from escaping the quotes inside the command.
  const result =
    process.platform === 'win32'
      ? await runProcess('cmd.exe', ['/d', '/s', '/c', `"${command}"`], {
          cwd: folder,
          windowsVerbatimArguments: true,
        })
      : await execLoginShell(command, { cwd: folder });
  mustSucceed(result, `The command failed${result.code === null ? '' : ` with code ${result.code}`}.`);
}

/** The command comes from a record, and pressing "Open" is not yet leave to run it. */
async function askToRun(folder: string, command: string): Promise<void> {
  const isFolder = await stat(folder).then(
    (found) => found.isDirectory(),
    () => false,
  );
  // A missing path and a plain file end here alike, before the owner is asked.
  if (!isFolder) throw new Error(`There is no folder ${folder} on this computer to run the command in.`);
  const allowed = await askInBox({
    message: 'Run this command?',
    detail: `${command}\n\nIt runs in ${folder} and can change anything on this computer.`,
    yes: 'Run it',
  });
  if (!allowed) throw new Error('The command was not run.');
}

async function runOnMac(program: string, args: readonly string[]): Promise<void> {
  mustBeMac();
  mustSucceed(await runProcess(program, args), 'Failed to open');
}

function mustBeMac(): void {
  if (process.platform !== 'darwin') throw new Error('Brimlet can open this only on a Mac.');
}

function mustSucceed({ ok, stderr, error }: RunResult, otherwise: string): void {
  // What the program itself wrote explains most, so it comes first; the general sentence is left
  // for silent failures.
  if (!ok) throw new Error(stderr.trim() || error?.message || otherwise);
}
