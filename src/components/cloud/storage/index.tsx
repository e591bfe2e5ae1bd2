'use client';

import { ChevronRight, Ellipsis, HardDrive, Upload } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import { toast } from 'sonner';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { to } from '@/common/daemon/routes';
import { contentTypeFor } from '@/common/files/mime-types.pure';
import { type StoredObject, StoredObjects } from '@/common/records/stored-object';
import { formatFileSize } from '@/common/text/byte-size.pure';
import { objectAge } from '@/common/text/relative-time.pure';
import { plural } from '@/common/text/title-case.pure';
import { useViewMode } from '@/src/components/cloud/database/view-mode-toggle';
import type { TableViewMode } from '@/src/components/cloud/table-schema.pure';
import { Ago } from '@/src/components/common/ago';
import { fileAsDataUrl } from '@/src/components/common/file-upload';
import { openExternalUrl } from '@/src/components/common/open-links';
import { Picture } from '@/src/components/common/picture';
import { FolderGlyph, getFileIcon } from '@/src/components/files/file-icons';
import { selectFileName } from '@/src/components/files/select-file-name';
import {
  Button,
  ConfirmDialog,
  EmptyState,
  ErrorNote,
  IconButton,
  Input,
  Menu,
  MenuContent,
  MenuItem,
  MenuSeparator,
  MenuTrigger,
  Mono,
  Spinner,
  useBusy,
  useBusyWith,
  useScrolledTo,
} from '@/src/components/kit';
import { toldChange } from '@/src/components/records/cloud-calls';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { listFolder, objectFolder, objectName } from './objects.pure';

/**
 * 8,388,608 bytes. A file of exactly this size still passes, as only larger ones are refused. The
 * limit applies to the file itself; the base64 text that is sent is about a third longer.
 */
const MAX_BYTES = 8 * 1024 * 1024;

