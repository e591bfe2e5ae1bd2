/*
 * Holds the state of a workspace around one folder: its tabs, open files, terminals, panels and
 * selections. Entering a tab sets the folder and empties what belonged to the one before, so files
 * and terminals are not kept per tab. Edits go through `changeFile`, which compares the text with
 * what was last on the disk to tell whether a file is dirty; reading and saving are up to the
 * callers, who report back with `markFileSaved`. Only the folder, the tabs and a few choices of
 * view are persisted. When they are read again, they are laid over the start values, not over the
 * state at hand.
 */
import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import type { FileTreeEntry } from '@/common/channels/files';
import { fileNameOf, joinPath } from '@/common/files/path-text.pure';
import { type FilePreviewType, getFilePreviewType } from '@/common/files/preview-kind.pure';
import { waitForPerson } from '@/src/quarn-client/remembered-person';

/**
 * A folder that can be returned to. `addCollabTab` looks for the path first, so a folder doesn't
 * get a second tab.
 */
export interface CollabTab {
  id: string;
  rootPath: string;
  rootName: string;
}

export interface CollabOpenFile {
  id: string;
  /**
   * Counted from `rootPath`, with '/' between the parts. `moveOpenFiles` works on this one and
   * derives `absolutePath` from it.
   */
  relativePath: string;
  absolutePath: string;
  /** Its text as it is being edited, or a data URL. */
  content: string;
  /**
   * The text the disk had when it was last read or written. `saveFile` hands it over along with
   * the new text, so that a change made by somebody else in between can be noticed.
   */
  savedContent: string;
  language: string;
  /**
   * Derived: true while `content` differs from `savedContent`. refreshOpenFiles leaves such a file
   * alone, so that it doesn't overwrite what is being typed.
   */
  isDirty: boolean;
  /**
   * True from the moment the file is added until its reading has ended, well or badly;
   * refreshOpenFiles skips it until then.
   */
  isLoading: boolean;
  fileType: FilePreviewType;
  /** Reading it failed; what is shown in its place must never be written into it. */
  isUnreadable?: boolean;
}

export interface CollabTerminal {
  id: string;
  name: string;
}

/**
 * For a file it carries the id only; the text stays in `openFiles`, so there is no second copy to
 * keep up to date.
 */
type RightPanelContent = { type: 'none' } | { type: 'file'; fileId: string } | { type: 'preview-summary' };
export type ProjectType = 'mobile' | 'web' | 'backend' | 'unknown';

interface CollabState {
  rootPath: string | null;
  rootName: string;
  collabTabs: readonly CollabTab[];
  activeCollabTabId: string | null;
  openFiles: readonly CollabOpenFile[];
  activeFileId: string | null;
  terminals: readonly CollabTerminal[];
  activeTerminalId: string | null;
  rightPanel: string;
  detectedUrls: readonly string[];
  /**
   * Newest first, without duplicates, and no longer than MOST_OUTPUT_FILES.
   */
  recentOutputFiles: readonly string[];
  showTerminal: boolean;
  selectedCollabTaskId: string | null;
  /** A conversation with the voice assistant that is read in the place of a task. */
  selectedVoiceId: string | null;
  showSidebar: boolean;
  rightPanelContent: RightPanelContent;
  fileEntries: readonly FileTreeEntry[];
  collabMode: string;
  projectType: ProjectType;
  activePreviewUrl: string | null;
  /**
   * By terminal id; a new line takes the place of the one before.
   */
  terminalLastLines: Readonly<Record<string, string>>;
}

