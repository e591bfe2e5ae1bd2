/**
 * A text as a search compares it. An "é" may be stored as one sign or as two, as many files on a Mac have it, and whoever looks
 * for "José" may type neither.
 */
export const searchText = (text: string) =>
  text
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase();