/** The files that a project's apps keep. */
export function CloudStoragePanel({ projectId, isAdvanced }: { projectId: string; isAdvanced?: boolean }) {
  // One request brings the files of all folders. Opening a folder only changes what listFolder
  // picks from them and asks the daemon for nothing.
  const { data, error, loading, reload } = useQuarnFetch(
    to('/projects/:projectId/storage/hierarchy', { projectId }),
    {
      reads: StoredObjects,
    },
  );
  const picker = useRef<HTMLInputElement>(null);
  // Empty at the top, otherwise a path that ends in a slash, such as 'docs/2024/'. Keys are built
  // by appending a name directly, so whoever sets it must keep that slash.
  const [folder, setFolder] = useState('');
  const [mode, toggle] = useViewMode(isAdvanced);
  // Holds the key of the object being renamed or deleted, which lets only its row show as busy.
  // Uploads have a busy flag of their own, since a new file has no row yet.
  const [busy, during] = useBusyWith();
  // The key of the row whose name is being edited; one key means that at most one row has the
  // field.
  const [renamed, rename] = useState<string | null>(null);
  // The key of the file whose deletion waits for a yes in the dialog.
  const [marked, mark] = useState<string | null>(null);
  /** Has the name of a file that is there already. */
  const [replacing, replace] = useState<File | null>(null);
  const [problem, setProblem] = useState<string | null>(null);
  const { folders, files, total } = listFolder(data?.files ?? [], folder);
  // Rows are drawn from `shown`, but the check for a name already in use goes through all of
  // `files`. Checking only the drawn rows could miss a file further down.
  const [shown, end] = useScrolledTo(files);

  // Told in two places: the toast is noticed at once, and the note in the panel stays until the
  // next attempt clears it.
  const refuse = (reason: string) => {
    setProblem(reason);
    toast.error(reason);
  };
  // Decides what happens to a picked file: refuse it, ask first or upload it. Size comes first, so
  // nobody is asked to confirm replacing a file that would then be refused. A cancelled picker
  // gives no file and changes nothing.
  const choose = (file: File | undefined) => {
    if (!file) return;
    setProblem(null);
    if (file.size > MAX_BYTES)
      return refuse(`“${file.name}” is larger than 8 MB. Choose a smaller file, or have your app store it.`);
    // Keys are full paths, so in 'docs/' a picked 'b.pdf' is compared as 'docs/b.pdf'. The same
    // name in another folder is no conflict.
    if (files.some(({ key }) => key === folder + file.name)) replace(file);
    else void upload(file);
  };
  // Reads the file, sends it and reloads the list on success only. A file that can't be read
  // becomes null and ends in `refuse`, before any request is made.
  const [isUploading, upload] = useBusy(async (file: File) => {
    const address = await fileAsDataUrl(file).catch(() => null);
    if (address === null) refuse("Couldn't read the selected file.");
    else {
      // The daemon gets the folder without its last slash, 'docs/' as 'docs', and none at all at
      // the top, where the slice leaves an empty string. A data URL looks like
      // 'data:image/png;base64,…'; what follows the first comma is the content itself.
      const body = {
        filename: file.name,
        folder: folder.slice(0, -1) || undefined,
        dataBase64: address.slice(address.indexOf(',') + 1),
      };
      const path = to('/projects/:projectId/storage/upload', { projectId });
      const words = { done: `Uploaded "${file.name}".`, failed: 'Upload failed.' };
      const outcome = await toldChange(askDaemon({ path, method: 'POST', body }), words);
      setProblem(outcome.problem);
      if (!outcome.problem) reload();
    }
  });
  // Rename and delete share this path and differ in method: PATCH carries the old and new key in
  // its body, DELETE the key in its query.
  const object = to('/projects/:projectId/storage/object', { projectId });
  // Common end of rename and delete. It takes the request as a promise, marks the object's row as
  // busy until it settles, shows any problem and reloads after success. The result is true only if
  // the change went through, which lets the caller decide whether to close its field.
  const onObject = async (
    key: string,
    change: Promise<ApiFetchResult>,
    words: { done: string; failed: string },
  ) => {
    setProblem(null);
    const outcome = await during(key, toldChange(change, words));
    setProblem(outcome.problem);
    if (!outcome.problem) reload();
    return !outcome.problem;
  };
  const saveName = async (key: string, typed: string) => {
    const name = typed.trim();
    // An empty name or the old one closes the field without a request, so pressing Enter with
    // nothing changed is harmless.
    if (!name || name === objectName(key)) return rename(null);
    // Only the last part of the key changes. For 'docs/b.pdf' and a typed 'c.pdf' the new key is
    // 'docs/c.pdf', which relies on objectFolder returning its path with the slash.
    const body = { oldKey: key, newKey: objectFolder(key) + name };
    const words = { done: `Renamed to "${name}".`, failed: 'Rename failed.' };
    // The field closes only after success. On failure it stays open with what was typed, ready for
    // another try.
    if (await onObject(key, askDaemon({ path: object, method: 'PATCH', body }), words)) rename(null);
  };

  if (loading) return <Spinner label="Reading your files…" />;
  if (!data) return <ErrorNote reason={error?.message} onRetry={reload} />;
  return (
    <div className="space-y-3">
      <div className="flex items-center gap-2">
        <Folders folder={folder} onOpen={setFolder} />
        <span className="mr-auto text-faint text-xs tabular-nums">
          {plural(total.files, 'file')} · {formatFileSize(total.size)}
        </span>
        {toggle}
        <input
          ref={picker}
          type="file"
          hidden
          aria-label="File to upload"
          onChange={({ target }) => {
            const file = target.files?.[0];
            // Has to come after the file was taken out, because clearing the input empties its
            // file list. Without clearing, picking the same file again would fire no change event,
            // for instance after a failed upload.
            target.value = '';
            choose(file);
          }}
        />
        <Button
          size="sm"
          onClick={() => picker.current?.click()}
          loading={isUploading}
          icon={<Upload aria-hidden="true" />}
        >
          Upload
        </Button>
      </div>
      {problem ? <ErrorNote reason={problem} /> : null}
      {folders.length + files.length === 0 ? (
        <EmptyState icon={<HardDrive />} title={folder ? 'Nothing in this folder' : 'No files yet'}>
          Pictures and documents that your apps use. Upload one, or let an agent put them here.
        </EmptyState>
      ) : (
        <ul aria-label="Files" className="divide-y rounded-lg border bg-surface">
          {folders.map((name) => (
            <li key={name}>
              <button
                type="button"
                onClick={() => setFolder(folder + name)}
                className="-outline-offset-2 bm-focus flex w-full items-center gap-3 px-3 py-2 text-left text-sm hover:bg-accent/60"
              >
                <Mark>
                  <FolderGlyph size={20} />
                </Mark>
                <span className="truncate font-medium">{name.slice(0, -1)}</span>
              </button>
            </li>
          ))}
          {shown.map((object) => (
            <ObjectLine
              key={object.key}
              object={object}
              mode={mode}
              busy={busy === object.key}
              isRenaming={renamed === object.key}
              onRename={(typed) => void saveName(object.key, typed)}
              onAction={(action) => {
                // An old problem is cleared whichever action is picked. 'delete' only opens the
                // dialog; 'rename' and 'keep' both set the edited key, to this row or to none.
                setProblem(null);
                if (action === 'delete') mark(object.key);
                else rename(action === 'rename' ? object.key : null);
              }}
            />
          ))}
        </ul>
      )}
      {end}
      {replacing ? (
        <ConfirmDialog
          title={`Replace "${replacing.name}"?`}
          description="There is a file with this name here already. Your apps show the new one in its place."
          action="Replace"
          onClose={() => replace(null)}
          onConfirm={async () => {
            // Started but not awaited. The Upload button shows that it runs, and a failure appears
            // in the panel's note, so the dialog has nothing to report and gets null.
            void upload(replacing);
            return null;
          }}
        />
      ) : null}
      {marked ? (
        <ConfirmDialog
          title={`Delete "${objectName(marked)}"?`}
          description="This cannot be undone."
          action="Delete"
          onClose={() => mark(null)}
          onConfirm={async () => {
            const words = { done: `Deleted "${objectName(marked)}".`, failed: 'Delete failed.' };
            const removing = askDaemon({ path: object, method: 'DELETE', query: { key: marked } });
            // Not awaited either: the file's row shows the progress, and onObject puts up a
            // failure in the panel.
            void onObject(marked, removing, words);
            return null;
          }}
        />
      ) : null}
    </div>
  );
}

