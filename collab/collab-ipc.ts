/*
 * Connects page requests about files, folders and applications to the functions that carry them
 * out, and clears the session's state at the end. Reading, listing and searching pass straight
 * through. Requests that alter the disk run through wrappers that wait for the outcome and tell
 * the rest of the program only of a success. Requests to open something go through `done`, so a
 * throw reaches the page as an answer.
 */
import type { CollabRequests } from '@/common/channels/files';
import { mimeTypeOf } from '@/common/files/mime-types.pure';
import { noteChangedCode } from '@/quarn/daemon/apps/dev-servers';
import { announceChange } from '@/system/changes';
import { processAlive } from '@/system/child-registry';
import { answerPages } from '@/system/page-channels';
import { approveDirectory, forgetApprovedRoots } from './access-roots';
import { getResolvedMap, initAppResolver } from './app-resolver';
import { defaultApplicationForFile, forgetDefaultApplications } from './default-application';
import { done } from './done';
import {
  createDirectory,
  createFile,
  deleteEntry,
  readAsDataUrl,
  readFileText,
  renameEntry,
  writeBase64,
  writeFileText,
} from './file-access';
import { listDirectory, listDirectoryShallow } from './folder-listing';
import { searchInDirectory } from './folder-search';
import { stopWatching, watchDirectory } from './folder-watch';
import { openInApp, openInBrowser } from './open-in-app';
import { openOwnersFile, revealPath } from './open-path';

/** How pages reach the files of this computer. */
export function setupCollabIPC(): void {
  // Only the folder is handed on to `approveDirectory`. Its second argument, which with `false`
  // refuses without asking, stays out of a page's reach.
  answerPages<CollabRequests>({
    'collab:approveDirectory': (_page, folder) => approveDirectory(folder),
    'collab:listDirectory': (_page, folder) => listDirectory(folder),
    'collab:listDirectoryShallow': (_page, folder) => listDirectoryShallow(folder),
    'collab:readFile': (_page, path) => readFileText(path),
    'collab:readFileAsDataUrl': (_page, path, most) => readAsDataUrl(path, most),
    'collab:writeFile': (_page, path, text) => written(path, writeFileText(path, text)),
    'collab:writeFileBase64': (_page, path, base64) => written(path, writeBase64(path, base64)),
    'collab:createFile': (_page, path, text) => changed(createFile(path, text)),
    'collab:createDirectory': (_page, path) => changed(createDirectory(path)),
    'collab:deleteEntry': (_page, path) => written(path, deleteEntry(path)),
    'collab:renameEntry': (_page, from, to) => written(to, renameEntry(from, to)),
    'collab:searchInDirectory': (_page, folder, query, options) => searchInDirectory(folder, query, options),
    'collab:watchDirectory': (_page, folder) => watchDirectory(folder),
    'collab:unwatchDirectory': () => {
      // The answer is a success even when nothing was being watched, so a page may stop twice.
      if (stopWatching()) console.log('[Collab] Stopped watching directory');
      return { success: true as const };
    },

    'collab:openInNativeApp': (_page, path) => done(() => openOwnersFile(path)),
    'collab:openInFinder': (_page, path) => done(() => revealPath(path)),
    'collab:openUrlInBrowser': (_page, url) => done(() => openInBrowser(url)),
    'files:get-default-application': (_page, path) => defaultApplicationForFile(path),
    'localArtifact:getResolvedApps': getResolvedMap,
    'localArtifact:checkProcess': (_page, pid) => ({ alive: pid > 0 && processAlive(pid) }),
    'localArtifact:openInApp': (_page, params) => done(() => openInApp(params)),
  });
  console.log('[Collab] IPC handlers registered');

  // Not awaited, so setup returns at once, and pages may ask for the resolved apps before this has
  // finished.
  void initAppResolver();
}

/** An app that runs from the file shows it as it is now, or that it is gone. */
async function written<T extends { success: boolean }>(path: string, writing: Promise<T>): Promise<T> {
  // A write that rejects leaves here, so neither the announcement nor the note below happens for
  // it.
  const outcome = await changed(writing);
  // After a rename this is the new path, after a deletion the one that is gone. `Photo.JPG` counts
  // as `image/jpeg`, so `withPictures` is true for it.
  if (outcome.success) noteChangedCode(path, { withPictures: mimeTypeOf(path).startsWith('image/') });
  return outcome;
}

/** What lies in an app's folder is shown in other places, too, such as whether its test site has the latest work. */
async function changed<T extends { success: boolean }>(change: Promise<T>): Promise<T> {
  const outcome = await change;
  // An orderly refusal such as “File already exists” resolves with `success: false`. Nothing
  // changed on disk then, and nothing is announced.
  if (outcome.success) announceChange({ kind: 'app-files' });
  return outcome;
}

/** Leaves nothing approved. The grants to read single files stay for the next start. */
export function cleanupCollabIPC(): void {
  // Approvals go last. From then on the path check refuses even the app folders.
  stopWatching();
  forgetDefaultApplications();
  forgetApprovedRoots();
  console.log('[Collab] IPC handlers cleaned up');
}
