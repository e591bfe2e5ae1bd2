'use client';

import '@blocknote/mantine/style.css';
import './document-editor.css';
import type { BlockNoteEditor, PartialBlock } from '@blocknote/core';
import { filterSuggestionItems, SuggestionMenu } from '@blocknote/core/extensions';
import { BlockNoteView } from '@blocknote/mantine';
import {
  GridSuggestionMenuController,
  getDefaultReactEmojiPickerItems,
  getDefaultReactSlashMenuItems,
  LinkToolbarController,
  SuggestionMenuController,
  useCreateBlockNote,
} from '@blocknote/react';
import { ArrowLeft, X } from 'lucide-react';
import {
  type KeyboardEvent,
  useCallback,
  useEffect,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { to } from '@/common/daemon/routes';
import { DOC_KIND_OPTIONS } from '@/common/memory/doc-kinds';
import type { DocumentRow } from '@/common/records/project-memory';
import { uploadFileMultipart } from '@/src/actions/storage';
import { fileAsDataUrl } from '@/src/components/common/file-upload';
import { Button, Chip, ErrorNote, labelChipStyle, labelColor, Select } from '@/src/components/kit';
import { useIsDark } from '@/src/components/kit/theme';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { useBrimletOrganizationStore } from '@/src/stores/organization';
import { useBrimletUserStore } from '@/src/stores/user';
import {
  DOCUMENT_SCHEMA,
  isEmojiName,
  numberLists,
  opensBlockMenu,
  opensEmojiMenu,
  showBlocks,
  textOfRow,
} from './document-blocks';
import { closeWhenReplaced, dropFiles, keepFile } from './document-files';
import {
  copiesText,
  goToButtons,
  keepPastedLines,
  MARKS_ALL,
  NAMES_PASTED,
  pasteIntoDocument,
  prepareKey,
  returnToText,
  TEXT_RULES,
  writeBehindSelection,
} from './document-input';
import { DocumentLinkToolbar, finishLinks, openLink } from './document-links';
import { DocumentSaveStatus } from './document-save-status';
import { createDocumentSaver, type DocumentSavePhase, recoverDrafts } from './document-saver';
import type { DocumentText } from './document-text.pure';

/**
 * The select works with strings, so `null`, which a document without a kind has, goes in as this
 * value and is turned back into `null` on its way out.
 */
const NO_KIND = 'none';
const KINDS = [{ value: NO_KIND, label: 'No kind' }, ...DOC_KIND_OPTIONS];

/**
 * The blocks are left out because the editor holds them. They are read from it when the saver
 * asks, and a copy in React's state would have to follow each key.
 */
type Fields = Omit<DocumentText, 'blocks'>;

/** A page of the project's, saved while it is written. */
export function DocumentEditor({
  document: row,
  narrow,
  onBack,
}: {
  /**
   * Text, drafts and saver are taken from the row of the first render. A later row with another id
   * changes only what is fetched below, so another document needs a mount of its own.
   */
  document: DocumentRow;
  /** There is no room beside the text for the handles of its blocks. */
  narrow: boolean;
  onBack: () => void;
}) {
  const dark = useIsDark();
  const upload = useUpload();
  // Runs for the first render alone. `opened` is the text of the row and `start` the same with
  // recovered drafts in it: the editor and the fields begin with `start`, while the saver is also
  // told what `opened` was.
  const [{ opened, start, keys }] = useState(() => {
    const opened = textOfRow(row);
    const { text, keys } = recoverDrafts(row.id, opened);
    return { opened, start: text, keys };
  });
  // The editor refuses an empty list as its first content. With `undefined` it begins with an
  // empty line.
  const initialContent = start.blocks.length > 0 ? (start.blocks as PartialBlock[]) : undefined;
  const wayOut = useId();
  const editor: BlockNoteEditor = useCreateBlockNote({
    schema: DOCUMENT_SCHEMA,
    initialContent,
    // `editor` and `saver` are named here before they have a value. That works because this runs
    // only when a file is put in, after the render that sets them.
    uploadFile: (file, id) =>
      keepFile(editor, file, id, upload).finally(() => {
        // The document may have been left meanwhile.
        saver.current?.changed();
      }),
    pasteHandler: pasteIntoDocument,
    links: { onClick: openLink },
    // It would take the cursor out of the text, and what one types on would be lost.
    disableExtensions: ['OverrideEscape'],
    extensions: [MARKS_ALL, NAMES_PASTED],
    _tiptapOptions: TEXT_RULES,
    domAttributes: {
      editor: { 'aria-label': 'Text', 'aria-describedby': wayOut },
      // Each line runs as its own letters do.
      block: { dir: 'auto' },
    },
  });
  // A layout effect comes before the first paint and before the effect that makes the saver. While
  // `saver.current` is still null, this change isn't reported as something that was written.
  useLayoutEffect(() => numberLists(editor), [editor]);
  useEffect(() => keepPastedLines(editor), [editor]);
  useEffect(() => finishLinks(editor), [editor]);
  // The function that comes back is the effect's cleanup: it disconnects the observer and removes
  // the listeners.
  useEffect(() => returnToText(editor), [editor]);
  useEffect(() => closeWhenReplaced(editor), [editor]);
  // The handlers share a variable: the one in the capture phase notes the code that is selected,
  // and the one that runs after the editor puts it on the clipboard. Made anew by a render between
  // the two, the second would know of no code.
  const copying = useMemo(() => copiesText(editor), [editor]);
  const blockMenu = useCallback(
    async (query: string) => {
      // After `1 ` the sign may open the menu, since a blank stands before it. Only the space that
      // follows shows that a division is meant: the query is then ` ` or ` 2`, and the menu
      // closes.
      if (!query.startsWith(' ')) return filterSuggestionItems(getDefaultReactSlashMenuItems(editor), query);
      // As in `1 / 2`: Enter ends the line.
      editor.getExtension(SuggestionMenu)?.closeMenu();
      return [];
    },
    [editor],
  );
  const emojiMenu = useCallback(
    async (query: string) => {
      // `:sm` gives the query `sm`, which passes. `:)` with a space behind it gives `) `, which
      // doesn't, so the menu closes and takes no further keys.
      if (isEmojiName(query)) return getDefaultReactEmojiPickerItems(editor, query);
      editor.getExtension(SuggestionMenu)?.closeMenu();
      return [];
    },
    [editor],
  );
  const { blocks: _, ...written } = start;
  const [fields, setFields] = useState<Fields>(written);
  const [status, setStatus] = useState<DocumentSavePhase>('idle');
  const [reason, setReason] = useState<string>();
  // The newest fields, for the saver: its callbacks are made once and would otherwise see those of
  // the first render for good. Two changes before the next render also build on each other here.
  const current = useRef(fields);
  // What nobody has written on yet begins with its name.
  const title = useRef<HTMLInputElement>(null);
  // Goes by `start` and not by the row: if a recovered draft brought a title or blocks, somebody
  // has written already, and the focus isn't moved.
  const isFresh = useRef(start.title === 'Untitled' && start.blocks.length === 0);
  useEffect(() => {
    if (!isFresh.current) return;
    title.current?.focus();
    title.current?.select();
  }, []);
  const leaves = useRef(false);
  /** After Escape Tab is the browser's, as in editors of code. */
  const onKey = (event: KeyboardEvent) => {
    // Stopped in the capture phase, the key reaches neither the editor nor the handler below. Its
    // default isn't prevented, so the browser moves the focus.
    if (event.key === 'Tab' && leaves.current) event.stopPropagation();
    else prepareKey(editor, event);
    // Escape sets it, Shift keeps it, and any other key clears it, Tab included. So Esc, Shift+Tab
    // leaves backwards, while Esc, a letter, Tab indents again.
    leaves.current = event.key === 'Escape' || (leaves.current && event.key === 'Shift');
  };
  const saver = useRef<ReturnType<typeof createDocumentSaver>>(null);

  const change = (next: Partial<Fields>) => {
    // The ref comes before the call to the saver, which may read the fields from it before React
    // has rendered.
    current.current = { ...current.current, ...next };
    setFields(current.current);
    saver.current?.changed();
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: one saver for as long as the document is open
  useEffect(() => {
    const own = createDocumentSaver({
      document: row,
      opened,
      recovered: keys,
      textOf: textOfRow,
      read: () => ({ ...current.current, blocks: editor.document }),
      // The fields go in first: `showBlocks` changes the editor, whose `onChange` calls the saver,
      // and a read from then on must find fields and blocks of the same text. `change` isn't used,
      // as it would report the fields as written here.
      show: ({ blocks, ...rest }) => {
        current.current = rest;
        setFields(rest);
        showBlocks(editor, blocks);
      },
      onStatus: (next, why) => {
        setStatus(next);
        setReason(why);
      },
    });
    saver.current = own;
    // Recovered text is saved at once, without waiting for somebody to write on.
    if (keys.length > 0) void own.save();
    // When the window is closed or loaded anew, React runs no cleanup, so `leave` below wouldn't
    // be called.
    const onHide = () => void own.save();
    window.addEventListener('pagehide', onHide);
    return () => {
      window.removeEventListener('pagehide', onHide);
      own.leave();
    };
  }, []);

  // Whoever else writes here, on another computer or as an agent, is read along.
  const names = { projectId: row.projectId, documentId: row.id };
  const { data: now } = useQuarnFetch(to('/projects/:projectId/documents/:documentId', names));
  // Has to stand below the effect that makes the saver, as effects run in their order. If the data
  // were there at the first render, `take` would otherwise be skipped, and not tried again until
  // `now` changes.
  useEffect(() => {
    if (now) void saver.current?.take(now);
  }, [now]);

  return (
    <article aria-label={fields.title || 'Untitled'}>
      {/* The page is called as its document is. */}
      <h1 className="sr-only">{fields.title || 'Untitled'}</h1>
      <div className="mb-3 flex h-7 items-center gap-3">
        <Button variant="ghost" size="xs" className="-ml-2" onClick={onBack}>
          <ArrowLeft aria-hidden="true" />
          Documents
        </Button>
        <span className="flex-1" />
        <DocumentSaveStatus status={status} />
      </div>
      {status === 'error' ? (
        <ErrorNote
          compact
          className="mb-3"
          reason={`${reason || 'Brimlet can’t be reached.'} Your text is kept on this computer.`}
          onRetry={() => void saver.current?.save()}
        />
      ) : null}
      <input
        ref={title}
        aria-label="Title"
        placeholder="Untitled"
        maxLength={200}
        value={fields.title}
        onChange={({ target }) => change({ title: target.value })}
        onKeyDown={(event) => {
          // While a word is being composed, as in Japanese, Enter accepts it and must not leave
          // the title.
          if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
          // The focus moves while the key is still down: without this, Enter would go on to make a
          // new line in the text.
          event.preventDefault();
          editor.focus();
        }}
        className="w-full bg-transparent font-semibold text-2xl outline-none placeholder:text-faint"
      />
      <div className="mt-2 mb-5 flex flex-wrap items-center gap-1.5">
        <Select
          aria-label="Kind"
          className="h-6 w-auto text-xs"
          options={KINDS}
          value={fields.kind ?? NO_KIND}
          onChange={(kind) => change({ kind: kind === NO_KIND ? null : kind })}
        />
        <Tags labels={fields.labels} onChange={(labels) => change({ labels })} />
      </div>
      <p id={wayOut} className="sr-only">
        Tab indents. Esc, then Tab leaves the editor.
      </p>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys are those of the text in it */}
      <div
        onKeyDownCapture={onKey}
        onPointerDownCapture={() => {
          // Whoever clicks into the text after Escape writes on there, and Tab indents again.
          leaves.current = false;
        }}
        onKeyDown={(event) => {
          // Keys pressed in a field or button inside come up here as well. Those of the text
          // arrive after the editor has dealt with them, so the steps below see the new line or
          // cell, and `defaultPrevented` tells whether it used the Tab.
          if (event.target !== editor.domElement) return;
          // The editor leaves a new line below the window until something stands in it.
          if (event.key === 'Enter') editor.transact((transaction) => transaction.scrollIntoView());
          // In a table it leads into the cell below, whose words it marks: what one types on would take their place.
          if (event.key === 'Enter') writeBehindSelection(editor);
          // Where a line can go no further in, the key would leave the document, and with it what is typed next.
          if (event.key !== 'Tab' || event.defaultPrevented) return;
          // Keeps the focus in the document. Tab then goes to the buttons if any are shown, and
          // Shift+Tab does nothing.
          event.preventDefault();
          if (!event.shiftKey) goToButtons(editor);
        }}
        onDropCapture={({ nativeEvent }) => dropFiles(editor, nativeEvent)}
        {...copying}
      >
        <BlockNoteView
          editor={editor}
          theme={dark ? 'dark' : 'light'}
          className={narrow ? 'document-editor' : 'document-editor has-page'}
          sideMenu={!narrow}
          linkToolbar={false}
          slashMenu={false}
          emojiPicker={false}
          onChange={() => saver.current?.changed()}
        >
          <LinkToolbarController linkToolbar={DocumentLinkToolbar} />
          <SuggestionMenuController triggerCharacter="/" shouldOpen={opensBlockMenu} getItems={blockMenu} />
          <GridSuggestionMenuController
            triggerCharacter=":"
            columns={10}
            minQueryLength={2}
            shouldOpen={opensEmojiMenu}
            getItems={emojiMenu}
          />
        </BlockNoteView>
      </div>
    </article>
  );
}

/**
 * Holds only the word that is being typed; the list belongs to the parent, and each change hands
 * it a new one. Labels have to differ, since they are the keys of the buttons and a tag is removed
 * by its text.
 */
function Tags({
  labels,
  onChange,
}: {
  labels: readonly string[];
  onChange: (labels: readonly string[]) => void;
}) {
  const [text, setText] = useState('');
  // The field is emptied first, so a blank or known word vanishes too. With the tag `Draft`, `
  // draft ` is trimmed, found despite its small letter, and not added. Leaving the field after
  // Enter adds nothing more, as it is empty by then.
  const add = () => {
    const label = text.trim();
    setText('');
    if (label && !labels.some((known) => known.toLowerCase() === label.toLowerCase())) {
      onChange([...labels, label]);
    }
  };
  return (
    <>
      {labels.map((label) => (
        <button
          key={label}
          type="button"
          title={`Remove the tag ${label}`}
          onClick={() => onChange(labels.filter((known) => known !== label))}
          className="bm-focus group max-w-40 rounded-sm"
        >
          <Chip style={labelChipStyle(labelColor(label))}>
            {label}
            <X aria-hidden="true" className="ml-1 inline size-3 opacity-60 group-hover:opacity-100" />
          </Chip>
        </button>
      ))}
      <input
        aria-label="Add a tag"
        placeholder="Add a tag"
        maxLength={40}
        value={text}
        onChange={({ target }) => setText(target.value)}
        onBlur={add}
        onKeyDown={(event) => {
          // A comma ends a tag as Enter does. Its default is prevented, or it would land in the
          // field that was just emptied.
          if ((event.key !== 'Enter' && event.key !== ',') || event.nativeEvent.isComposing) return;
          event.preventDefault();
          add();
        }}
        className="h-6 w-24 bg-transparent px-1 text-xs outline-none placeholder:text-faint"
      />
    </>
  );
}

/** Keeps pictures and files of a document where all who read it find them. */
function useUpload() {
  const userId = useBrimletUserStore(({ id }) => id);
  const organizationId = useBrimletOrganizationStore(({ id }) => id);
  // An error isn't caught here: `keepFile` needs the rejection to tell the writer and to let the
  // block take another file.
  return async (file: File): Promise<string> => {
    const { url } = await uploadFileMultipart({
      file: await fileAsDataUrl(file),
      file_name: file.name,
      file_type: file.type,
      prefix: 'project-files',
      tags: ['document_file'],
      organization_id: organizationId,
      uploaded_by_user_id: userId,
    });
    return url;
  };
}
