/*
 * Holds the two ways of comparing text to pairs of strings. A search reduces both sides and then
 * looks for one inside the other; a typed name has to equal the whole name once both are spelled
 * out.
 */
import { expect, test } from 'vitest';
import { isTypedAs, searchText } from './search-text.pure';

// "shop -" loses its blank and dash together and so finds "Shop", while "sho-9" keeps the hyphen
// because a number follows.
test.each([
  ['übersicht', 'Übersicht 2027'],
  ['jose', 'Jose\u0301'],
  ['ışık', 'Işık Mağazası'],
  ['isik', 'Işık Mağazası'],
  ['istanbul', 'İstanbul Şubesi'],
  ['strasse', 'Straße'],
  ['straße', 'HAUPTSTRAẞE'],
  ['donaudampf', 'Donau\u00addampf'],
  ['lodz', 'Łódź'],
  ['καλος', 'ΚΑΛΟΣΥΝΗ'],
  ['انشاء', 'إنشاء'],
  ['مدرسه', 'مَدرَسة'],
  ['שלום', 'שָׁלוֹם'],
  ['ガス', 'ｶﾞｽ'],
  ['email', 'Sends an E-Mail'],
  ['e-mail', 'Email'],
  ['cant', 'Can’t log in'],
  ['sho-9', 'SHO-9'],
  ['clean-up', 'weekly clean‑up'],
  ['shop orders', 'Shop – Orders'],
  ['shop -', 'Shop'],
  ['2027-01', 'due 2027-01-02'],
])('"%s" finds "%s"', (typed, text) => {
  expect(searchText(text)).toContain(searchText(typed));
});

test.each([
  ['ホスト', 'ポスト'],
  ['कल', 'किल'],
  ['.ts', 'notes.txt'],
  ['-5', '15'],
])('"%s" is another word than "%s"', (typed, text) => {
  expect(searchText(text)).not.toContain(searchText(typed));
});

// Without letters or numbers the trimmed name itself is compared, so a lone dash differs from a
// blank, which becomes empty.
test.each([
  ['Skoleåret 2027 - 7B', 'Skoleåret 2027 – 7B', true],
  ['"Ørnen" skole', '«Ørnen»  skole 🎒', true],
  ['कल', 'कल', true],
  ['🚀', '🚀', true],
  ['Shop 1', 'Shop 2', false],
  ['', '🚀', false],
  [' ', '–', false],
])('"%s" is typed for "%s": %s', (typed, name, isIt) => {
  expect(isTypedAs(typed, name)).toBe(isIt);
});
