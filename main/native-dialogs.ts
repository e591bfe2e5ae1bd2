/*
 * Answers the pages' requests for the system's file and folder pickers, for the kind of given
 * paths, and for a yes-or-no question about a request. Every picker goes through `pick`, which
 * shares the last used folder among them and turns a cancelled dialog into an empty list. The
 * single pickers then record the choice, as a read grant or a remembered folder, before the path
 * goes back to the page.
 */
import { readFile, stat } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { rememberChosenFolder } from '@/collab/access-roots';
import { describeAttachment } from '@/collab/attachments';
import { grantFileForRead } from '@/collab/read-grants';
import type { ClassifiedPath, DialogRequests, PickedImage, PickedPath } from '@/common/channels/shell';
import { mimeTypeOf, PICTURES } from '@/common/files/mime-types.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { showBox } from '@/desktop/boxes';
import type { OpenDialogOptions } from '@/desktop/runtime';
import { BrowserWindow, dialog } from '@/desktop/runtime';
import { answerPages } from '@/system/page-channels';
import type { MainWindow } from './main-window';

/**
 * Cancelling is an ordinary answer, not a rejection: pages tell it by the `path` that is null.
 */
const cancelled: PickedPath = { path: null, name: '' };
const picked = (path: string): PickedPath => ({ path, name: basename(path) });

/** The system's pickers. Choosing a file there is the user's leave to read it again later. */
export function registerDialogChannels(main: MainWindow): void {
  answerPages<DialogRequests>({
    'dialog:select-file': selectFile,
    'dialog:select-image': selectImage,
    'dialog:select-images': selectAttachments,
    'dialog:select-folder': selectFolder,
    'fs:classifyPaths': (_page, paths) => Promise.all(paths.map(classifyPath)),
    'show-ai-request-dialog': (_page, title, message) => askAboutRequest(main, title, message),
  });
}

async function selectFile(): Promise<PickedPath> {
  const [path] = await pick({ title: 'Select File', properties: ['openFile'] });
  if (!path) return cancelled;
  grantFileForRead(path);
  return picked(path);
}

async function selectImage(): Promise<PickedImage> {
  const [path] = await pick({
    title: 'Select Image',
    properties: ['openFile'],
    filters: [{ name: 'Images', extensions: [...PICTURES] }],
  });
  if (!path) return { ...cancelled, dataUrl: null };
  grantFileForRead(path);
  // A file that can't be read still counts as picked: path and name go back, with `dataUrl` null.
  const bytes = await readFile(path).catch(() => null);
  return { ...picked(path), dataUrl: bytes && `data:${mimeTypeOf(path)};base64,${bytes.toString('base64')}` };
}

async function selectAttachments() {
  // No filter: macOS dims whatever the first one doesn't match, and agents read more than pictures.
  const paths = await pick({ title: 'Attach files', properties: ['openFile', 'multiSelections'] });
  // Keeps the order of the selection; a cancelled dialog gives an empty array.
  return Promise.all(paths.map(describeAttachment));
}

async function selectFolder(): Promise<PickedPath> {
  const [path] = await pick({
    title: 'Choose or create a folder for this app',
    buttonLabel: 'Use this folder',
    properties: ['openDirectory', 'createDirectory'],
  });
  if (!path) return cancelled;
  rememberChosenFolder(path);
  return picked(path);
}

/** Where something was chosen last. The runtime itself begins in Downloads each time. */
let lastFolder: string | undefined;

async function pick(wanted: OpenDialogOptions): Promise<string[]> {
  // The remembered folder comes last in the spread and so wins over a `defaultPath` in `wanted`.
  // Before the first choice nothing is added.
  const options = { ...wanted, ...(lastFolder && { defaultPath: lastFolder }) };
  // With no window at all the dialog opens without a parent.
  const parent = BrowserWindow.getFocusedWindow() ?? BrowserWindow.getAllWindows()[0];
  const answer = await (parent ? dialog.showOpenDialog(parent, options) : dialog.showOpenDialog(options));
  const [first] = answer.canceled ? [] : answer.filePaths;
  if (!first) return [];
  // The parent, for folders too: after choosing `/work/app` the next picker opens in `/work`,
  // beside it and not inside. A cancelled dialog has returned above and leaves the old value.
  lastFolder = dirname(first);
  return answer.filePaths;
}

/**
 * Never rejects, so one missing path among many can't fail the whole `Promise.all` of the channel.
 * `stat` follows links: one to a folder is a `directory`, and whatever else exists is a `file`.
 */
async function classifyPath(path: string): Promise<ClassifiedPath> {
  const type = await stat(path).then(
    (found) => (found.isDirectory() ? 'directory' : 'file'),
    () => 'unknown' as const,
  );
  return { path, name: basename(path), type };
}

async function askAboutRequest(main: MainWindow, title: string, message: string) {
  try {
    const options = {
      type: 'warning' as const,
      title,
      message: title,
      detail: message,
      buttons: ['Open', 'Dismiss'],
      defaultId: 0,
      cancelId: 1,
    };
    const window = main.getMainWindow();
    // Over one that lies in the Dock, a Mac would stand still until it is answered.
    const response = window?.isVisible()
      ? (await dialog.showMessageBox(window, options)).response
      : await showBox(options);
    // Button 0 is Open. Closing the box with Escape gives `cancelId`, 1, and so counts as Dismiss.
    if (response !== 0) return { action: 'dismiss' as const };
    main.showMainWindow();
    return { action: 'open' as const };
  } catch (error) {
    // The page gets a failure as a value with `error` in place of `action`.
    console.error('AI request dialog error:', error);
    return { error: messageOf(error) };
  }
}
