'use client';

import './mention-textarea.css';
import {
  type ChangeEvent,
  type DragEvent,
  type KeyboardEvent,
  type Ref,
  useCallback,
  useEffect,
  useLayoutEffect,
  useState,
} from 'react';
import { createPortal } from 'react-dom';
import { cn } from '@/src/components/kit';
import { shortcutKey } from '@/src/components/kit/shortcut';
import { ChipField } from './chip-field';
import { type MentionChipSpot, passFillers } from './chip-surface';
import { type DroppedPath, dropPaths, splitDropped } from './dropped-files';
import { copy, dragOut, paste } from './field-clipboard';
import { mentionPicture } from './mention-look';
import { insertMentionsAt } from './mention-trigger.pure';

export interface MentionTextareaProps {
  value: string;
  /** Its target is a text area with the new text and the caret, as if the user had written in one. */
  onChange: (event: ChangeEvent<HTMLTextAreaElement>) => void;
  /** Comes before the field's own keys; preventing the default keeps the field from acting on it. */
  onKeyDown?: (event: KeyboardEvent<HTMLElement>) => void;
  textareaRef?: Ref<HTMLTextAreaElement>;
  variant?: 'light' | (string & {});
  rows?: number;
  placeholder?: string;
  className?: string;
  disabled?: boolean;
  autoFocus?: boolean;
  'aria-label'?: string;
  /** The list that is open for what is typed, and its chosen row. */
  list?: { id: string; chosen?: string };
  /** Takes over every file that is dropped or pasted. A dropped folder is mentioned all the same. */
  onFilesDropped?: (files: File[]) => void;
  /** Hears of dropped files and folders once their mentions stand in the text. */
  onPathsDropped?: (paths: DroppedPath[]) => void;
}

/** A text field in which mentions are chips. */
export function MentionTextarea({
  value,
  onChange,
  onKeyDown,
  textareaRef,
  variant = 'light',
  rows = 1,
  placeholder,
  className,
  disabled = false,
  autoFocus = false,
  onFilesDropped,
  onPathsDropped,
  list,
  ...rest
}: MentionTextareaProps) {
  const [field] = useState(() => new ChipField(value));
  const [chips, setChips] = useState<readonly MentionChipSpot[]>([]);
  const [dragDepth, setDragDepth] = useState(0);

  useLayoutEffect(() => {
    const drawn = field.draw(value);
    if (drawn) setChips((known) => (areSame(known, drawn) ? known : drawn));
  }, [field, value]);
  useEffect(() => field.listen(), [field]);
  useEffect(() => {
    if (autoFocus) field.surface?.focus();
  }, [field, autoFocus]);

  const connect = useCallback(
    (area: HTMLTextAreaElement | null) => {
      field.connect(area);
      if (typeof textareaRef === 'function') textareaRef(area);
      else if (textareaRef) textareaRef.current = area;
    },
    [field, textareaRef],
  );
  const connectSurface = useCallback(
    (surface: HTMLElement | null) => {
      field.surface = surface;
    },
    [field],
  );

  const drop = async (event: DragEvent) => {
    setDragDepth(0);
    const files = [...event.dataTransfer.files];
    // The form around it may have taken them already.
    if (files.length === 0 || event.defaultPrevented) return;
    event.preventDefault();
    const dropped = splitDropped(event.dataTransfer);
    if (onFilesDropped && dropped.files.length > 0) onFilesDropped(dropped.files);
    const paths = await dropPaths(onFilesDropped ? dropped.folders : files);
    if (paths.length === 0) return;
    const mentions = paths.map(({ path, name, type }) => ({
      type: type === 'directory' ? ('folder' as const) : ('file' as const),
      label: name,
      value: path,
    }));
    const { text, caret } = field.state();
    field.edit(insertMentionsAt(text, caret, mentions));
    onPathsDropped?.(paths);
  };

  const dragsFiles = (event: DragEvent) => event.dataTransfer.types.includes('Files');
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: what happens on a chip reaches this element only
    <div
      data-theme={variant === 'light' ? undefined : 'dark'}
      className={cn(
        'relative min-w-0',
        dragDepth > 0 && 'rounded-md outline-2 outline-primary/60 outline-dashed',
      )}
      onDragStart={(event) => dragOut(event, field)}
      onDragEnter={(event) => dragsFiles(event) && setDragDepth((depth) => depth + 1)}
      onDragLeave={(event) => dragsFiles(event) && setDragDepth((depth) => Math.max(0, depth - 1))}
      onDragOver={(event) => dragsFiles(event) && event.preventDefault()}
      onDrop={drop}
    >
      {value === '' && placeholder ? (
        <span
          aria-hidden="true"
          className={cn('pointer-events-none absolute inset-0 truncate text-faint', className)}
        >
          {placeholder}
        </span>
      ) : null}
      {/* biome-ignore lint/a11y/useSemanticElements: no text field of the browser can hold chips */}
      <div
        ref={connectSurface}
        role="textbox"
        tabIndex={disabled ? -1 : 0}
        aria-multiline="true"
        aria-label={rest['aria-label'] ?? placeholder}
        aria-placeholder={placeholder}
        aria-disabled={disabled || undefined}
        aria-autocomplete="list"
        aria-haspopup="listbox"
        aria-controls={list?.id}
        aria-activedescendant={list?.chosen}
        contentEditable={!disabled}
        suppressContentEditableWarning
        spellCheck
        className={cn('mention-surface', className)}
        style={{ minHeight: `${rows}lh` }}
        onFocus={() => field.selectAgain()}
        onKeyDown={(event) => {
          onKeyDown?.(event);
          if (!event.defaultPrevented) press(event, field);
        }}
        onCopy={(event) => copy(event, field)}
        onCut={(event) => copy(event, field)}
        onPaste={(event) => paste(event, field, onFilesDropped)}
        onCompositionStart={() => {
          field.isComposing = true;
        }}
        onCompositionEnd={() => field.endComposing()}
      />
      <textarea
        ref={connect}
        value={value}
        onChange={onChange}
        // Not laid out at all: a long text would take seconds with every key.
        hidden
      />
      {chips.map(({ element, mention }, index) =>
        createPortal(
          <>
            {mentionPicture(mention)}
            <span className="truncate">{mention.label}</span>
          </>,
          element,
          String(index),
        ),
      )}
    </div>
  );
}

const areSame = (some: readonly MentionChipSpot[], others: readonly MentionChipSpot[]) =>
  some.length === others.length && some.every(({ element }, index) => element === others[index]?.element);

/** The field's own keys: browsers can't take back what they haven't written, and stop beside chips. */
function press(event: KeyboardEvent<HTMLElement>, field: ChipField): void {
  if (event.altKey) return;
  if (!event.metaKey && !event.ctrlKey) {
    if (field.isComposing) return;
    if (event.key === 'ArrowLeft') passFillers(event.currentTarget, 'left', event.shiftKey);
    if (event.key === 'ArrowRight') passFillers(event.currentTarget, 'right', event.shiftKey);
    return;
  }
  const key = shortcutKey(event);
  const direction = key === 'y' || (key === 'z' && event.shiftKey) ? 'redo' : key === 'z' ? 'undo' : null;
  if (!direction) return;
  event.preventDefault();
  field.step(direction);
}
