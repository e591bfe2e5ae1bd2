'use client';

import './mention-textarea.css';
import {
  type ChangeEvent,
  type ClipboardEvent,
  type DragEvent,
  type KeyboardEvent,
  type Ref,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { createPortal } from 'react-dom';
import { mentionsAsWords } from '@/common/mentions/mention-tokens.pure';
import { cn } from '@/src/components/kit';
import {
  type Chip,
  clearHighlights,
  drawSurface,
  goTo,
  highlightView,
  passFillers,
  rangeIn,
  readSurface,
  select,
  selectionIn,
} from './chip-surface';
import { type DroppedPath, dropPaths } from './dropped-files';
import { mentionIcon } from './mention-look';
import { insertMentionsAt } from './mention-trigger.pure';
import { deletedRange, deletionOf, EditHistory, replaceRange, type TextState } from './surface-edits.pure';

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
  /** Takes over every file that is dropped or pasted. */
  onFilesDropped?: (files: File[]) => void;
  /** Hears of dropped files and folders once their mentions stand in the text. */
  onPathsDropped?: (paths: DroppedPath[]) => void;
}

/**
 * A text field in which mentions are chips. The text itself lies in a hidden text area, which the page holds; what
 * one sees is a surface that is drawn from it. Every edit goes to the text first and comes back as a drawing.
 */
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
  ...rest
}: MentionTextareaProps) {
  const surface = useRef<HTMLDivElement>(null);
  const hidden = useRef<HTMLTextAreaElement>(null);
  const composing = useRef(false);
  const history = useRef(new EditHistory());
  /** The text as this field knows it, to tell what the page changed by itself. */
  const known = useRef<TextState>({ text: value, caret: value.length });
  const [chips, setChips] = useState<Chip[]>([]);
  const [dragDepth, setDragDepth] = useState(0);

  /** Hands a new text to the page as a text area's change. */
  const write = useCallback((next: TextState) => {
    const field = hidden.current;
    if (!field) return;
    known.current = next;
    setNativeValue(field, next.text);
    field.setSelectionRange(next.caret, next.caret);
    field.dispatchEvent(new Event('input', { bubbles: true }));
  }, []);

  const edit = useCallback(
    (next: TextState, typing = false) => {
      const field = hidden.current;
      if (!field) return;
      history.current.remember({ text: field.value, caret: field.selectionStart }, typing);
      write(next);
    },
    [write],
  );

  useLayoutEffect(() => {
    const element = surface.current;
    const field = hidden.current;
    if (!element || !field || composing.current) return;
    if (value !== known.current.text) {
      // A mention that was picked can be taken back; what was sent is gone from here.
      if (value === '') history.current = new EditHistory();
      else history.current.remember(known.current, false);
      known.current = { text: value, caret: field.selectionStart };
    }
    const changed = readSurface(element) !== value;
    const next = drawSurface(element, value);
    setChips((known) =>
      known.length === next.length && known.every((chip, index) => chip.element === next[index]?.element)
        ? known
        : next,
    );
    if (changed && document.activeElement === element) goTo(element, field.selectionStart);
  }, [value]);

  useEffect(() => {
    const element = surface.current;
    if (!element) return;
    if (autoFocus) element.focus();
    return () => clearHighlights(element);
  }, [autoFocus]);

  useEffect(() => {
    const onView = ({ target }: Event) => {
      const element = surface.current;
      if (element && (target === window || (target as Node).contains(element))) highlightView(element);
    };
    // Whatever scrolls around the field brings other lines into view, too.
    window.addEventListener('scroll', onView, { capture: true, passive: true });
    window.addEventListener('resize', onView);
    return () => {
      window.removeEventListener('scroll', onView, { capture: true });
      window.removeEventListener('resize', onView);
    };
  }, []);

  // What the page does to the text area, the surface does with it.
  const connect = useCallback(
    (field: HTMLTextAreaElement | null) => {
      hidden.current = field;
      if (field) {
        const setRange = HTMLTextAreaElement.prototype.setSelectionRange.bind(field);
        field.focus = () => surface.current?.focus();
        field.setSelectionRange = (from, to, direction) => {
          setRange(from, to, direction);
          const element = surface.current;
          if (element && document.activeElement === element) goTo(element, from ?? 0, to ?? 0);
        };
      }
      if (typeof textareaRef === 'function') textareaRef(field);
      else if (textareaRef) textareaRef.current = field;
    },
    [textareaRef],
  );

  useEffect(() => {
    const element = surface.current;
    if (!element) return;
    const onInput = (event: InputEvent) => {
      const field = hidden.current;
      if (!field || event.isComposing) return;
      event.preventDefault();
      const next = textAfter(event, element, field.value);
      if (next && next.text !== field.value) edit(next, FLOWING.has(event.inputType));
    };
    // Follows the caret, so that the page knows where the next mention goes.
    const onSelection = () => {
      const range = composing.current ? null : selectionIn(element);
      const field = hidden.current;
      if (range && field) HTMLTextAreaElement.prototype.setSelectionRange.call(field, ...range);
    };
    element.addEventListener('beforeinput', onInput);
    document.addEventListener('selectionchange', onSelection);
    return () => {
      element.removeEventListener('beforeinput', onInput);
      document.removeEventListener('selectionchange', onSelection);
    };
  }, [edit]);

  const keyDown = (event: KeyboardEvent<HTMLDivElement>) => {
    onKeyDown?.(event);
    const field = hidden.current;
    if (event.defaultPrevented || !field || event.altKey) return;
    if (!event.metaKey && !event.ctrlKey) {
      if (composing.current) return;
      if (event.key === 'ArrowLeft') passFillers(event.currentTarget, 'left', event.shiftKey);
      if (event.key === 'ArrowRight') passFillers(event.currentTarget, 'right', event.shiftKey);
      return;
    }
    const key = event.key.toLowerCase();
    const direction = key === 'y' || (key === 'z' && event.shiftKey) ? 'redo' : key === 'z' ? 'undo' : null;
    if (!direction) return;
    event.preventDefault();
    const state = history.current.step({ text: field.value, caret: field.selectionStart }, direction);
    if (state) write(state);
  };

  const copy = (event: ClipboardEvent) => {
    const range = surface.current && selectionIn(surface.current);
    const field = hidden.current;
    if (!range || !field || range[0] === range[1]) return;
    event.preventDefault();
    const text = field.value.slice(...range);
    event.clipboardData.setData('text/plain', mentionsAsWords(text));
    event.clipboardData.setData(WITH_MENTIONS, text);
    if (event.type === 'cut') edit(replaceRange(field.value, ...range, ''));
  };

  const dragStart = ({ dataTransfer }: DragEvent) => {
    const range = surface.current && selectionIn(surface.current);
    if (!range || !hidden.current) return;
    dataTransfer.clearData('text/html');
    dataTransfer.setData('text/plain', hidden.current.value.slice(...range));
  };

  const paste = (event: ClipboardEvent) => {
    const field = hidden.current;
    const range = surface.current && selectionIn(surface.current);
    if (!field || !range) return;
    event.preventDefault();
    const files = [...event.clipboardData.files];
    const copied = event.clipboardData.getData(WITH_MENTIONS) || event.clipboardData.getData('text/plain');
    const text = copied.replaceAll('\r\n', '\n');
    // Office programs add a picture of the text that was copied.
    const isText = text.trim() !== '' && event.clipboardData.types.includes('text/html');
    if (files.length > 0 && onFilesDropped && !isText) return onFilesDropped(files);
    if (text) edit(replaceRange(field.value, ...range, text));
  };

  const drop = async (event: DragEvent) => {
    setDragDepth(0);
    const files = [...event.dataTransfer.files];
    // The form around it may have taken them already.
    if (files.length === 0 || event.defaultPrevented) return;
    event.preventDefault();
    if (onFilesDropped) return onFilesDropped(files);
    const paths = await dropPaths(files);
    const field = hidden.current;
    if (paths.length === 0 || !field) return;
    const mentions = paths.map(({ path, name, type }) => ({
      type: type === 'directory' ? ('folder' as const) : ('file' as const),
      label: name,
      value: path,
    }));
    edit(insertMentionsAt(field.value, field.selectionStart ?? field.value.length, mentions));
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
      onDragStart={dragStart}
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
        ref={surface}
        role="textbox"
        tabIndex={disabled ? -1 : 0}
        aria-multiline="true"
        aria-label={rest['aria-label'] ?? placeholder}
        aria-placeholder={placeholder}
        aria-disabled={disabled || undefined}
        contentEditable={!disabled}
        suppressContentEditableWarning
        spellCheck
        className={cn('mention-surface', className)}
        style={{ minHeight: `${rows}lh` }}
        // Whoever comes back goes on where they left off, and not at the start of the text.
        onFocus={({ currentTarget }) => {
          const field = hidden.current;
          if (field) select(currentTarget, field.selectionStart, field.selectionEnd);
        }}
        onKeyDown={keyDown}
        onCopy={copy}
        onCut={copy}
        onPaste={paste}
        onCompositionStart={() => {
          composing.current = true;
        }}
        onCompositionEnd={() => {
          composing.current = false;
          const element = surface.current;
          if (element) edit({ text: readSurface(element), caret: selectionIn(element)?.[1] ?? 0 });
        }}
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
            {mentionIcon(mention)}
            <span className="truncate">{mention.label}</span>
          </>,
          element,
          String(index),
        ),
      )}
    </div>
  );
}

