/** What programs write that don't know UTF-8, by the language of the computer, as browsers take it. */
const OLD_ENCODINGS: Readonly<Record<string, readonly string[]>> = {
  'windows-1250': ['bs', 'cs', 'hr', 'hu', 'pl', 'ro', 'sk', 'sl', 'sq'],
  'windows-1251': ['be', 'bg', 'kk', 'ky', 'mk', 'mn', 'ru', 'sr', 'tg', 'uk'],
  'windows-1253': ['el'],
  'windows-1254': ['az', 'tr'],
  'windows-1255': ['he'],
  'windows-1256': ['ar', 'fa', 'ur'],
  'windows-1257': ['et', 'lt', 'lv'],
  'windows-1258': ['vi'],
  'windows-874': ['th'],
  shift_jis: ['ja'],
  'euc-kr': ['ko'],
  big5: ['zh-TW', 'zh-HK', 'zh-Hant'],
  gb18030: ['zh'],
};
const WESTERN = 'windows-1252';

/** So much of a file tells how it is written. */
const SAMPLE_BYTES = 64 * 1024;

interface Read {
  /** Only the beginning was read, so that a letter may be cut in two at its end. */
  isCut?: boolean;
  language?: string;
}

/**
 * The encoding of a text that somebody's program wrote. Nothing in a file names it, but UTF-8 and Japanese can be told by what
 * their bytes make.
 */
export function encodingOf(
  bytes: Uint8Array,
  { isCut = false, language = languageOfComputer() }: Read = {},
): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return 'utf-16le';
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return 'utf-16be';
  if (decodeStrictly(bytes, 'utf-8', isCut) !== null) return 'utf-8';
  const special = bytes.findIndex((byte) => byte > 0x7f);
  const sample = bytes.subarray(Math.max(special - 1, 0), special + SAMPLE_BYTES);
  if (isJapanese(decodeStrictly(sample, 'shift_jis', true) ?? '')) return 'shift_jis';
  if (isDamagedUtf8(sample)) return 'utf-8';
  const isSpoken = (each: string) => language === each || language.startsWith(`${each}-`);
  return Object.keys(OLD_ENCODINGS).find((name) => OLD_ENCODINGS[name]!.some(isSpoken)) ?? WESTERN;
}

/** Without the mark at its beginning that names some encodings. */
export function decodeText(bytes: Uint8Array, read: Read = {}): string {
  const encoding = encodingOf(bytes, read);
  // Node takes "€" and "“" of Western texts for other signs unless it reads them as a stream.
  const stream = read.isCut || encoding !== 'utf-8';
  return new TextDecoder(encoding).decode(bytes, { stream });
}

/**
 * The other way round, for encodings with one byte for each letter. Nothing where one of the letters has none, so that none is
 * ever lost.
 */
export function encodeText(text: string, encoding: string): Uint8Array | null {
  const letterOf = (byte: number) => new TextDecoder(encoding).decode(Uint8Array.of(byte), { stream: true });
  const byteOf = new Map(Array.from({ length: 256 }, (_, byte) => [letterOf(byte), byte]));
  // It stands for all that has no letter.
  byteOf.delete('\ufffd');
  const bytes = new Uint8Array(text.length);
  for (let at = 0; at < text.length; at++) {
    const byte = byteOf.get(text.charAt(at));
    if (byte === undefined) return null;
    bytes[at] = byte;
  }
  return bytes;
}

const languageOfComputer = () => Intl.DateTimeFormat().resolvedOptions().locale;

function decodeStrictly(bytes: Uint8Array, encoding: string, isCut: boolean): string | null {
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(bytes, { stream: isCut });
  } catch {
    return null;
  }
}

const countOf = (text: string, signs: RegExp) => text.match(signs)?.length ?? 0;

/** One broken letter in a long log doesn't make it another encoding. In those hardly any letter is right by chance. */
function isDamagedUtf8(bytes: Uint8Array): boolean {
  const text = new TextDecoder().decode(bytes, { stream: true });
  return countOf(text, /[^\0-\x7f\ufffd]/gu) > countOf(text, /\ufffd/g);
}

const SIGN = String.raw`[\p{sc=Han}\p{sc=Hiragana}\u30a1-\u30fc]`;
const TOGETHER = new RegExp(`(?<=${SIGN})${SIGN}|${SIGN}(?=${SIGN})`, 'gu');
/** What "März" and "Город" become. Nobody writes many of the narrow ones. */
const ALONE = new RegExp(`(?<!${SIGN})${SIGN}(?!${SIGN})|[\uff61-\uff9f\ue000-\uf8ff]`, 'gu');

const isJapanese = (text: string) => countOf(text, TOGETHER) > countOf(text, ALONE);
