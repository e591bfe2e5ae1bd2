import type { ClipboardEvent, DragEvent } from 'react';
import { mentionsAsWords } from '@/common/mentions/mention-tokens.pure';
import type { ChipField } from './chip-field';
import { replaceRange } from './surface-edits.pure';

/** Copied text for fields like this one; other programs get plain words. */
const WITH_MENTIONS = 'application/x-brimlet-text';

/** Copies what is selected; when it is cut, it goes from the text. */
export function copy(event: ClipboardEvent, field: ChipField): void {
  const selected = field.selected();
  if (!selected || selected.range[0] === selected.range[1]) return;
  event.preventDefault();
  const text = selected.text.slice(...selected.range);
  event.clipboardData.setData('text/plain', mentionsAsWords(text));
  event.clipboardData.setData(WITH_MENTIONS, text);
  if (event.type === 'cut') field.edit(replaceRange(selected.text, ...selected.range, ''));
}

/** `onFiles` takes files that were copied; without it, their names are pasted. */
export function paste(event: ClipboardEvent, field: ChipField, onFiles?: (files: File[]) => void): void {
  const selected = field.selected();
  if (!selected) return;
  event.preventDefault();
  const { clipboardData } = event;
  const files = [...clipboardData.files];
  const copied = clipboardData.getData(WITH_MENTIONS) || clipboardData.getData('text/plain');
  const text = copied.replaceAll('\r\n', '\n');
  // Office programs add a picture of the text that was copied.
  const isText = text.trim() !== '' && clipboardData.types.includes('text/html');
  if (files.length > 0 && onFiles && !isText) onFiles(files);
  else if (text) field.edit(replaceRange(selected.text, ...selected.range, text));
}

/** What is selected is dragged as its text, and not as the look of its chips. */
export function dragOut({ dataTransfer }: DragEvent, field: ChipField): void {
  const selected = field.selected();
  if (!selected) return;
  dataTransfer.clearData('text/html');
  dataTransfer.setData('text/plain', selected.text.slice(...selected.range));
}
