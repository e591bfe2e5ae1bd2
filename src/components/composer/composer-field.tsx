'use client';

import { type KeyboardEvent, type Ref, useEffect, useId, useImperativeHandle, useMemo, useRef } from 'react';
import { fileNameOf, parentPathOf, toSlashes } from '@/common/files/path-text.pure';
import type { ContextTag } from '@/common/mentions/context-block.pure';
import { isImageMention } from '@/common/mentions/mention-tokens.pure';
import type { ConversationArtifact } from '@/common/records/conversation';
import { roleLabel, roleMeta } from '@/common/tasks/roles.pure';
import { AttachmentPreviews } from '@/src/components/files/attachment-previews';
import { isFocusFree } from '@/src/components/kit/use-return-focus';
import { SelectionChip, useCanvasSelection } from './canvas-selection';
import { dropPaths } from './mention/dropped-files';
import type { MentionItem } from './mention/mention-filter.pure';
import { MentionPopup, optionId } from './mention/mention-popup';
import { MentionTextarea } from './mention/mention-textarea';
import { insertMentionsAt } from './mention/mention-trigger.pure';
import { useMentionAutocomplete } from './mention/use-mention-autocomplete';
import { type PromptInputScope, usePromptInput } from './prompt-input';
import { isEmployee, type Teammates } from './send-target.pure';

export interface ComposerHandle {
  /** Offers a text to send or to change, behind what is written there, in the place of what was offered before. */
  fill: (text: string) => void;
  /** Adds a mention behind what is written there. */
  insert: (mention: string) => void;
  focus: () => void;
  /** Takes the focus as its page opens, unless the user is busy elsewhere already. */
  greet: () => void;
  /** Who was chosen beside it, where that holds for its own talk alone. */
  model?: string | null;
  sendWithFiles?: PromptInputScope['sendWithFiles'];
}

export interface ComposerFieldProps {
  ref?: Ref<ComposerHandle>;
  projectId: string;
  placeholder?: string;
  /** Who can be addressed. */
  teammates?: Teammates;
  /** Where the team works, and what it made there: files to point at. */
  folder?: string | null;
  artifacts?: readonly ConversationArtifact[];
  /** What is pointed at beside the text; the files of its folders can be mentioned. */
  contextTags?: readonly ContextTag[];
  /** Nothing can be sent now; the reason stands in the field. */
  locked?: string | false;
  model?: ComposerHandle['model'];
  /** An agent answers here. Left out where none does: then the page begins elsewhere. */
  running?: boolean;
  /** How many lines it begins with. */
  rows?: number;
}

/** Where the keyboard is in use: in something that was opened over the page, or at something on it. */
const BUSY = ':is([role=menu], [role=dialog], [role=alertdialog])[data-state=open], #page *';
const NOBODY: Teammates = { roles: [], cloudAgents: [] };

