import { stat } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import type { CapabilityParams } from '@/common/bridge/bridge-types';
import { messageOf } from '@/common/text/error-message.pure';
import { agentsTurn } from '@/system/hands-off';
import { askPageInUse } from './browser/extension-road';
import { heardOfFiles, listenForFiles } from './browser/page-scripts.pure';
import { resolveKeys } from './key-names.pure';
import { requiredText } from './params.pure';
import { cliOutput } from './platform/cli-runner';
import { act } from './platform/desktop-automation';
import { withCopied } from './platform/desktop-services';
import { acceptButton, isFileDialogInFront, isOfBrowser, x11FileDialogs } from './platform/file-dialog';
import { isPeekabooAvailable, peekabooPress } from './platform/macos-desktop';
import { powershell } from './platform/powershell';
import { x11Windows } from './platform/x11-windows';

/**
 * Fills the system's own file dialogs by the keys that they know. The keys go to whatever has the focus, so without such
 * a dialog there nothing is typed: in a chat the path would be sent.
 */
export async function handleNativeFileDialog(params: CapabilityParams) {
  const filePath = pathIn(params, 'filePath');
  if (!(await stat(filePath).catch(() => undefined))) throw new Error(`File not found: ${filePath}`);
  return { success: true, filePath, method: await fill('file', filePath) };
}

export async function handleNativeFolderDialog(params: CapabilityParams) {
  const folderPath = pathIn(params, 'folderPath');
  const found = await stat(folderPath).catch(() => undefined);
  if (!found) throw new Error(`Folder not found: ${folderPath}`);
  if (!found.isDirectory()) throw new Error(`Path is not a directory: ${folderPath}`);
  return { success: true, folderPath, method: await fill('folder', folderPath) };
}

/** A line end in a name would be an Enter, wherever the text may land. */
function pathIn(params: CapabilityParams, name: string): string {
  const path = requiredText(params, name);
  if (/[\x00-\x1f\x7f]/.test(path))
    throw new Error("A path with control characters can't be typed into a dialog.");
  return path;
}

/** Keys that are pressed together, or a text; then how long the dialog needs for it. */
type Step = readonly [keys: readonly string[] | string, waitMs: number];

const ENTER = ['return'];

const WINDOWS_STEPS = {
  file: (path: string): Step[] => [
    [[], 500],
    [['alt', 'n'], 400],
    [['control', 'a'], 100],
    [path, 300],
    [ENTER, 0],
  ],
  folder: (path: string): Step[] => [
    [[], 500],
    [['alt', 'd'], 400],
    [['control', 'a'], 100],
    [path, 300],
    [ENTER, 1000],
    [['alt', 's'], 200],
    [ENTER, 0],
  ],
};

/** Completion in the path field keeps up with this. */
const TYPING_PAUSE_MS = 20;

/** A dialog takes a moment to open, and on a busy computer several. */
const DIALOG_PATIENCE_MS = 5_000;

async function fill(kind: 'file' | 'folder', path: string): Promise<string> {
  const until = Date.now() + DIALOG_PATIENCE_MS;
  while (!(await isFileDialogInFront())) {
    if (Date.now() > until)
      throw new Error('No file dialog is in front, so nothing was typed. Open one there, then try again.');
    await sleep(100);
  }
  if (process.platform === 'darwin') return fillOnMac(path);
  if (process.platform === 'win32') {
    await play(WINDOWS_STEPS[kind](path));
    return 'automation-windows';
  }
  await fillOnLinux(kind, path);
  return 'automation-linux';
}

const LINUX_STEPS = (path: string): Step[] => [
  [[], 500],
  [['control', 'l'], 400],
  [['control', 'a'], 100],
  [path, 300],
];

async function fillOnLinux(kind: 'file' | 'folder', path: string): Promise<void> {
  const turn = agentsTurn();
  const dialog = (await x11Windows.list()).find(({ active }) => active)?.id;
  if (dialog === undefined) throw new Error('The dialog is gone, so nothing was typed.');
  const asksAgain = kind === 'folder' && (await isOfBrowser(dialog));
  const takesFolder = await askPageInUse(listenForFiles).catch(() => undefined);
  await play(LINUX_STEPS(path));
  // A folder can take two.
  for (let presses = 0; (await x11Windows.list()).some(({ id }) => id === dialog); presses++) {
    turn.throwIfAborted();
    if (presses === 2) throw new Error(`The dialog didn't take the path. ${LOOK}`);
    await accept(dialog);
  }
  const outcome = takesFolder === undefined ? '' : await outcomeInPage(asksAgain && takesFolder);
  if (outcome === 'cancel') throw new Error(`The dialog was closed without a choice. ${LOOK}`);
  if (asksAgain && outcome !== 'change')
    throw new Error(`The folder is chosen, but the browser may still ask whether the page gets it. ${LOOK}`);
}
const LOOK = 'Take a screenshot, and click the button that is meant with mouseClick.';

async function accept(dialog: number): Promise<void> {
  const button = await acceptButton(dialog);
  if (!button) return play([[ENTER, 1000]]);
  await act(async (action) => {
    action.move(button);
    action.click('left', 1);
    await action.wait(1000);
  });
}

