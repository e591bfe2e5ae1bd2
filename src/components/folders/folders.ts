import { waitForPerson } from '@/src/quarn-client/remembered-person';
import { type CollabOpenFile, type CollabTerminal, useCollabStore, workspacesOfOthers } from './collab-store';

/**
 * The ways from one folder to another. The store starts each folder afresh; what is still being written in a folder
 * and the shells that run there are put aside here, and are back when the folder is.
 */
interface PutAside {
  files: readonly CollabOpenFile[];
  terminals: readonly CollabTerminal[];
}
let aside = new Map<string, PutAside>();
const asideOfOthers = waitForPerson(
  () => aside,
  (theirs = new Map()) => {
    aside = theirs;
  },
);

export const openCollabFolder = (path: string, name: string) =>
  leaveFor(() => useCollabStore.getState().setRootPath(path, name));

export function switchFolder(tabId: string): void {
  const { activeCollabTabId, setActiveCollabTab } = useCollabStore.getState();
  if (tabId !== activeCollabTabId) leaveFor(() => setActiveCollabTab(tabId));
}

/** Forgets what was put aside of the folder. Answers the shells that are to be ended. */
export function closeCollabFolder(tabId: string): readonly CollabTerminal[] {
  const { collabTabs, activeCollabTabId, removeCollabTab } = useCollabStore.getState();
  const folder = collabTabs.find(({ id }) => id === tabId)?.rootPath;
  const { terminals } = workIn(folder);
  if (tabId === activeCollabTabId) {
    leaveFor(() => removeCollabTab(tabId), folder);
  } else {
    if (folder) aside.delete(folder);
    removeCollabTab(tabId);
  }
  return terminals;
}

/** The files of a folder, open or not, that were changed and not saved. */
export const unsavedIn = (folder: string) => workIn(folder).files;

/** Whether anything would be lost if the page went away now. */
export const hasUnsavedFiles = () =>
  [useCollabStore.getState(), ...workspacesOfOthers()].some(({ openFiles }) =>
    openFiles.some(({ isDirty }) => isDirty),
  ) ||
  [aside, ...asideOfOthers()].some((folders) => [...folders.values()].some(({ files }) => files.length > 0));

function workIn(folder: string | null | undefined): PutAside {
  const { rootPath, openFiles, terminals } = useCollabStore.getState();
  if (folder === rootPath) return { files: openFiles.filter(({ isDirty }) => isDirty), terminals };
  return (folder && aside.get(folder)) || { files: [], terminals: [] };
}

function leaveFor(enter: () => void, forgotten?: string): void {
  const { rootPath, showTerminal } = useCollabStore.getState();
  if (rootPath) aside.set(rootPath, workIn(rootPath));
  if (forgotten) aside.delete(forgotten);
  enter();

  const store = useCollabStore.getState();
  const kept = store.rootPath && aside.get(store.rootPath);
  if (!kept) return;
  aside.delete(store.rootPath!);
  for (const file of kept.files) store.addOpenFile(file);
  for (const terminal of kept.terminals) store.addTerminal(terminal);
  store.setShowTerminal(showTerminal);
}
