'use client';

import { File, Search, TextSearch } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import { toast } from 'sonner';
import type { FileTreeEntry } from '@/common/channels/files';
import { MADE_IN_APPS } from '@/common/files/made-folders.pure';
import { fileNameOf, joinPath } from '@/common/files/path-text.pure';
import { isBinaryPreviewFile, previewKindOf } from '@/common/files/preview-kind.pure';
import { MOST_WRITTEN_BYTES } from '@/common/files/upload-limit';
import { messageOf } from '@/common/text/error-message.pure';
import { fileAsDataUrl } from '@/src/components/common/file-upload';
import { KeepsState } from '@/src/components/common/kept-state';
import { ArtifactDialog } from '@/src/components/files/artifact-dialog';
import { getFileIcon } from '@/src/components/files/file-icons';
import { moveEntry } from '@/src/components/folders/disk-files';
import { readOpenFolders, useLooks, useOpenFolder } from '@/src/components/folders/folder-reads';
import { FolderTree } from '@/src/components/folders/folder-tree';
import { QuickOpenDialog } from '@/src/components/folders/quick-open';
import { ToolButton } from '@/src/components/folders/tool-button';
import { cn, EmptyState } from '@/src/components/kit';
import { isShortcut, shortcutKey } from '@/src/components/kit/shortcut';
import { useWindowKeys } from '@/src/components/kit/use-window-keys';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { moveDrafts, useUnsavedIn } from './code-drafts';
import { FileEditor, type FilePlace } from './file-editor';
import { FindInFolder } from './find-in-folder';

/**
 * Kinds of preview that open in the dialog instead of the text editor. A name ending in .csv is
 * kept out of this check, so it can be edited as text even if its kind is listed here.
 */
const DOCUMENTS = ['pdf', 'document', 'pptx', 'spreadsheet'];

/**
 * Looks at the first part of the path alone: for "a/b/c.ts" that is "a". A folder with one of
 * these names deeper down therefore stays visible. The tree and the file finder share this test,
 * so what one hides the other doesn't offer. Splitting a text gives at least one part, hence the
 * exclamation mark.
 */
const isWritten = ({ relativePath }: FileTreeEntry) => !MADE_IN_APPS.has(relativePath.split('/', 1)[0]!);

/** Whether there is more to see of it than its text. */
const isLookedAt = (name: string) =>
  isBinaryPreviewFile(name) || (!name.endsWith('.csv') && DOCUMENTS.includes(previewKindOf({ name })));

/** What has keys of its own: a message being written, a terminal, whatever lies over the page. */
const OTHERS = 'input, textarea, [contenteditable], [role=dialog]';

/**
 * Keys together with Cmd or Ctrl, for whoever is in the panel or in nothing else: who has just opened it is on its tab still.
 * Answers where to put the panel.
 */
function useFinderKeys(goToFile: () => void, searchFolder: () => void) {
  // The caller has to put this on the outermost element of the panel. Otherwise fields inside the
  // panel would count as foreign, and the keys would do nothing while somebody types in them.
  const panel = useRef<HTMLDivElement>(null);
  // Before the editor takes them for its own search.
  useWindowKeys((event) => {
    const key = isShortcut(event) ? shortcutKey(event) : '';
    // F counts only together with Shift. Without it the result is null and the event goes on
    // untouched, so a search within the open file can still have it.
    const find = key === 'p' ? goToFile : key === 'f' && event.shiftKey ? searchFolder : null;
    const target = event.target as Element;
    // Inside the panel the keys work from anywhere, fields included. Outside, they work from a
    // plain button or the page itself, but not from within something that matches OTHERS: with the
    // cursor in a message box, closest finds the textarea and the event is left alone.
    if (!find || (!panel.current?.contains(target) && target.closest(OTHERS))) return;
    // Keeps the browser from acting on the same keys, such as printing on Ctrl or Cmd + P.
    event.preventDefault();
    event.stopPropagation();
    find();
  }, true);
  return panel;
}

