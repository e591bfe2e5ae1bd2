'use client';

import { Search } from 'lucide-react';
import { Dialog } from 'radix-ui';
import { type KeyboardEvent, useDeferredValue, useEffect, useId, useMemo, useRef, useState } from 'react';
import type { FileTreeEntry } from '@/common/channels/files';
import { parentPathOf } from '@/common/files/path-text.pure';
import { getFileIcon } from '@/src/components/files/file-icons';
import { cn } from '@/src/components/kit';
import { inFront } from '@/src/components/kit/front-dialog';
import { useReturnFocus } from '@/src/components/kit/use-return-focus';
import { findFiles } from './find-files.pure';
import { useWholeFolder } from './folder-reads';

interface QuickOpenProps {
  folder: string;
  /** Leaves out what nobody looks for. */
  isFound?: (entry: FileTreeEntry) => boolean;
  /** What the field asks for. */
  placeholder?: string;
  /** Said of letters that no file has. */
  noMatch?: (query: string) => string;
  /**
   * Gets the path from the folder, not an absolute one, after `onClose` was called.
   */
  onPick: (relativePath: string) => void;
  onClose: () => void;
}

/** Finds a file of a folder by its name. */
export function QuickOpenDialog(props: QuickOpenProps) {
  // Handed to the dialog below for the moment it closes, when the focus has to go somewhere.
  const returnFocus = useReturnFocus();
  return (
    <Dialog.Root open onOpenChange={(shown) => !shown && props.onClose()}>
      <Dialog.Portal>
        <Dialog.Overlay className="fixed inset-0 z-50 bg-black/20" />
        <Dialog.Content
          ref={inFront}
          onCloseAutoFocus={returnFocus}
          className="fixed top-[12vh] left-1/2 z-50 flex max-h-[min(28rem,70vh)] w-[min(36rem,calc(100vw-3rem))] -translate-x-1/2 flex-col overflow-hidden rounded-xl bg-raised shadow-lg outline-none"
        >
          <Dialog.Title className="sr-only">Quick Open</Dialog.Title>
          <Dialog.Description className="sr-only">Search files by name</Dialog.Description>
          <Finder {...props} />
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

/**
 * Lives outside the component so that it is the same function on each render. A default written
 * inline would be new every time and make the list of files be filtered again. A caller's
 * `isFound` should be as stable.
 */
const anyFile = () => true;

function Finder({
  folder,
  isFound = anyFile,
  placeholder = 'Search files...',
  noMatch = () => 'No files found.',
  onPick,
  onClose,
}: QuickOpenProps) {
  // The list and its options build their ids on this one, so the field can name the current option
  // although the focus never leaves it.
  const listId = useId();
  const [text, setText] = useState('');
  // A wish rather than a valid index: the list can shrink beneath it. What is used is `current`.
  const [chosen, setChosen] = useState(0);
  // The letters show at once; a long list may follow a frame later.
  const query = useDeferredValue(text);
  // Without entries and without an error the folder is still being read; the note at the end tells
  // these cases apart.
  const { data: entries, error } = useWholeFolder(folder);
  const files = useMemo(
    () => (entries ?? []).filter((entry) => !entry.isDirectory && isFound(entry)),
    [entries, isFound],
  );
  // Goes by the deferred letters, so for a moment it can be the answer to an older query than the
  // field shows.
  const found = useMemo(() => findFiles(files, query), [files, query]);
  // Keeps the choice inside the list: 7 becomes 2 when three files are left, and 0 when there are
  // none.
  const current = Math.min(chosen, Math.max(0, found.length - 1));
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // Moves the list no further than needed to show the option. The call is optional because some
    // environments, jsdom among them, have no `scrollIntoView`.
    list.current?.children[current]?.scrollIntoView?.({ block: 'nearest' });
  }, [current]);

  const open = (relativePath: string | undefined) => {
    // Enter with no match ends up here, and the dialog stays open.
    if (!relativePath) return;
    onClose();
    onPick(relativePath);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Gives undefined for other keys, which then fall through to the check for Enter or are left
    // to the field.
    const move = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (move && found.length) {
      // Otherwise the arrows would also move the caret in the field.
      event.preventDefault();
      // Wraps around at both ends. The length is added because a remainder can be negative: up
      // from 0 in a list of 5 is (0 - 1 + 5) % 5 = 4. It starts from `current`, as `chosen` may
      // lie past the end.
      setChosen((current + move + found.length) % found.length);
    } else if (event.key === 'Enter' && !event.nativeEvent.isComposing) {
      // Reached only when no text is being composed, since Enter then confirms the composed
      // letters and must not open a file.
      event.preventDefault();
      // The list may still be on its way to the letters.
      open((query === text ? found[current] : findFiles(files, text)[0])?.relativePath);
    }
  };
  return (
    <>
      <div className="flex items-center gap-2.5 border-b px-4">
        <Search aria-hidden="true" className="size-4 shrink-0 text-faint" />
        <input
          role="combobox"
          aria-expanded="true"
          aria-controls={listId}
          aria-activedescendant={found[current] ? `${listId}-${current}` : undefined}
          aria-label="Search files"
          placeholder={placeholder}
          value={text}
          onChange={({ target }) => {
            setText(target.value);
            // The old position means nothing in a new list, so the choice returns to the first
            // match.
            setChosen(0);
          }}
          onKeyDown={onKeyDown}
          className="h-11 min-w-0 flex-1 bg-transparent text-base outline-none"
        />
      </div>
      <div
        ref={list}
        id={listId}
        role="listbox"
        aria-label="Files"
        className="min-h-16 flex-1 overflow-y-auto p-1.5 empty:hidden"
      >
        {found.map(({ name, relativePath }, index) => (
          // The field keeps the focus and moves through the list.
          // biome-ignore lint/a11y/useKeyWithClickEvents: its keys are those of the field
          <div
            key={relativePath}
            id={`${listId}-${index}`}
            role="option"
            tabIndex={-1}
            aria-selected={index === current}
            onMouseMove={() => setChosen(index)}
            onClick={() => open(relativePath)}
            className={cn('flex h-8 items-center gap-2 rounded-md px-2.5', index === current && 'bg-accent')}
          >
            {getFileIcon(name)}
            <span className="shrink-0">{name}</span>
            <span className="ml-auto min-w-0 truncate pl-6 text-faint text-xs">
              {parentPathOf(relativePath)}
            </span>
          </div>
        ))}
      </div>
      {found.length === 0 ? (
        <p role="status" className="overflow-y-auto px-4.5 py-7.5 text-center text-muted-foreground">
          {files.length > 0
            ? noMatch(query)
            : entries
              ? 'No files loaded'
              : error
                ? 'This folder can’t be read.'
                : 'Reading the folder…'}
        </p>
      ) : null}
    </>
  );
}
