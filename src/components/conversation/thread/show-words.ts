import { placeIn } from './use-kept-mark';

/** Marks words that were searched for: a long answer says them far below its beginning. */
export function showWords(row: Element, words: string): void {
  const start = row.textContent.toLowerCase().indexOf(words.toLowerCase());
  if (start < 0) return;
  const end = placeIn(row, start + words.length);
  getSelection()?.setBaseAndExtent(...placeIn(row, start), ...end);
  end[0].parentElement?.scrollIntoView({ block: 'center' });
}