/** What the page has heard. A browser first asks whether it may have a whole folder; "Cancel" has the focus there. */
async function outcomeInPage(asksAgain: boolean): Promise<string> {
  const heard = async () => (await askPageInUse(heardOfFiles).catch(() => undefined)) ?? '';
  const first = await heard();
  if (first || !asksAgain) return first;
  await play([
    [['tab'], 200],
    [['space'], 0],
  ]);
  for (const until = Date.now() + FOLDER_PATIENCE_MS; Date.now() < until; await sleep(100)) {
    const outcome = await heard();
    if (outcome) return outcome;
  }
  return '';
}
/** A large folder is read first. */
const FOLDER_PATIENCE_MS = 5_000;

const play = (steps: readonly Step[]) =>
  act(async (action) => {
    for (const [keys, waitMs] of steps) {
      if (typeof keys === 'string') await action.type(keys, TYPING_PAUSE_MS);
      else await action.chord(keys);
      await action.wait(waitMs);
    }
  });

/** Opens "Go to Folder" and pastes: the field completes what is typed and would garble the path. */
const MAC_STEPS: readonly (readonly [keys: readonly string[], waitMs: number])[] = [
  [[], 1000],
  [['command', 'shift', 'g'], 1000],
  [['command', 'a'], 100],
  [['command', 'v'], 500],
  // The first one may only accept what the field suggests.
  [ENTER, 500],
  [ENTER, 2000],
  [ENTER, 0],
];

const MAC_SCRIPT = `tell application "System Events"
  keystroke "g" using {command down, shift down}
  delay 1
  keystroke "a" using command down
  delay 0.1
  keystroke "v" using command down
  delay 0.5
  key code 36
  delay 0.5
  key code 36
  delay 2
  key code 36
end tell`;

const MAC_ROUTES: Readonly<Record<string, () => Promise<unknown>>> = {
  async peekaboo() {
    const turn = agentsTurn();
    for (const [keys, waitMs] of MAC_STEPS) {
      turn.throwIfAborted();
      if (keys.length > 0) await peekabooPress(keys);
      await sleep(waitMs);
    }
  },
  automation: () =>
    play(MAC_STEPS.map(([keys, waitMs]) => [keys.length > 0 ? resolveKeys(keys) : keys, waitMs])),
  applescript: () => cliOutput('osascript', { args: ['-e', MAC_SCRIPT], signal: agentsTurn() }),
};

/** The path is pasted, so a second dialog waits for its turn: both would get the same one. */
const fillOnMac = (path: string): Promise<string> => {
  const turn = agentsTurn();
  return withCopied(path, async () => {
    const routes = Object.entries(MAC_ROUTES).slice((await isPeekabooAvailable()) ? 0 : 1);
    for (const [index, [name, send]] of routes.entries()) {
      turn.throwIfAborted();
      try {
        await send();
        return name;
      } catch (error) {
        turn.throwIfAborted();
        const next = routes[index + 1]?.[0];
        if (!next) throw error;
        console.warn(`[native-dialogs] ${name} could not fill the dialog, trying ${next}:`, messageOf(error));
      }
    }
    throw new Error('The dialog could not be filled.');
  });
};

/** Names of one word, such as "word", mean something to the language itself. */
const MAC_DIALOGS = `tell application "System Events"
  set dialogCount to 0
  repeat with aProcess in (every process whose visible is true)
    try
      repeat with aWindow in windows of aProcess
        set dialogCount to dialogCount + (count of sheets of aWindow)
        repeat with aTitle in {"Open", "Save", "Choose", "Upload", "Select", "Browse"}
          if (name of aWindow as text) contains (aTitle as text) then
            set dialogCount to dialogCount + 1
            exit repeat
          end if
        end repeat
      end repeat
    end try
  end repeat
  return dialogCount
end tell`;

/** Whether a file dialog seems to be open. Never fails. */
export async function isNativeDialogOpen() {
  if (process.platform === 'darwin') return macDialogs();
  const method = process.platform === 'win32' ? 'powershell' : 'xdotool';
  try {
    const matchingWindows =
      process.platform === 'win32'
        ? Number(await powershell(WINDOWS_DIALOGS, { timeout: 10_000 })) || 0
        : await x11FileDialogs();
    return { dialogOpen: matchingWindows > 0, method, matchingWindows };
  } catch {
    return { dialogOpen: false, method, error: 'detection failed' };
  }
}

const WINDOWS_DIALOGS =
  "@(Get-Process | Where-Object { $_.MainWindowTitle -match 'Open|Save|Browse|Choose|Select' }).Count";

async function macDialogs() {
  try {
    const count = Number(await cliOutput('osascript', { args: ['-e', MAC_DIALOGS] })) || 0;
    if (count > 0) return { dialogOpen: true, method: 'applescript', count };
  } catch {
    return { dialogOpen: false, method: 'applescript', error: 'detection failed' };
  }
  // Applications in a sandbox leave the dialog to a service of the system.
  const services = await cliOutput('pgrep', { args: ['-f', 'openAndSavePanelService'] }).catch(() => '');
  const count = services.split('\n').filter(Boolean).length;
  return { dialogOpen: count > 0, method: count > 0 ? 'xpc-process' : 'applescript', count };
}