/** Copied text for fields like this one; other programs get plain words. */
const WITH_MENTIONS = 'application/x-brimlet-text';

/** Edits that make one step together: letters, and taking text from one place to another. */
const FLOWING = new Set(['insertText', 'deleteByDrag', 'insertFromDrop']);

/** React hears of a change only when the value comes past its own setter. */
function setNativeValue(field: HTMLTextAreaElement, text: string): void {
  Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')?.set?.call(field, text);
}

/** What an edit makes of the text; nothing for one that isn't for plain text, such as bold letters. */
function textAfter(event: InputEvent, surface: HTMLElement, text: string): TextState | null {
  const { inputType } = event;
  const [target] = event.getTargetRanges?.() ?? [];
  const selected = selectionIn(surface) ?? [text.length, text.length];
  if (inputType.startsWith('delete')) {
    const deletion = deletionOf(inputType);
    const isCaret = selected[0] === selected[1];
    const range = isCaret && deletion ? deletedRange(text, selected[0], deletion) : selected;
    return replaceRange(text, ...range, '');
  }
  if (!inputType.startsWith('insert')) return null;
  const breaks = inputType === 'insertParagraph' || inputType === 'insertLineBreak';
  const inserted = breaks ? '\n' : (event.data ?? event.dataTransfer?.getData('text/plain') ?? '');
  const range = inputType === 'insertReplacementText' && target ? rangeIn(surface, target) : selected;
  return replaceRange(text, ...range, inserted);
}
