// @vitest-environment jsdom
import { beforeEach, expect, test } from 'vitest';
import type { FileTreeEntry } from '@/common/channels/files';
import type { DesktopApi } from '@/common/channels/window-api';
import { keepCodeDraft, useCodeDrafts } from '@/src/components/apps/code-panel/code-drafts';
import { draggedRight, fitPanels } from '@/src/components/collab/panel-sizes.pure';
import { reads } from '@/src/quarn-client/reads';
import { belongTo } from '@/src/quarn-client/remembered-person';
import { keptData } from '@/src/quarn-client/shared-read';
import { refreshOpenFiles, renameInFolder, saveFile } from './collab-files';
import { type CollabOpenFile, useCollabStore } from './collab-store';
import { findFiles } from './find-files.pure';
import { folderChanged } from './folder-reads';
import { closeCollabFolder, hasUnsavedFiles, openCollabFolder, switchFolder, unsavedIn } from './folders';
import { detectProjectType } from './project-type.pure';

/**
 * Reads the state anew on each call, since a state object taken earlier is a snapshot that doesn't
 * show later updates.
 */
const store = () => useCollabStore.getState();
const start = store();
// The `true` replaces the whole state instead of merging into it, so nothing a test added
// survives. This resets the store alone: what folders.ts has put aside lives outside it and isn't
// touched here.
beforeEach(() => useCollabStore.setState(start, true));

/**
 * An open file without unsaved text, since `content` and `savedContent` start out equal. The
 * absolute path is put under `/a`, so it matches the disk when the root is `/a` too.
 */
const file = (name: string, content = 'old'): CollabOpenFile => ({
  id: name,
  relativePath: name,
  absolutePath: `/a/${name}`,
  content,
  savedContent: content,
  language: '',
  isDirty: false,
  isLoading: false,
  fileType: 'code',
});
/** A disk with these files, by their paths. */
function disk(files: Record<string, string>) {
  const api: Partial<DesktopApi> = {
    collabReadFile: async (path) => {
      // Compared with undefined, so that an empty file can still be read and only a missing one
      // fails.
      if (files[path] === undefined) throw new Error('gone');
      return files[path];
    },
    collabWriteFile: async (path, text) => {
      // Writes go into the very object the test passed in. A test can therefore see what was
      // written, and can play another writer by changing the object itself.
      files[path] = text;
      return { success: true };
    },
    collabListDirectoryShallow: async () =>
      Object.keys(files).map((path) => {
        // The folder asked for is ignored and each file is listed by the last part of its path, so
        // the listing suits files that lie directly in the root.
        const name = path.split('/').at(-1)!;
        return { name, relativePath: name, isDirectory: false, size: 1 };
      }),
    collabRenameEntry: async (from, to) => {
      files[to] = files[from]!;
      delete files[from];
      return { success: true };
    },
  };
  // Only the calls that these tests need are there; the cast hides that the others are absent.
  window.desktopApi = api as DesktopApi;
  return files;
}

test('The neighbour follows what is closed, and each folder has one tab', () => {
  for (const name of ['1', '2', '3']) store().addOpenFile(file(name));
  store().setActiveFile('2');
  store().closeFile('2');
  // The neighbour to the right takes over: of 1, 2 and 3, closing 2 leads to 3. When 3 is then
  // closed there is none to its right, so 1 becomes active.
  expect(store().activeFileId).toBe('3');
  store().closeFile('3');
  expect(store().activeFileId).toBe('1');

  for (const id of ['t1', 't2', 't3', 't4']) store().addTerminal({ id, name: id });
  store().setActiveTerminal('t1');
  store().removeTerminal('t1');
  // Terminals go by another rule than files: after t1 it is t4, the one added last, and not t2,
  // the next one.
  expect(store().activeTerminalId).toBe('t4');

  for (const name of ['a', 'b', 'c']) store().setRootPath(`/${name}`, name);
  // The folder already has a tab, so that one is used again: there are still three, and it keeps
  // its first name, `b`.
  store().setRootPath('/b', 'Other name');
  expect(store().collabTabs).toHaveLength(3);
  expect(store()).toMatchObject({ rootPath: '/b', rootName: 'b', openFiles: [], terminals: [] });
  store().removeCollabTab(store().activeCollabTabId!);
  // Of a, b and c the middle one was closed, and as with files the right neighbour follows.
  expect(store().rootPath).toBe('/c');
  const kept = JSON.parse(localStorage.getItem('brimlet-collab')!).state;
  expect(kept).toMatchObject({ rootPath: '/c', showSidebar: true });
  // The root and the layout are written to local storage, but open files are left out of it.
  expect(kept.openFiles).toBeUndefined();
});

