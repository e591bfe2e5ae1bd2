/*
 * Feeds decodeText the raw bytes of a file with the reader's language and compares the text that
 * comes out, then checks encodeText the other way round. The encoding is never passed in, so each
 * row shows what is made of the bytes and the language alone.
 */
import { expect, test } from 'vitest';
import { decodeText, encodeText } from './decode-text.pure';

/** The bytes of a text in one of the old encodings, by what each sign of it is written as there. */
const bytes = (latin1: string) => Uint8Array.from(latin1, (sign) => sign.charCodeAt(0));
const utf8 = (text: string) => new TextEncoder().encode(text);

// Some bytes are valid in several encodings, and there the language tips the scale: E4 72 is "är"
// in Western but one sign in Japanese, so under ja-JP "März" comes out as "M舐z".
test.each([
  ['UTF-8', utf8('Müller;Köln'), 'en-US', 'Müller;Köln'],
  ['UTF-8 with its mark', utf8('\ufeffKöln'), 'en-US', 'Köln'],
  ['UTF-8 with a broken letter', Uint8Array.of(...utf8('Größe: '), 0xff), 'en-US', 'Größe: \ufffd'],
  ['what Excel calls Unicode', bytes('\xff\xfeK\0\xf6\0'), 'en-US', 'Kö'],
  ['Western', bytes('M\xfcller;K\xf6ln;3\x80'), 'en-US', 'Müller;Köln;3€'],
  ['Western that could be Japanese', bytes('M\xe4rz;\xc4rzte'), 'ja-JP', 'M舐z;ﾄrzte'],
  ['Western, one letter at its end', bytes('Caf\xe9'), 'fr-FR', 'Café'],
  ['Japanese', bytes('\x8c\xda\x8bq;T\x83V\x83\x83\x83c\r\n'), 'en-US', '顧客;Tシャツ\r\n'],
  ['Turkish', bytes('I\xfe\xfdk;\xddstanbul'), 'tr-TR', 'Işık;İstanbul'],
  ['Arabic', bytes('\xc7\xe1\xc7\xd3\xe3;12'), 'ar', 'الاسم;12'],
])('%s', (_name, file, language, text) => {
  expect(decodeText(file, { language })).toBe(text);
});

test('a letter that is cut in two at the end of what was read isn’t shown', () => {
  // The "ü" takes two bytes, so the first two bytes of "für" are the "f" and half a letter.
  expect(decodeText(utf8('für').subarray(0, 2), { isCut: true })).toBe('f');
});

test('a text is written in the encoding that it was read in, or not at all', () => {
  expect(encodeText('Café – 3 €', 'windows-1252')).toEqual(bytes('Caf\xe9 \x96 3 \x80'));
  expect(encodeText('Işık', 'windows-1254')).toEqual(bytes('I\xfe\xfdk'));
  // Null comes back when a sign has no place in the encoding, and for UTF-16 even though it could
  // hold "Kö".
  const lost = [
    ['顧客', 'shift_jis'],
    ['Łódź', 'windows-1252'],
    ['\ufffd', 'windows-1253'],
    ['Kö', 'utf-16le'],
  ] as const;
  expect(lost.map(([text, encoding]) => encodeText(text, encoding))).toEqual([null, null, null, null]);
});
