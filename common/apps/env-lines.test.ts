/*
 * Checks the reader and the editor of `.env` texts against each other. Values go out through
 * `quoteEnvValue` or `setEnvLine` and come back through `parseEnvText`, so a change to quoting on
 * one side alone breaks the round trip. Node's `parseEnv` serves as a second, independent reader.
 * Edits are compared as whole texts, so a lost comment or line shows.
 */
import { parseEnv } from 'node:util';
import { expect, test } from 'vitest';
import { parseEnvText, quoteEnvValue, removeEnvKey, setEnvLine } from './env-lines.pure';

/**
 * Undefined means that no definition was found, which is different from an empty value.
 */
const valueIn = (line: string) => parseEnvText(line)[0]?.value;

test('lines read as their owner meant them', () => {
  const cases: [line: string, value: string | undefined][] = [
    ['KEY=value # note', 'value'],
    ['KEY=a#b', 'a#b'],
    ['KEY="a b" # "note"', 'a b'],
    ['KEY="line1\\nline2"', 'line1\nline2'],
    ["KEY='line1\\nline2'", 'line1\\nline2'],
    ['KEY=\r', ''],
    ['# KEY=1', undefined],
    ['1KEY=1', undefined],
  ];
  // The line stands on both sides so that a failure names its case.
  for (const [line, value] of cases) expect([line, valueIn(line)]).toEqual([line, value]);
  expect(parseEnvText('  export API_URL = local')).toEqual([
    { key: 'API_URL', value: 'local', exported: true },
  ]);
});

test('every value reads back as it was written', () => {
  for (const value of ['', 'a b', 'C:\\new\\table', 'say "hi"', "it's", 'a\r\n\tb', '#x', '$HOME', '\\"']) {
    expect(valueIn(`KEY=${quoteEnvValue(value)}`)).toBe(value);
    // The old single quotes are kept only where the value allows it: `it's` and the text with line
    // breaks change to double quotes.
    expect(valueIn(setEnvLine("KEY='old'", 'KEY', value))).toBe(value);
  }
});

test('what is written reads alike in Node and in the frameworks of apps', () => {
  // `C:\new` has to end up in single quotes: between double quotes, Node would read its `\n` as a
  // line break.
  for (const value of ['{"type": "service"}', 'C:\\new', '"Shop" <a@b.example>', 'a #b', 'a\nb'])
    expect(parseEnv(`KEY=${quoteEnvValue(value)}`).KEY).toBe(value);
});

test('a change touches its own line only', () => {
  const text = '# mine\nA="a" # note\nexport B=1\nB=2\n';
  // The last `B` holds, so it alone changes, and it doesn't take over the `export` of the first.
  expect(setEnvLine(text, 'B', '3')).toBe('# mine\nA="a" # note\nexport B=1\nB=3\n');
  // The final line break already leaves an empty last part, so no further gap is added.
  expect(setEnvLine('A=1\n', 'B', '2')).toBe('A=1\n\nB=2');
  expect(setEnvLine('# mine', 'B', '2')).toBe('# mine\n\nB=2');
  expect(removeEnvKey(text, 'B')).toBe('# mine\nA="a" # note\n');
  expect(() => setEnvLine('', 'A\nB', '1')).toThrow("can't be the name");
});

test('a quoted value has as many lines as it takes, and goes with all of them', () => {
  const pem = '-----BEGIN KEY-----\nMIIE+a=\n-----END KEY-----';
  for (const text of [
    `A=1\nPEM="${pem}" # ours\nB=2`,
    `A=1\r\nPEM='${pem.replaceAll('\n', '\r\n')}'\r\nB=2`,
  ]) {
    // Line breaks inside quotes are read as `\n`, so the CRLF text gives the same `pem`.
    expect(parseEnvText(text).map(({ key, value }) => [key, value])).toEqual([
      ['A', '1'],
      ['PEM', pem],
      ['B', '2'],
    ]);
    expect(removeEnvKey(text, 'PEM').split(/\r?\n/)).toEqual(['A=1', 'B=2']);
    expect(parseEnvText(setEnvLine(text, 'PEM', 'new')).map(({ value }) => value)).toEqual(['1', 'new', '2']);
  }
  // A quote that nobody closes takes nothing along.
  expect(parseEnvText(`A="it\nB="2"\nC='3`)).toMatchObject([
    { value: '"it' },
    { value: '2' },
    { value: "'3" },
  ]);
});