interface CollabActions {
  setRootPath: (path: string, name: string) => void;
  addCollabTab: (path: string, name: string) => void;
  removeCollabTab: (id: string) => void;
  setActiveCollabTab: (id: string) => void;
  clearWorkspace: () => void;
  addOpenFile: (file: CollabOpenFile) => void;
  closeFile: (id: string) => void;
  setActiveFile: (id: string | null) => void;
  updateFileContent: (id: string, content: string) => void;
  /** `written`: what got to the disk, where more was typed since. */
  markFileSaved: (id: string, written?: string) => void;
  setFileUnreadable: (id: string) => void;
  setFileLoading: (id: string, isLoading: boolean) => void;
  /** A file or folder got another place; what is open of it goes along. */
  moveOpenFiles: (from: string, to: string) => void;
  openFileInPanel: (id: string) => void;
  addTerminal: (terminal: CollabTerminal) => void;
  removeTerminal: (id: string) => void;
  setActiveTerminal: (id: string | null) => void;
  setShowTerminal: (showTerminal: boolean) => void;
  setRightPanel: (rightPanel: string) => void;
  setSelectedCollabTaskId: (id: string | null) => void;
  setSelectedVoiceId: (id: string | null) => void;
  setShowSidebar: (showSidebar: boolean) => void;
  setRightPanelContent: (content: RightPanelContent) => void;
  setFileEntries: (entries: readonly FileTreeEntry[]) => void;
  addDetectedUrl: (url: string) => void;
  removeDetectedUrl: (url: string) => void;
  clearDetectedUrls: () => void;
  addRecentOutputFile: (path: string) => void;
  clearRecentOutputFiles: () => void;
  setCollabMode: (mode: string) => void;
  setProjectType: (type: ProjectType) => void;
  setActivePreviewUrl: (url: string | null) => void;
  updateTerminalLastLine: (id: string, line: string) => void;
}

/** What belongs to the open folder. */
const EMPTY_FOLDER = {
  openFiles: [],
  activeFileId: null,
  terminals: [],
  activeTerminalId: null,
  detectedUrls: [],
  recentOutputFiles: [],
  fileEntries: [],
} satisfies Partial<CollabState>;

/**
 * The state before anybody has opened a folder. `merge` starts from it too, so a field that isn't
 * persisted goes back to its value here when the store is read again.
 */
const START: CollabState = {
  ...EMPTY_FOLDER,
  rootPath: null,
  rootName: '',
  collabTabs: [],
  activeCollabTabId: null,
  rightPanel: 'none',
  showTerminal: false,
  selectedCollabTaskId: null,
  selectedVoiceId: null,
  showSidebar: true,
  rightPanelContent: { type: 'none' },
  collabMode: 'default',
  projectType: 'unknown',
  activePreviewUrl: null,
  terminalLastLines: {},
};

const MOST_OUTPUT_FILES = 20;

/**
 * Sets the three fields together, so that tab and folder agree. Without a tab they become null,
 * null and an empty name.
 */
const shownFolder = (tab: CollabTab | undefined) => ({
  activeCollabTabId: tab?.id ?? null,
  rootPath: tab?.rootPath ?? null,
  rootName: tab?.rootName ?? '',
});

/** What takes the place of the one at `index` once it is gone: the next one, else the last. */
const successor = <T>(remaining: readonly T[], index: number) => remaining[index] ?? remaining.at(-1);

