/**
 * The grammar of `.env` files. Whatever isn't changed stays as its owner wrote it, comments and order included, so a text
 * is edited line by line and never put together anew.
 */

export interface EnvPair {
  key: string;
  value: string;
  /** Written with `export` in front. */
  exported: boolean;
}

interface EnvLine extends EnvPair {
  isSingleQuoted: boolean;
}

const PAIR = /^\s*(export\s+)?([A-Za-z_][\w.]*)\s*=(.*)$/s;
const PLAIN = /^[\w./:@+-]+$/;

export const isEnvKey = (key: string) => /^[A-Za-z_][\w.]*$/.test(key);

/** Every definition, in order: the last one of a key holds. */
export const parseEnvText = (text: string): EnvPair[] =>
  text.split('\n').flatMap((line) => {
    const pair = readLine(line);
    return pair ? [{ key: pair.key, value: pair.value, exported: pair.exported }] : [];
  });

/** Gives the key its value, where it is defined already or at the end. */
export function setEnvLine(text: string, key: string, value: string): string {
  if (!isEnvKey(key)) throw new Error(`"${key}" can't be the name of a variable.`);
  const lines = text.split('\n');
  const at = lines.findLastIndex((line) => readLine(line)?.key === key);
  const old = readLine(lines[at] ?? '');
  const written = `${old?.exported ? 'export ' : ''}${key}=${quoteEnvValue(value, old?.isSingleQuoted)}`;
  if (old) return lines.with(at, written).join('\n');
  const last = lines.at(-1) ?? '';
  const gap = last.trim() !== '' && !readLine(last) ? [''] : [];
  return [...lines, ...gap, written].join('\n');
}

/** Takes out every line that defines the key. */
export const removeEnvKey = (text: string, key: string): string =>
  text
    .split('\n')
    .filter((line) => readLine(line)?.key !== key)
    .join('\n');

export function quoteEnvValue(value: string, isSingleQuoted = false): string {
  if (isSingleQuoted && !/['\r\n]/.test(value)) return `'${value}'`;
  if (PLAIN.test(value)) return value;
  const escaped = value.replace(/[\\"\n\r\t]/g, (char) => `\\${ESCAPES[char] ?? char}`);
  return `"${escaped}"`;
}
const ESCAPES: Readonly<Record<string, string>> = { '\n': 'n', '\r': 'r', '\t': 't' };
const ESCAPED: Readonly<Record<string, string>> = { n: '\n', r: '\r', t: '\t', '"': '"', '\\': '\\' };

function readLine(line: string): EnvLine | undefined {
  const [, prefix, key, raw = ''] = PAIR.exec(line) ?? [];
  return key === undefined ? undefined : { key, exported: prefix !== undefined, ...readValue(raw.trim()) };
}

/** A quoted value with a comment behind it. */
const WITH_NOTE = /^(["'])((?:(?!\1)[^\\]|\\.)*)\1\s+#/;

function readValue(raw: string): Pick<EnvLine, 'value' | 'isSingleQuoted'> {
  const [, quote, inner = ''] = WITH_NOTE.exec(raw) ?? /^(["'])(.*)\1$/s.exec(raw) ?? [];
  if (quote === "'") return { value: inner, isSingleQuoted: true };
  // In one pass: one after the other, the first half of an escaped backslash would be taken for the next escape.
  if (quote)
    return { value: inner.replace(/\\([nrt"\\])/g, (_, char) => ESCAPED[char]!), isSingleQuoted: false };
  return { value: raw.replace(/ #.*$/s, '').trim(), isSingleQuoted: false };
}
