/** Marks that people leave out when they type: accents, vowel signs of Arabic and Hebrew. Those of Japanese make other letters. */
const LEFT_OUT =
  /(?=[\p{sc=Inherited}\p{sc=Arabic}\p{sc=Hebrew}])[^\P{M}\u3099\u309a]|[\u0640\p{Default_Ignorable_Code_Point}]/gu;

/** Letters that Unicode doesn't take apart, as people type them who have no such key or are in a hurry. */
const TYPED_AS: Readonly<Record<string, string>> = {
  ß: 'ss',
  ı: 'i',
  æ: 'ae',
  œ: 'oe',
  ø: 'o',
  ł: 'l',
  đ: 'd',
  ð: 'd',
  þ: 'th',
  ς: 'σ',
  ة: 'ه',
  ى: 'ي',
};
const SPECIAL = new RegExp(`[${Object.keys(TYPED_AS).join('')}]`, 'g');

/**
 * A text in letters that anybody can type. An "é" may be stored as one sign or as two, as many files on a Mac have it, and
 * whoever means "José" may type neither.
 */
export const plainLetters = (text: string) =>
  text
    .normalize('NFKD')
    .replace(LEFT_OUT, '')
    .toLowerCase()
    .replace(SPECIAL, (letter) => TYPED_AS[letter]!);

/**
 * Apostrophes and hyphens, and dashes between words with one of their blanks: some write them and others don't. Before a number
 * a hyphen is its minus, or part of a key such as "SHO-9"; dots and slashes are meant where they are typed.
 */
const LEFT_OUT_IN_WORDS = /['‘’ʼ]|\s\p{Pd}+(?=\s|$)|\p{Pd}(?!\p{N})/gu;

/** A text as a search compares it: "email" finds "e-mail", and "e-mail" finds "email". */
export const searchText = (text: string) => plainLetters(text).replace(LEFT_OUT_IN_WORDS, '');

/** What is left of a name that has any letters; one that has none is compared as it stands. */
const spelling = (name: string) => plainLetters(name).replace(/[^\p{L}\p{M}\p{N}]+/gu, '') || name.trim();

/** Whether somebody typed a name that they read: few have a key for its dash, its quotation marks or its emoji. */
export const isTypedAs = (typed: string, name: string) => spelling(typed) === spelling(name);