/** The workspace around one folder of this computer. It forgets and remembers, and touches no file or shell itself. */
export const useCollabStore = create<CollabState & CollabActions>()(
  persist(
    (set, get) => {
      // Gives the file with this id the changed fields and leaves the others as they are. An id
      // that is no longer open changes nothing, so an answer that comes after closing does no
      // harm.
      const changeFile = (id: string, change: (file: CollabOpenFile) => Partial<CollabOpenFile>) =>
        set(({ openFiles }) => ({
          openFiles: openFiles.map((file) => (file.id === id ? { ...file, ...change(file) } : file)),
        }));
      // Open files and terminals are dropped from the store, also when the tab entered is the one
      // already shown. The selected task and voice conversation go as well.
      const enter = (tab: CollabTab) =>
        set({ ...shownFolder(tab), ...EMPTY_FOLDER, selectedCollabTaskId: null, selectedVoiceId: null });

      return {
        ...START,
        // The same as adding a tab: a folder that is known is entered again, a new one gets its
        // tab first.
        setRootPath: (path, name) => get().addCollabTab(path, name),
        addCollabTab: (rootPath, rootName) => {
          const { collabTabs } = get();
          const known = collabTabs.find((tab) => tab.rootPath === rootPath);
          if (known) return enter(known);
          // The random number in base 36 reads like '0.k3f9x2m1ab'; skipping the first two
          // characters and taking up to eight gives 'k3f9x2m1'.
          const tab = { id: Math.random().toString(36).slice(2, 10), rootPath, rootName };
          set({ collabTabs: [...collabTabs, tab] });
          enter(tab);
        },
        removeCollabTab: (id) => {
          const { collabTabs: tabs, activeCollabTabId } = get();
          const collabTabs = tabs.filter((tab) => tab.id !== id);
          // Closing a tab in the background leaves the shown folder and its files alone.
          if (id !== activeCollabTabId) return set({ collabTabs });
          // The index is that of the old list, where the next tab moves up into the gap. Of A, B,
          // C, closing B (1) looks at [A, C] and gives C; closing C (2) finds nothing there and
          // gives B, the last.
          const next = successor(
            collabTabs,
            tabs.findIndex((tab) => tab.id === id),
          );
          // After the last tab `next` is undefined, and no folder is shown.
          set({ collabTabs, ...shownFolder(next), ...EMPTY_FOLDER });
        },
        setActiveCollabTab: (id) => {
          const tab = get().collabTabs.find((tab) => tab.id === id);
          // An id without a tab is ignored, so the current folder keeps its files.
          if (tab) enter(tab);
        },
        // The tabs stay, so a folder can be entered again from them.
        clearWorkspace: () => set({ rootPath: null, rootName: '', ...EMPTY_FOLDER }),

        addOpenFile: (file) =>
          set(({ openFiles }) => {
            // The entry that is there wins over the one passed in, so text that isn't saved yet
            // survives. It only becomes the active file.
            const known = openFiles.find(({ absolutePath }) => absolutePath === file.absolutePath);
            return known
              ? { activeFileId: known.id }
              : { openFiles: [...openFiles, file], activeFileId: file.id };
          }),
        closeFile: (id) =>
          set(({ openFiles: files, activeFileId }) => {
            const openFiles = files.filter((file) => file.id !== id);
            if (id !== activeFileId) return { openFiles };
            // The neighbour is chosen as for tabs: the file that moves up into the gap, else the
            // last one, else none.
            const next = successor(
              openFiles,
              files.findIndex((file) => file.id === id),
            );
            return { openFiles, activeFileId: next?.id ?? null };
          }),
        setActiveFile: (activeFileId) => set({ activeFileId }),
        // Typing the saved text again makes the file clean: with 'a' saved, 'ab' is dirty and 'a'
        // is not.
        updateFileContent: (id, content) =>
          changeFile(id, ({ savedContent }) => ({ content, isDirty: content !== savedContent })),
        markFileSaved: (id, written) =>
          changeFile(id, ({ content }) => {
            // If 'ab' was written while the text grew to 'abc', 'ab' counts as saved and the file
            // stays dirty. Without `written` the current text is taken to be what the disk has.
            const savedContent = written ?? content;
            return { savedContent, isDirty: content !== savedContent };
          }),
        // `saveFile` and refreshOpenFiles pass over such a file, which keeps the error message
        // shown as its text from reaching the disk.
        setFileUnreadable: (id) => changeFile(id, () => ({ isUnreadable: true })),
        setFileLoading: (id, isLoading) => changeFile(id, () => ({ isLoading })),
        moveOpenFiles: (from, to) =>
          set(({ openFiles, rootPath }) => ({
            openFiles: openFiles.map((file) => {
              // The slash on both sides makes whole names match: 'src' takes in 'src/a.ts' and an
              // entry called 'src' itself, but not 'src2/a.ts'.
              const inside = `${file.relativePath}/`.startsWith(`${from}/`);
              if (!inside || !rootPath) return file;
              // From 'src' to 'lib', 'src/a.ts' keeps its '/a.ts' and becomes 'lib/a.ts'. For the
              // moved file itself nothing is left to append.
              const relativePath = to + file.relativePath.slice(from.length);
              // A new name may have another ending and so need another preview. The id stays, so
              // the active file and the panel still find it.
              const fileType = getFilePreviewType(fileNameOf(relativePath));
              return { ...file, relativePath, fileType, absolutePath: joinPath(rootPath, relativePath) };
            }),
          })),
        // Sets both at once, so that the active file and the one in the panel are the same. The
        // file has to be added first; that isn't checked here.
        openFileInPanel: (fileId) =>
          set({ activeFileId: fileId, rightPanelContent: { type: 'file', fileId } }),

        addTerminal: (terminal) =>
          set(({ terminals }) => ({
            terminals: [...terminals, terminal],
            activeTerminalId: terminal.id,
            showTerminal: true,
          })),
        removeTerminal: (id) =>
          set((state) => {
            const terminals = state.terminals.filter((terminal) => terminal.id !== id);
            // Removing a terminal in the background keeps the active one. Otherwise the last in
            // the list follows, not the neighbour as with files and tabs.
            const stays = id !== state.activeTerminalId;
            return {
              terminals,
              activeTerminalId: stays ? state.activeTerminalId : (terminals.at(-1)?.id ?? null),
            };
          }),
        setActiveTerminal: (activeTerminalId) => set({ activeTerminalId }),
        setShowTerminal: (showTerminal) => set({ showTerminal }),

        setRightPanel: (rightPanel) => set({ rightPanel }),
        // Task and voice conversation share one place, so setting either clears the other, even
        // when it is set to null.
        setSelectedCollabTaskId: (selectedCollabTaskId) =>
          set({ selectedCollabTaskId, selectedVoiceId: null }),
        setSelectedVoiceId: (selectedVoiceId) => set({ selectedVoiceId, selectedCollabTaskId: null }),
        setShowSidebar: (showSidebar) => set({ showSidebar }),
        setRightPanelContent: (rightPanelContent) => set({ rightPanelContent }),
        setFileEntries: (fileEntries) => set({ fileEntries }),
        // A URL that is known already keeps its position, and the list stays the same array.
        addDetectedUrl: (url) =>
          set(({ detectedUrls }) =>
            detectedUrls.includes(url) ? {} : { detectedUrls: [...detectedUrls, url] },
          ),
        removeDetectedUrl: (url) =>
          set(({ detectedUrls }) => ({ detectedUrls: detectedUrls.filter((other) => other !== url) })),
        clearDetectedUrls: () => set({ detectedUrls: [] }),
        // A path that comes up again moves to the front instead of appearing twice: 'a' added to
        // [b, a] gives [a, b]. Beyond the limit the oldest falls off.
        addRecentOutputFile: (path) =>
          set(({ recentOutputFiles: files }) => ({
            recentOutputFiles: [path, ...files.filter((file) => file !== path)].slice(0, MOST_OUTPUT_FILES),
          })),
        clearRecentOutputFiles: () => set({ recentOutputFiles: [] }),
        setCollabMode: (collabMode) => set({ collabMode }),
        setProjectType: (projectType) => set({ projectType }),
        setActivePreviewUrl: (activePreviewUrl) => set({ activePreviewUrl }),
        // Copies the record instead of writing into it, so that whoever compares references sees
        // the change.
        updateTerminalLastLine: (id, line) =>
          set(({ terminalLastLines }) => ({ terminalLastLines: { ...terminalLastLines, [id]: line } })),
      };
    },
    {
      name: 'brimlet-collab',
      // Read again for somebody else, it holds nothing of whoever was here before.
      merge: (kept, current) => ({ ...current, ...START, ...(kept as Partial<CollabState> | undefined) }),
      // Open files and terminals are left out, so text that isn't saved yet lives in memory only
      // and is gone after a reload. A new field of the state isn't persisted until it is named
      // here.
      partialize: (state) => ({
        rootPath: state.rootPath,
        rootName: state.rootName,
        collabTabs: state.collabTabs,
        activeCollabTabId: state.activeCollabTabId,
        rightPanel: state.rightPanel,
        showSidebar: state.showSidebar,
        selectedCollabTaskId: state.selectedCollabTaskId,
      }),
    },
  ),
);

/** The workspaces of people who have signed out. */
export const workspacesOfOthers = waitForPerson(useCollabStore.getState, (theirs) => {
  // Another window may have stored newer folders; only files and shells are nowhere but here.
  if (theirs?.openFiles.length || theirs?.terminals.length) useCollabStore.setState(theirs, true);
  else void useCollabStore.persist.rehydrate();
});

/**
 * Undefined when no file is active or the id is no longer open. It needs two fields only, so it
 * can serve as a selector of the store.
 */
export const activeFile = ({ openFiles, activeFileId }: Pick<CollabState, 'openFiles' | 'activeFileId'>) =>
  openFiles.find(({ id }) => id === activeFileId);