/** What lies in a folder: to find, to read, to change. */
export function FolderFiles({ folder }: { folder: string }) {
  const opening = useOpenFolder(folder);
  // Agents write here meanwhile.
  useLooks(opening.isOpen ? folder : null);
  // The file in the editor, relative to the folder, and where in it to go. In a narrow panel the
  // list is hidden while this is set, so setting it to null is also the way back to the list.
  const [opened, setOpened] = useState<{ path: string; place?: FilePlace } | null>(null);
  // The file shown in the dialog. It is kept apart from the opened one, so looking at a picture
  // leaves the editor and its file as they are underneath.
  const [looked, setLooked] = useState<string | null>(null);
  const [searching, setSearching] = useState(false);
  const [going, setGoing] = useState(false);
  const upload = useUpload(folder);
  // The one way in for the tree, search hits, unsaved files, the file finder and links from the
  // editor. It chooses between dialog and editor by the last part of the path. A place matters to
  // the editor alone and is dropped for the dialog.
  const open = (path: string, place?: FilePlace) =>
    isLookedAt(fileNameOf(path)) ? setLooked(path) : setOpened({ path, place });

  const rename = async (from: string, to: string) => {
    // The disk comes first. If the move fails, this throws, and both the drafts and the open file
    // keep the old path, which is still the right one.
    await moveEntry(folder, from, to);
    // Unsaved text is moved under the new full path, so that it isn't left behind under a name
    // that no longer exists.
    moveDrafts(joinPath(folder, from), joinPath(folder, to));
    // The slash on both sides makes this match the renamed file itself and whatever lies in a
    // renamed folder, but not a neighbour whose name merely begins alike. For "src/a", the open
    // file "src/a/b.ts" matches and "src/ab.ts" doesn't.
    if (opened && `${opened.path}/`.startsWith(`${from}/`)) {
      // Swaps the front of the path and keeps the rest: "src/a" renamed to "src/c" turns
      // "src/a/b.ts" into "src/c" plus "/b.ts". The place is left out, so the editor, which is
      // mounted anew for the new path, doesn't jump to an old search hit.
      setOpened({ path: to + opened.path.slice(from.length) });
    }
  };
  const panel = useFinderKeys(
    () => setGoing(true),
    () => setSearching(true),
  );
  // Null stays null, which is what keeps the dialog closed.
  const lookedPath = looked && joinPath(folder, looked);
  return (
    <div
      ref={panel}
      className="@container flex min-h-0 flex-1 flex-col overflow-hidden rounded-lg border bg-surface"
    >
      <div className="flex min-h-0 flex-1">
        <div
          className={cn(
            'flex min-h-0 w-full flex-col @2xl:w-64 @2xl:shrink-0 @2xl:border-r',
            opened && 'hidden @2xl:flex',
          )}
        >
          {searching ? (
            <FindInFolder folder={folder} onOpenHit={open} onClose={() => setSearching(false)} />
          ) : (
            <>
              <div className="flex h-9 shrink-0 items-center gap-0.5 border-b px-1.5">
                <span className="flex-1 pl-1.5 text-faint text-xs">Files</span>
                <ToolButton label="Go to file (Ctrl or Cmd + P)" onClick={() => setGoing(true)}>
                  <Search aria-hidden="true" />
                </ToolButton>
                <ToolButton
                  label="Find in folder (Ctrl or Cmd + Shift + F)"
                  onClick={() => setSearching(true)}
                >
                  <TextSearch aria-hidden="true" />
                </ToolButton>
              </div>
              <Unsaved folder={folder} front={opened?.path} onOpen={open} />
              <div className="min-h-0 flex-1">
                <FolderTree
                  folder={opening}
                  isShown={isWritten}
                  rootPath={folder}
                  selectedPath={opened?.path}
                  onOpen={open}
                  onRename={rename}
                  onDeleted={(gone) => {
                    // The same comparison as for renaming: deleting "src" also closes "src/a.ts",
                    // while "src-old/a.ts" stays open.
                    if (opened && `${opened.path}/`.startsWith(`${gone}/`)) setOpened(null);
                  }}
                  onUpload={upload.choose}
                  onReveal={(path) => void desktopApi()?.collabOpenInFinder(joinPath(folder, path))}
                  empty="Right-click here to make a file, or ask your agent for something."
                />
              </div>
            </>
          )}
        </div>
        <KeepsState>
          {opened ? (
            <FileEditor
              key={opened.path}
              folder={folder}
              relativePath={opened.path}
              place={opened.place}
              onOpen={open}
              onClose={() => setOpened(null)}
            />
          ) : (
            <div className="hidden min-w-0 flex-1 place-items-center @2xl:grid">
              <EmptyState icon={<File />} title="Select a file to view" />
            </div>
          )}
        </KeepsState>
      </div>
      {upload.field}
      {going ? (
        <QuickOpenDialog
          folder={folder}
          isFound={isWritten}
          placeholder="Go to file…"
          noMatch={(query) => `No file matches “${query}”.`}
          onPick={(path) => open(path, {})}
          onClose={() => setGoing(false)}
        />
      ) : null}
      <ArtifactDialog
        card={
          lookedPath
            ? {
                id: lookedPath,
                kind: 'file',
                title: fileNameOf(lookedPath),
                note: null,
                chips: [],
                href: lookedPath,
                local: true,
                path: lookedPath,
                action: 'open',
                created_at: '',
              }
            : null
        }
        cwd={folder}
        onClose={() => setLooked(null)}
      />
    </div>
  );
}

