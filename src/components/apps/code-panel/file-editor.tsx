'use client';

import { ArrowLeft, ExternalLink } from 'lucide-react';
import { useCallback, useEffect, useRef, useState } from 'react';
import { BINARY_FILE } from '@/common/channels/files';
import { fileNameOf, joinPath, parentPathOf } from '@/common/files/path-text.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { CodeEditor } from '@/src/components/common/code-editor';
import { getFileIcon } from '@/src/components/files/file-icons';
import { type FileSaveOutcome, saveFileText } from '@/src/components/folders/disk-files';
import { filePathsIn } from '@/src/components/folders/folder-reads';
import { NotSaved, useInTurn } from '@/src/components/folders/viewers/saving';
import { OpenElsewhere } from '@/src/components/folders/viewers/viewer-parts';
import { Button, ErrorNote, IconButton, Spinner } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { keepCodeDraft, useCodeDrafts } from './code-drafts';

/**
 * Edits one file that others may write to at the same time. What is shown is the draft from the
 * shared store, or else the text last read from disk, which is read again every three seconds
 * while the page is visible. Typing changes only the draft; saving hands it to saveFileText
 * together with the text it was begun from, and the outcome decides whether the draft ends or
 * stays.
 */
const LOOK_MS = 3_000;

/** A place in a file, or without a line just the keyboard's; a new object goes there again. */
export interface FilePlace {
  line?: number;
  column?: number;
}

/** One file of the folder, to read and to change. */
export function FileEditor({
  folder,
  relativePath,
  place,
  onOpen,
  onClose,
}: {
  folder: string;
  relativePath: string;
  place?: FilePlace;
  onOpen: (relativePath: string) => void;
  onClose: () => void;
}) {
  const path = joinPath(folder, relativePath);
  const name = fileNameOf(relativePath);
  // Selects just this file's draft, so typing in another file doesn't render this editor.
  const draft = useCodeDrafts((drafts) => drafts[path]);
  // Null means that nothing was read yet, which differs from the empty text of an empty file.
  const [onDisk, setOnDisk] = useState<string | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [outcome, setOutcome] = useState<FileSaveOutcome | null>(null);
  // Counts finished saves. It is a ref because a read must see the current number after its await,
  // and no render depends on it.
  const saves = useRef(0);
  const read = useCallback(async () => {
    // If this is 2 and a save ends during the read, the count is 3 afterwards and the text isn't
    // taken over as the disk's. It is still returned to the caller.
    const before = saves.current;
    const text = (await desktopApi()?.collabReadFile(path)) ?? '';
    // What was read while it was saved may be the old text.
    if (before === saves.current) setOnDisk(text);
    setError(null);
    return text;
  }, [path]);
  // Agents write here meanwhile. A file that is gone stays as it was last seen.
  useEffect(() => {
    // Only this first read reports a failure; the repeated ones fail silently, and the next that
    // succeeds clears the error.
    read().catch((failure) => setError(messageOf(failure)));
    const timer = setInterval(
      () => document.visibilityState === 'visible' && void read().catch(() => {}),
      LOOK_MS,
    );
    return () => clearInterval(timer);
  }, [read]);

  const save = useInTurn(async (overwrite) => {
    // Taken from the store when the save runs, not from the render, so it is the newest text.
    // Without a draft there is nothing to save, as when the shortcut is pressed in an unchanged
    // file.
    const written = useCodeDrafts.getState()[path];
    if (!written) return;
    const end = await saveFileText(path, written.text, written.read, overwrite);
    setOutcome(end);
    if (!end.saved) return;
    // Counted before the new text is set, so a read still under way can't put the older one back.
    saves.current++;
    // If "ab" was saved and "abc" stands there by now, the draft goes on with "ab" as its base. If
    // nothing was added, text and base are equal and the draft is dropped.
    setOnDisk(written.text);
    // More may have been typed since.
    keepCodeDraft(path, useCodeDrafts.getState()[path]?.text ?? written.text, written.text);
  });
  const reload = async () => {
    // If this read fails, the next line isn't reached and the draft is kept. Otherwise equal texts
    // remove it.
    const text = await read();
    keepCodeDraft(path, text, text);
  };
  // Must be ?? and not ||, because a draft in which everything was deleted is an empty text and
  // still counts.
  const text = draft?.text ?? onDisk;
  // A change keeps the base that the draft began with, although the repeated reads move onDisk on.
  // With onDisk as the base each time, an agent's change would pass for known, and saving would no
  // longer notice it.
  return (
    <section aria-label={name} className="flex min-h-0 min-w-0 flex-1 flex-col">
      <header className="flex h-9 shrink-0 items-center gap-1.5 border-b pr-1.5 pl-3">
        <IconButton label="Back to files" size="tool" className="-ml-2 @2xl:hidden" onClick={onClose}>
          <ArrowLeft />
        </IconButton>
        {getFileIcon(name, false, false, 14)}
        <span className="min-w-0 truncate" title={relativePath}>
          {name}
          <span className="ml-2 text-faint text-xs">{parentPathOf(relativePath)}</span>
        </span>
        <span className="flex-1" />
        {draft ? (
          <Button size="xs" onClick={() => void save()} title="Ctrl or Cmd + S">
            Save
          </Button>
        ) : null}
        <IconButton
          label="Open in its own app"
          size="tool"
          onClick={() => void desktopApi()?.collabOpenInNativeApp(path)}
        >
          <ExternalLink />
        </IconButton>
      </header>
      {draft ? <NotSaved outcome={outcome} onSave={save} onReload={reload} /> : null}
      {text !== null ? (
        <CodeEditor
          className="flex-1"
          label={name}
          filename={name}
          keptAs={path}
          value={text}
          reveal={place}
          onChange={(next) => keepCodeDraft(path, next, draft?.read ?? onDisk ?? '')}
          onSave={() => void save()}
          onOpenFile={onOpen}
          currentFileRelativePath={relativePath}
          allRelativePaths={() => filePathsIn(folder)}
        />
      ) : error === BINARY_FILE ? (
        <OpenElsewhere file={{ relativePath, absolutePath: path }} />
      ) : error ? (
        // It is tried again all the time.
        <ErrorNote className="m-3" reason={error} />
      ) : (
        <Spinner className="m-3" />
      )}
    </section>
  );
}
