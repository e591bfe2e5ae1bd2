import { searchText } from './search-text.pure';

/** Where the word begins in the text as it is written, which is longer or shorter than what a search compares. */
function placeOf(word: string, text: string): number {
  const before = searchText(text).indexOf(word);
  let [place, end] = [0, text.length];
  while (place < end) {
    const middle = Math.ceil((place + end) / 2);
    if (searchText(text.slice(0, middle)).length <= before) place = middle;
    else end = middle - 1;
  }
  return place;
}

/** A few lines of a text around what a search found there, or its beginning where the text doesn't say it. */
export function excerptAround(words: string, text: string): string {
  const place = placeOf(searchText(words), text);
  const before =
    place > 60 ? text.slice(place - 60, place).replace(/^\S{0,20}\s+/, '') : text.slice(0, place);
  const at = place - before.length;
  const part = text
    .slice(at, at + 200)
    .replace(/\s+/g, ' ')
    .trim();
  return `${at > 0 ? '…' : ''}${part}${at + 200 < text.length ? '…' : ''}`;
}