test('Unsaved text and running shells are back when their folder is', () => {
  openCollabFolder('/a', 'a');
  for (const name of ['clean', 'written']) store().addOpenFile(file(name));
  // Only this file becomes dirty. `clean` stays as it was, and is the counterexample for what is
  // put aside.
  store().updateFileContent('written', 'new');
  store().addTerminal({ id: 't', name: 'Terminal 1' });
  // Turned off after the shell was added, so that the test can tell whether adding it again on the
  // way back changes the setting.
  store().setShowTerminal(false);
  const [a] = store().collabTabs;

  openCollabFolder('/b', 'b');
  expect(store()).toMatchObject({ openFiles: [], terminals: [] });
  // No file is open in `/b`, so the answer has to come from what was put aside for `/a`.
  expect(hasUnsavedFiles()).toBe(true);
  switchFolder(a!.id);
  // `clean` doesn't come back, because only dirty files are put aside.
  expect(store().openFiles).toMatchObject([{ id: 'written', content: 'new', isDirty: true }]);
  expect(store()).toMatchObject({ terminals: [{ id: 't' }], showTerminal: false });

  openCollabFolder('/b', 'b');
  store().addTerminal({ id: 'u', name: 'Terminal 1' });
  // `/a` isn't the open folder now, so its files are read from what was put aside, not from the
  // store.
  expect(unsavedIn('/a')).toHaveLength(1);
  // Closing a folder in the background hands over its own shell `t` to be ended. Its unsaved file
  // is forgotten with it, while `u` in the open folder `/b` runs on.
  expect(closeCollabFolder(a!.id)).toMatchObject([{ id: 't' }]);
  expect(hasUnsavedFiles()).toBe(false);
  expect(store().terminals.map(({ id }) => id)).toEqual(['u']);
});

test('Whoever signs in next finds none of it, and who comes back finds theirs', () => {
  belongTo('ada');
  openCollabFolder('/a', 'a');
  store().addOpenFile(file('written'));
  store().updateFileContent('written', 'new');
  store().addTerminal({ id: 't', name: 'Terminal 1' });
  // Leaving `/a` puts its file and shell aside, so the change of person below has to carry over
  // both the store and what lies outside it.
  openCollabFolder('/b', 'b');
  keepCodeDraft('/app/x', 'typed', 'read');
  // Null stands for nobody being signed in. It must hide the work just as another person does.
  for (const somebodyElse of [null, 'bob']) {
    belongTo(somebodyElse);
    expect(store()).toMatchObject({ rootPath: null, collabTabs: [], openFiles: [], terminals: [] });
    expect(useCodeDrafts.getState()).toEqual({});
    // The window still holds it.
    expect(hasUnsavedFiles()).toBe(true);
  }
  // Gives bob a folder of his own, so that the last lines can show that neither workspace leaks
  // into the other.
  openCollabFolder('/c', 'c');

  belongTo('ada');
  expect(store()).toMatchObject({ rootPath: '/b', collabTabs: [{ rootPath: '/a' }, { rootPath: '/b' }] });
  expect(useCodeDrafts.getState()).toHaveProperty(['/app/x', 'text'], 'typed');
  // The tabs alone don't prove much: the text and the shell return only if what was put aside for
  // ada is hers again as well.
  switchFolder(store().collabTabs[0]!.id);
  expect(store()).toMatchObject({ openFiles: [{ content: 'new' }], terminals: [{ id: 't' }] });
  belongTo('bob');
  expect(store().rootPath).toBe('/c');
});

test('Saving never overwrites what others wrote, nor calls saved what was typed meanwhile', async () => {
  const files = disk({ '/a/x': 'old' });
  store().setRootPath('/a', 'a');
  store().addOpenFile(file('x'));
  store().updateFileContent('x', 'mine');
  // Changes the disk behind the store's back while the open file has unsaved text.
  files['/a/x'] = 'theirs';
  await refreshOpenFiles();
  // Without the second argument a save that would replace foreign text is refused, and says why,
  // so the caller can ask first.
  expect(await saveFile('x')).toEqual({ saved: false, changedOnDisk: true });
  expect(files['/a/x']).toBe('theirs');

  // Passing true writes in spite of the change. The promise isn't awaited yet, so that the next
  // line can type while the save is under way.
  const saving = saveFile('x', true);
  store().updateFileContent('x', 'mine and more');
  expect(await saving).toEqual({ saved: true });
  expect(files['/a/x']).toBe('mine');
  // What counts as saved is the text that was written, `mine`, and not what the field holds by
  // then. The file therefore stays dirty with `mine and more`.
  expect(store().openFiles[0]).toMatchObject({ savedContent: 'mine', isDirty: true });

  // This needs no force, as the disk still holds `mine`, the text last saved. The file is clean
  // afterwards, so the refresh below may take over the new text from the disk.
  await saveFile('x');
  files['/a/x'] = 'by an agent';
  await refreshOpenFiles();
  expect(store().openFiles[0]).toMatchObject({ content: 'by an agent', isDirty: false });

  // An agent that tidies up moves files; nobody wants the old one back beside the new one unasked.
  delete files['/a/x'];
  store().updateFileContent('x', 'mine again');
  expect(await saveFile('x')).toEqual({ saved: false, isGone: true });
  expect(files).toEqual({});
  // Forcing is also the way to bring back a file that is gone.
  expect(await saveFile('x', true)).toEqual({ saved: true });
  expect(files['/a/x']).toBe('mine again');
});

