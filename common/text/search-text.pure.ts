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
 * A text as a search compares it. An "é" may be stored as one sign or as two, as many files on a Mac have it, and whoever looks
 * for "José" may type neither.
 */
export const searchText = (text: string) =>
  text
    .normalize('NFKD')
    .replace(LEFT_OUT, '')
    .toLowerCase()
    .replace(SPECIAL, (letter) => TYPED_AS[letter]!);