/** The text of a prompt with its mentions and files. Enter sends it. */
export function ComposerField({
  ref,
  projectId,
  placeholder,
  teammates = NOBODY,
  folder,
  artifacts = NOTHING,
  contextTags,
  locked,
  model,
  running,
  rows = 1,
}: ComposerFieldProps) {
  const {
    text,
    setText,
    files,
    pending,
    remove,
    annotate,
    addFiles,
    focusField,
    takesFolders,
    sendWithFiles,
  } = usePromptInput();
  const textarea = useRef<HTMLTextAreaElement>(null);
  const agents = useMemo(() => teammateItems(teammates), [teammates]);
  const madeFiles = useMemo(() => artifactItems(artifacts, folder), [artifacts, folder]);
  const mention = useMentionAutocomplete({
    textareaRef: textarea,
    value: text,
    onChange: setText,
    projectId,
    agents,
    madeFiles,
    folder,
    contextTags,
  });

  const offered = useRef({ written: '', text: '' });
  const listId = useId();
  const chosen = mention.items.length > 0 ? optionId(listId, mention.selectedIndex) : undefined;

  useImperativeHandle(ref, () => {
    const focus = () => textarea.current?.focus();
    const greet = () => {
      if (!isFocusFree() && document.activeElement?.closest(BUSY)) return;
      focus();
      // What was kept from last time is gone on with.
      textarea.current?.setSelectionRange(text.length, text.length);
    };
    const put = (next: string) => {
      setText(next);
      requestAnimationFrame(() => {
        focus();
        textarea.current?.setSelectionRange(next.length, next.length);
      });
    };
    const fill = (offer: string) => {
      const written = text === offered.current.text ? offered.current.written : text.trimEnd();
      offered.current = { written, text: [written, offer].filter(Boolean).join('\n') };
      put(offered.current.text);
    };
    const insert = (token: string) => put(`${[text.trimEnd(), token].filter(Boolean).join(' ')} `);
    return { focus, greet, fill, insert, model, sendWithFiles };
  });

  useEffect(() => {
    focusField.current = () => textarea.current?.focus();
    return () => {
      focusField.current = null;
    };
  }, [focusField]);

  // A folder is pointed at where one writes.
  useEffect(() => {
    takesFolders.current = async (folders) => {
      const field = textarea.current;
      const paths = await dropPaths(folders);
      if (!field || paths.length === 0) return;
      const mentions = paths.map(({ path, name }) => ({ type: 'folder' as const, label: name, value: path }));
      const next = insertMentionsAt(field.value, field.selectionStart, mentions);
      setText(next.text);
      requestAnimationFrame(() => field.setSelectionRange(next.caret, next.caret));
    };
    return () => {
      takesFolders.current = null;
    };
  }, [takesFolders, setText]);

  // Whoever points at something has something to say about it.
  const { selection } = useCanvasSelection();
  useEffect(() => {
    if (selection) textarea.current?.focus();
  }, [selection]);

  // The form that was just answered, or the button that stopped the agent, went away with the focus.
  useEffect(() => {
    if (running !== undefined && isFocusFree()) textarea.current?.focus();
  }, [running]);

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    mention.handleKeyDown(event);
    if (event.defaultPrevented || event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing)
      return;
    // With the list open, Enter belongs to it; without a match in it, to the text.
    if (mention.isOpen) return;
    event.preventDefault();
    if (text.trim() && !locked) event.currentTarget.closest('form')?.requestSubmit();
  };
  return (
    <div className="relative px-3.5 pt-2.5">
      <MentionPopup {...mention} id={listId} onSelect={mention.handleSelect} onClose={mention.close} />
      <div className="mb-2 flex flex-wrap gap-2 empty:hidden">
        <SelectionChip />
        <AttachmentPreviews
          tone="surface"
          items={files.map(({ id, filename, mediaType, url, note }) => ({
            id,
            name: filename,
            note,
            uploading: pending.has(id),
            previewUrl: isPicture(filename, mediaType) ? url : undefined,
          }))}
          onRemove={(id) => {
            remove(id);
            // What was pressed goes, and what one types on would be lost.
            textarea.current?.focus();
          }}
          onNoteChange={annotate}
        />
      </div>
      <MentionTextarea
        textareaRef={textarea}
        value={text}
        onChange={mention.handleInputChange}
        onKeyDown={onKeyDown}
        onFilesDropped={addFiles}
        disabled={Boolean(locked)}
        placeholder={locked || placeholder}
        aria-label="Message"
        list={mention.isOpen ? { id: listId, chosen } : undefined}
        rows={rows}
        className="max-h-60 overflow-y-auto text-base"
      />
    </div>
  );
}

const NOTHING: readonly never[] = [];

/** Not every system tells what kind of file it is. */
const isPicture = (name: string, mediaType: string) =>
  mediaType ? mediaType.startsWith('image/') : isImageMention({ type: 'file', value: name });

/** The latest first, each file once, with the place inside the team's folder that it lies at. */
function artifactItems(artifacts: readonly ConversationArtifact[], folder?: string | null): MentionItem[] {
  const paths = artifacts.flatMap(({ local_path: path }) => (path ? [path] : [])).reverse();
  return [...new Set(paths)].map((path) => {
    const isInside = folder && toSlashes(path).startsWith(`${toSlashes(folder)}/`);
    const place = parentPathOf(isInside ? path.slice(folder.length + 1) : path);
    return { id: `made-${path}`, type: 'file', label: fileNameOf(path), description: place, value: path };
  });
}

/** The team as it can be mentioned; whom the owner switched off isn't offered. */
function teammateItems({ roles, cloudAgents }: Teammates): MentionItem[] {
  return [
    ...roles
      .filter(({ enabled, role }) => enabled && role !== 'pm')
      .map(
        ({ id, role }): MentionItem => ({
          id: `role-${id}`,
          type: 'agent',
          value: id,
          label: roleLabel(role),
          description: roleMeta(role)?.blurb ?? 'Teammate',
        }),
      ),
    ...cloudAgents.filter(isEmployee).map(
      ({ id, name, role }): MentionItem => ({
        id: `cloud-${id}`,
        type: 'cloud_agent',
        value: id,
        label: name.trim(),
        description: role || 'Employee',
      }),
    ),
  ];
}