test('A file follows what takes the place of a folder above it', async () => {
  const files = disk({ '/a/src/lib/x': 'of one branch' });
  store().setRootPath('/a', 'a');
  store().addOpenFile(file('src/lib/x', 'of one branch'));
  files['/a/src/lib/x'] = 'of another';
  // `sr` begins the path `src/lib/x` as text but isn't a folder above it, so the open file must
  // not be read again. Only the whole name `src` counts.
  await refreshOpenFiles([{ path: 'sr', names: [], entries: null }]);
  expect(store().openFiles[0]!.content).toBe('of one branch');
  await refreshOpenFiles([{ path: 'src', names: [], entries: null }]);
  expect(store().openFiles[0]!.content).toBe('of another');
});

test('A new name replaces no other file, and open files go along', async () => {
  const files = disk({ '/a/x': '1', '/a/y': '2' });
  store().setRootPath('/a', 'a');
  store().addOpenFile(file('x'));
  // `Y` and `y` differ on this disk, yet the rename is refused: names are compared without regard
  // to case, since many file systems would take them for the same file.
  await expect(renameInFolder('/a', 'x', 'Y')).rejects.toThrow('already something called Y');
  await renameInFolder('/a', 'x', 'z.md');
  expect(files).toEqual({ '/a/z.md': '1', '/a/y': '2' });
  // The kind of file is worked out again from the new ending, besides the path.
  expect(store().openFiles).toMatchObject([{ absolutePath: '/a/z.md', fileType: 'markdown' }]);
});

test('A few letters find a file', () => {
  const paths = ['src/lib/store.test.ts', 'store/readme.md', 'src/collab-store.ts', 'src/store.ts'];
  const files = paths.map((relativePath) => ({ relativePath, name: relativePath.split('/').at(-1)! }));
  const found = (query: string) => findFiles(files, query).map(({ relativePath }) => relativePath);
  // The file called just `store` comes first, and the one where only the folder matches comes
  // last.
  expect(found('store')).toEqual([paths[3], paths[2], paths[0], paths[1]]);
  // The letters needn't be neighbours, only in order: c, b, s and t all occur that way in
  // `collab-store`.
  expect(found('cbst')[0]).toBe(paths[2]);
  // A slash in the query reaches into the folders of the path, and case doesn't matter.
  expect(found('lib/STO')).toEqual([paths[0]]);
  expect(found('nothing')).toEqual([]);
});

test('Names tell the kind of project; panels leave room for the talk', () => {
  // Each row sits on a border between two kinds: package.json is backend until a web folder joins
  // it, and android without ios doesn't make a mobile project.
  const kinds = [
    ['package.json Dockerfile', 'backend'],
    ['package.json app', 'web'],
    ['android package.json vite.config.ts', 'web'],
    ['android ios package.json', 'mobile'],
    ['readme.md', 'unknown'],
  ];
  for (const [names, kind] of kinds) expect(detectProjectType(new Set(names!.split(' ')))).toBe(kind);

  // Dragging by -900 asks for 500 + 900 = 1400, but beside a sidebar of 240 in 1200 only 640 is
  // granted, which leaves 320. In the narrower window of 700 the panel still gets 300.
  expect(draggedRight(500, -900, 1200, 240)).toBe(640);
  expect(draggedRight(500, -900, 700, 240)).toBe(300);
  const both = { sidebar: true, right: true };
  // Together 740 of 900 would leave 160 in the middle; both shrink, to 530 in all, which leaves
  // 370.
  expect(fitPanels({ sidebar: 240, right: 500 }, both, 900)).toEqual({ sidebar: 150, right: 380 });
  // A closed panel takes no room, so its width is kept for when it opens again.
  expect(fitPanels({ sidebar: 240, right: 500 }, { sidebar: true, right: false }, 600).right).toBe(500);
});

test('What changes in a folder is put into what is known of it, however large that is', () => {
  const entry = (name: string, isDirectory = false) => ({
    name,
    relativePath: name,
    isDirectory,
    size: null,
  });
  // Put straight into the cache, so that the change has something known to work on and no disk is
  // needed.
  reads.setQueryData(
    ['folder /a'],
    ['old', 'b', 'd 2'].map((name) => entry(name)),
  );
  // `names` says what changed and `entries` what is there now. `old` is named but has no entry, so
  // it goes; `b` and `d 2` aren't named, so they stay.
  folderChanged('/a', {
    path: '',
    names: ['old', 'd 10', 'src'],
    entries: [entry('d 10'), entry('src', true)],
  });
  // Folders come before files, and numbers within names are compared as numbers: `d 2` before `d
  // 10`.
  expect(keptData<FileTreeEntry[]>('folder /a')?.map(({ name }) => name)).toEqual([
    'src',
    'b',
    'd 2',
    'd 10',
  ]);
});