/** The way from the top to the folder that is shown. */
function Folders({ folder, onOpen }: { folder: string; onOpen: (folder: string) => void }) {
  // The slash at the end leaves an empty last part, which is cut off: 'docs/2024/' gives docs and
  // 2024. The top, an empty string, gives no parts at all, so only "Files" is shown.
  const parts = folder.split('/').slice(0, -1);
  return (
    <nav aria-label="Folder" className="flex min-w-0 items-center text-sm">
      {['Files', ...parts].map((name, at) => {
        // 'Files' takes position 0, so `at` is also the number of folders that lead to this step.
        // In 'docs/2024/' position 0 yields '', 1 yields 'docs/' and 2 yields 'docs/2024/', each
        // in the form that `folder` expects. The joined path is unique along the way and so can be
        // the React key.
        const path = parts.slice(0, at).map((part) => `${part}/`);
        return (
          <span key={path.join('')} className="flex min-w-0 items-center">
            {at > 0 ? <ChevronRight aria-hidden="true" className="size-3.5 shrink-0 text-faint" /> : null}
            <Button
              size="xs"
              variant="ghost"
              className="min-w-0 text-sm"
              aria-current={at === parts.length ? 'location' : undefined}
              onClick={() => onOpen(path.join(''))}
            >
              <span className="truncate">{name}</span>
            </Button>
          </span>
        );
      })}
    </nav>
  );
}

/**
 * The same square for folder glyphs, file icons and thumbnails, so names line up in all rows; a
 * picture that is too large is clipped.
 */
const Mark = ({ children }: { children: ReactNode }) => (
  <span className="grid size-9 shrink-0 place-items-center overflow-hidden rounded-md bg-muted">
    {children}
  </span>
);

/**
 * One file with its preview, name, size, age and menu. Renaming and deleting are only reported
 * upwards, as the panel owns those states; the row itself remembers just whether its picture
 * failed and whether the URL was copied.
 */
