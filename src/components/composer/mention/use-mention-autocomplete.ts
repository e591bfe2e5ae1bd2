'use client';

import { type KeyboardEvent, type RefObject, useEffect, useMemo, useState } from 'react';
import { fileNameOf } from '@/common/files/path-text.pure';
import type { Mention } from '@/common/mentions/mention-tokens.pure';
import { saveAppIcon } from '@/src/components/common/app-icon-cache';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import {
  BROWSE_FILE,
  BROWSE_FOLDER,
  filterMentions,
  type MentionItem,
  mentionItems,
  type OwnMentions,
} from './mention-filter.pure';
import { contextFolders, useFolderFiles, useMentionSources } from './mention-sources';
import {
  findTrigger,
  insertMention,
  isTriggerIn,
  itemIcon,
  type MentionTrigger,
  mentionOf,
} from './mention-trigger.pure';

export interface MentionAutocompleteOptions extends Omit<OwnMentions, 'folderFiles'> {
  textareaRef: RefObject<HTMLTextAreaElement | null>;
  value: string;
  onChange: (text: string) => void;
  projectId?: string;
  /** Where the work is done; its files are on offer. */
  folder?: string | null;
}

/**
 * One shared array as the default keeps contextTags the same object from render to render. A new
 * [] each time would make the memo of `all` run on every render.
 */
const NO_TAGS: readonly never[] = [];

/**
 * Mentions for a text field: typing "@" opens a list, which narrows as one types on; picking puts a mention in
 * place of what was typed. The page sends on the message with Enter only while the list is closed.
 */
export function useMentionAutocomplete({
  textareaRef,
  value,
  onChange,
  projectId,
  agents,
  uploadedFiles,
  contextTags = NO_TAGS,
  madeFiles,
  folder,
}: MentionAutocompleteOptions) {
  // Stays set until the next input or close(); whether the list shows is worked out from it below.
  const [trigger, setTrigger] = useState<MentionTrigger | null>(null);
  const [highlighted, setHighlighted] = useState(0);
  // Derived instead of stored, so that a value changed from outside closes the list as soon as the
  // trigger no longer fits it, without anybody resetting the state.
  const isOpen = trigger !== null && isTriggerIn(value, trigger);
  const query = trigger?.query ?? '';
  const { sources, loading, unread } = useMentionSources(projectId, isOpen);
  const { files: folderFiles, isUnread } = useFolderFiles(
    [...(folder ? [folder] : []), ...contextFolders(contextTags)],
    projectId,
    isOpen,
  );
  const all = useMemo(
    () =>
      isOpen ? mentionItems({ agents, uploadedFiles, contextTags, madeFiles, folderFiles }, sources) : [],
    [isOpen, agents, uploadedFiles, contextTags, madeFiles, folderFiles, sources],
  );
  const items = useMemo(() => filterMentions(all, query), [all, query]);
  // Looks at the sources alone: agents, uploaded files and tags on offer don't count as something
  // known here.
  const knowsNothing = (Object.values(sources) as MentionItem[][]).every((list) => list.length === 0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another list starts at its top
  useEffect(() => setHighlighted(0), [items.length]);
  // The effect above runs only after a render, so for one render the highlight may lie past the
  // end of a shorter list. With 5 highlighted and 2 items left this gives 1; an empty list gives
  // 0.
  const selectedIndex = Math.min(highlighted, Math.max(0, items.length - 1));

  const close = () => setTrigger(null);

  const insert = (mention: Mention) => {
    const field = textareaRef.current;
    // Its text, and not the one from before a file was looked for.
    if (!trigger || !field || !isTriggerIn(field.value, trigger)) return;
    const next = insertMention(field.value, trigger, mention);
    onChange(next.text);
    close();
    // onChange only asks for the new text. The caret can be placed in it once React has put it
    // into the field, hence a frame later.
    requestAnimationFrame(() => {
      field.focus();
      field.setSelectionRange(next.caret, next.caret);
    });
  };

  // The trigger stays set while the dialog is open, and `insert` is the one of the render in which
  // the choice was made. Without the desktop, or when nothing is picked, there is no path and the
  // text stays as it is.
  const browse = async (type: 'file' | 'folder') => {
    const desktop = desktopApi();
    try {
      const picked = await (type === 'file' ? desktop?.selectFile() : desktop?.selectFolder());
      if (!picked?.path) return;
      insert({ type, label: picked.name || fileNameOf(picked.path), value: picked.path });
    } catch (error) {
      console.warn(`Failed to browse ${type}:`, error);
    }
  };

  // Two entries stand for a dialog instead of a mention. They leave the list open until something
  // has been picked there.
  const handleSelect = (item: MentionItem) => {
    if (item.value === BROWSE_FILE) return void browse('file');
    if (item.value === BROWSE_FOLDER) return void browse('folder');
    const icon = itemIcon(item);
    if (icon) saveAppIcon(item.label, icon);
    insert(mentionOf(item));
  };

  const handleKeyDown = (event: KeyboardEvent) => {
    // While an input method composes a character, Enter and the arrows belong to it.
    if (!isOpen || event.nativeEvent.isComposing) return;
    if (event.key === 'Escape') {
      event.preventDefault();
      return close();
    }
    // Comes after Escape, which thus closes an empty list, too. The other keys keep their usual
    // effect there.
    if (items.length === 0) return;
    const step = event.key === 'ArrowDown' ? 1 : event.key === 'ArrowUp' ? -1 : 0;
    if (step !== 0) {
      event.preventDefault();
      // Adding the length keeps the remainder from going negative: with 3 items, up from 0 gives
      // (0 - 1 + 3) % 3 = 2, and down from 2 gives 0.
      setHighlighted((selectedIndex + step + items.length) % items.length);
    } else if (event.key === 'Enter' || event.key === 'Tab') {
      event.preventDefault();
      event.stopPropagation();
      handleSelect(items[selectedIndex]!);
    }
  };

  const handleInputChange = ({ target }: { target: HTMLTextAreaElement }) => {
    const { value: text } = target;
    onChange(text);
    // Looked for anew at the caret with each input; null closes the list.
    setTrigger(findTrigger(text, target.selectionStart));
  };

  return {
    isOpen,
    isLoading: loading.length > 0 && (knowsNothing || items.length === 0),
    /** Something that could be mentioned may be missing. Not every system tells of the tabs of its browsers. */
    isPartial: isUnread || unread.some((source) => source !== 'browserTabs'),
    items,
    query,
    selectedIndex,
    handleKeyDown,
    handleSelect,
    handleInputChange,
    close,
  };
}
