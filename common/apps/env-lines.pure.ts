/**
 * The grammar of `.env` files. Whatever isn't changed stays as its owner wrote it, comments and order included, so a text
 * is edited definition by definition and never put together anew.
 */

export interface EnvPair {
  key: string;
  value: string;
  /** Written with `export` in front. */
  exported: boolean;
  /** Its quote is never closed: the value is only the beginning of what was meant. */
  isOpen?: boolean;
}

interface EnvLine extends EnvPair {
  isSingleQuoted: boolean;
}

const PAIR = /^\s*(export\s+)?([A-Za-z_][\w.]*)\s*=(.*)$/s;
const PLAIN = /^[\w./:@+-]+$/;

export const isEnvKey = (key: string) => /^[A-Za-z_][\w.]*$/.test(key);

export const wrongEnvKey = (key: string) =>
  `"${key}" can't be the name of a variable. Use letters, digits and "_", and no digit in front.`;

/** Every definition, in order: the last one of a key holds. */
export const parseEnvText = (text: string): EnvPair[] =>
  partsOf(text).flatMap(({ pair }) =>
    pair
      ? [{ key: pair.key, value: pair.value, exported: pair.exported, ...(pair.isOpen && { isOpen: true }) }]
      : [],
  );

/** Gives the key its value, where it is defined already or at the end. */
export function setEnvLine(text: string, key: string, value: string): string {
  if (!isEnvKey(key)) throw new Error(wrongEnvKey(key));
  const parts = partsOf(text);
  const at = parts.findLastIndex(({ pair }) => pair?.key === key);
  const old = parts[at]?.pair;
  const written = `${old?.exported ? 'export ' : ''}${key}=${quoteEnvValue(value, old?.isSingleQuoted)}`;
  const texts = parts.map((part) => part.text);
  if (old) return texts.with(at, written).join('\n');
  const last = parts.at(-1);
  const gap = last && !last.pair && last.text.trim() !== '' ? [''] : [];
  return [...texts, ...gap, written].join('\n');
}

/** Takes out every definition of the key, with all of its lines. */
export const removeEnvKey = (text: string, key: string): string =>
  partsOf(text)
    .filter(({ pair }) => pair?.key !== key)
    .map((part) => part.text)
    .join('\n');

/** A line, or all lines of a definition whose value has several. */
interface Part {
  text: string;
  pair?: EnvLine;
}

function partsOf(text: string): Part[] {
  const parts: Part[] = [];
  const lines = text.split('\n');
  for (let at = 0; at < lines.length; ) {
    const line = lines[at]!;
    if (!line.includes('=')) {
      parts.push({ text: line });
      at++;
      continue;
    }
    const end = at + lineCountOf(lines, at);
    const part = lines.slice(at, end).join('\n');
    parts.push({ text: part, pair: readPair(part) });
    at = end;
  }
  return parts;
}

/** A quoted value that doesn't end on its line, and how the line looks that ends it. */
const QUOTED: Record<string, Record<'open' | 'first' | 'last', RegExp>> = {
  '"': {
    open: /^"(?:[^"\\]|\\.|\\$)*$/,
    first: /^(?:[^"\\]|\\.|\\$)*"/,
    last: /^(?:[^"\\]|\\.|\\$)*"\s*(?:#.*)?$/,
  },
  "'": { open: /^'[^']*$/, first: /^[^']*'/, last: /^[^']*'\s*(?:#.*)?$/ },
};

/** A quoted value ends at its closing quote, however many lines that takes. Without one it ends with its line. */
function lineCountOf(lines: readonly string[], at: number): number {
  const value = PAIR.exec(lines[at]!)?.[3]?.trim() ?? '';
  const quoted = QUOTED[value.charAt(0)];
  if (!quoted?.open.test(value)) return 1;
  const end = lines.findIndex((line, index) => index > at && quoted.first.test(line));
  return end > at && quoted.last.test(lines[end]!) ? end - at + 1 : 1;
}

/** Between double quotes these would need a backslash, which other readers of the file take for a part of the value. */
const MISREAD = /["\\]/;

export function quoteEnvValue(value: string, isSingleQuoted = false): string {
  if ((isSingleQuoted || MISREAD.test(value)) && !/['\r\n]/.test(value)) return `'${value}'`;
  if (PLAIN.test(value)) return value;
  const escaped = value.replace(/[\\"\n\r\t]/g, (char) => `\\${ESCAPES[char] ?? char}`);
  return `"${escaped}"`;
}
const ESCAPES: Readonly<Record<string, string>> = { '\n': 'n', '\r': 'r', '\t': 't' };
const ESCAPED: Readonly<Record<string, string>> = { n: '\n', r: '\r', t: '\t', '"': '"', '\\': '\\' };

function readPair(text: string): EnvLine | undefined {
  const [, prefix, key, raw = ''] = PAIR.exec(text) ?? [];
  return key === undefined ? undefined : { key, exported: prefix !== undefined, ...readValue(raw.trim()) };
}

/** A quoted value with a comment behind it. */
const WITH_NOTE = /^(["'])((?:(?!\1)[^\\]|\\.)*)\1\s+#/s;

function readValue(raw: string): Pick<EnvLine, 'value' | 'isSingleQuoted' | 'isOpen'> {
  const [, quote, quoted = ''] = WITH_NOTE.exec(raw) ?? /^(["'])(.*)\1$/s.exec(raw) ?? [];
  const inner = quoted.replaceAll('\r\n', '\n');
  if (quote === "'") return { value: inner, isSingleQuoted: true };
  // In one pass: one after the other, the first half of an escaped backslash would be taken for the next escape.
  if (quote)
    return {
      value: inner.replace(/\\([nrt"\\])/g, (_, char: string) => ESCAPED[char]!),
      isSingleQuoted: false,
    };
  const isOpen = QUOTED[raw.charAt(0)]?.open.test(raw) === true;
  return { value: raw.replace(/ #.*$/s, '').trim(), isSingleQuoted: false, isOpen };
}