function ObjectLine({
  object: { key, url, size, lastModified },
  mode,
  busy,
  isRenaming,
  onRename,
  onAction,
}: {
  object: StoredObject;
  mode: TableViewMode;
  busy: boolean;
  isRenaming: boolean;
  onRename: (typed: string) => void;
  /**
   * 'keep' is what Escape sends: it ends renaming and leaves the name as it was.
   */
  onAction: (action: 'rename' | 'keep' | 'delete') => void;
}) {
  const name = objectName(key);
  // Derived from the name, not from the stored content. Parameters are cut off, so 'text/html;
  // charset=utf-8' would become 'text/html'. split yields at least one part, which is why the `!`
  // holds.
  const type = contentTypeFor(name).split(';')[0]!;
  const open = () => openExternalUrl(url);
  // Null unless this row is being renamed, because only then is the input mounted. The menu relies
  // on that when it closes.
  const field = useRef<HTMLInputElement>(null);
  // Set once the picture fails to load; the row then shows the file icon and doesn't try again
  // while it is mounted.
  const [isUnseen, setUnseen] = useState(false);
  const [copied, setCopied] = useState(false);
  // The label changes only after the clipboard has taken the text. The timer hands `false` to
  // setCopied, so "Copied!" turns back after 1.6 seconds.
  const copy = async () => {
    await navigator.clipboard.writeText(url);
    setCopied(true);
    setTimeout(setCopied, 1600, false);
  };
  return (
    <li className="flex items-center gap-3 px-3 py-2 text-sm hover:bg-accent/60">
      <Mark>
        {type.startsWith('image/') && !isUnseen ? (
          <Picture
            src={url}
            alt=""
            loading="lazy"
            onError={() => setUnseen(true)}
            className="size-full object-cover"
          />
        ) : (
          getFileIcon(name, false, false, 18)
        )}
      </Mark>
      <div className="min-w-0 flex-1">
        {isRenaming ? (
          <Input
            aria-label={`New name of ${name}`}
            ref={field}
            defaultValue={name}
            disabled={busy}
            className="h-7 max-w-md"
            onFocus={({ target }) => selectFileName(target)}
            onKeyDown={(event) => {
              // The field is uncontrolled, so the typed name is read from the element at this
              // moment. Leaving the field by a click elsewhere neither saves nor discards it.
              if (event.key === 'Enter') onRename(event.currentTarget.value);
              if (event.key === 'Escape') onAction('keep');
            }}
          />
        ) : (
          <button
            type="button"
            title="Open"
            onClick={open}
            className="bm-focus block max-w-full truncate rounded-sm font-medium hover:underline"
          >
            {name}
          </button>
        )}
        {mode === 'advanced' ? (
          <p className="mt-0.5 flex items-center gap-2 text-faint text-xs">
            <Mono className="truncate" title={key}>
              {key}
            </Mono>
            <span className="shrink-0 rounded-sm border px-1">{type}</span>
          </p>
        ) : null}
      </div>
      <span className="w-20 shrink-0 text-right text-muted-foreground text-xs tabular-nums max-sm:hidden">
        {formatFileSize(size)}
      </span>
      <span className="w-24 shrink-0 text-right text-muted-foreground text-xs max-md:hidden">
        <Ago at={lastModified} as={objectAge} />
      </span>
      <Menu>
        <MenuTrigger asChild>
          <IconButton size="sm" title="Actions" label={`Actions: ${name}`} loading={busy}>
            <Ellipsis aria-hidden="true" />
          </IconButton>
        </MenuTrigger>
        <MenuContent
          align="end"
          onCloseAutoFocus={(event) => {
            // "Rename" leads to its field, not back to the menu.
            if (!field.current) return;
            // Otherwise the closing menu would put the focus back on its trigger. Focusing the
            // field also runs its onFocus, which selects the file name for typing over.
            event.preventDefault();
            field.current.focus();
          }}
        >
          <MenuItem onSelect={open}>Open / Download</MenuItem>
          {mode === 'advanced' ? (
            <MenuItem
              onSelect={(event) => {
                // Keeps the menu open after the click, so that the label's change to "Copied!" can
                // be seen.
                event.preventDefault();
                void copy();
              }}
            >
              {copied ? 'Copied!' : 'Copy URL'}
            </MenuItem>
          ) : null}
          <MenuItem onSelect={() => onAction('rename')}>Rename</MenuItem>
          <MenuSeparator />
          <MenuItem variant="destructive" onSelect={() => onAction('delete')}>
            Delete
          </MenuItem>
        </MenuContent>
      </Menu>
    </li>
  );
}