/** What was written and left for another file. */
function Unsaved({
  folder,
  front,
  onOpen,
}: {
  folder: string;
  /**
   * Relative to the folder, like the paths it is compared with; undefined while no file is in the
   * editor.
   */
  front: string | undefined;
  onOpen: (relativePath: string) => void;
}) {
  // The file in the editor is left out, since it is on screen already. Once another one is opened,
  // it shows up here if it still has unsaved text.
  const waiting = useUnsavedIn(folder).filter((path) => path !== front);
  if (waiting.length === 0) return null;
  return (
    <section aria-label="Not saved yet" className="shrink-0 border-b py-1">
      <h4 className="px-3 text-2xs text-faint">Not saved yet</h4>
      {waiting.map((path) => (
        <button
          key={path}
          type="button"
          title={path}
          onClick={() => onOpen(path)}
          className="bm-focus -outline-offset-2 flex h-6.5 w-full items-center gap-1.5 px-3 text-left text-sm hover:bg-accent"
        >
          {getFileIcon(fileNameOf(path), false, false, 14)}
          <span className="truncate">{fileNameOf(path)}</span>
        </button>
      ))}
    </section>
  );
}

/** Brings files from elsewhere into the folder. What is there already stays as it is. */
function useUpload(folder: string) {
  const input = useRef<HTMLInputElement>(null);
  // The folder that was picked for the upload, relative to the root. It has to last from the click
  // until the files are chosen, and a ref does that without rendering.
  const target = useRef('');
  const bring = async (files: readonly globalThis.File[]) => {
    const desktop = desktopApi();
    if (!desktop) return;
    const into = joinPath(folder, target.current);
    try {
      // Names are compared in lower case because on many disks "Readme.md" and "README.md" are the
      // same file, and writing one would replace the other.
      const there = new Set(
        (await desktop.collabListDirectoryShallow(into)).map(({ name }) => name.toLowerCase()),
      );
      for (const file of files) {
        if (there.has(file.name.toLowerCase())) {
          // Ends the loop. Of three files where the second exists already, the first has been
          // written by then and the third isn't tried.
          throw new Error(`There is already something called ${file.name} here. Rename one of them first.`);
        }
        // A data URL has its content after the first comma, and Base64 itself contains no commas,
        // so the second part is the whole content. The limit on size is handed to the reading
        // step, before anything is written.
        const base64 = (await fileAsDataUrl(file, MOST_WRITTEN_BYTES)).split(',', 2)[1] ?? '';
        const answer = await desktop.collabWriteFileBase64(joinPath(into, file.name), base64);
        // A refusal comes back as an answer and not as an exception. Throwing it here brings it to
        // the same message as the other failures and stops the remaining files.
        if (!answer.success) throw new Error(answer.error);
      }
    } catch (failure) {
      toast.error(messageOf(failure));
    }
    // Runs after a failure too, because files written before it are in the folder and should
    // appear in the tree.
    await readOpenFolders(folder);
  };
  const field: ReactNode = (
    <input
      ref={input}
      type="file"
      multiple
      hidden
      aria-label="Upload files"
      onChange={({ target: { files } }) => {
        // The list belongs to the field, so it is copied into an array before the field is emptied
        // below. Nothing waits for the upload, which reports its own failures from writing as a
        // message.
        void bring([...(files ?? [])]);
        // The same file may be chosen again.
        if (input.current) input.current.value = '';
      }}
    />
  );
  const choose = (into: string) => {
    // Must come before the click: the change event that follows carries the files but not the
    // folder they are meant for.
    target.current = into;
    input.current?.click();
  };
  return { field, choose };
}
