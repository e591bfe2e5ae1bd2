import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { deflateRawSync } from 'node:zlib';
import { zipSync } from 'fflate';
import { afterAll, expect, test } from 'vitest';
import { importFig } from './design-import';
import { candidatesFrom, hexOf } from './fig-colors.pure';

const folder = mkdtempSync(join(tmpdir(), 'fig-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));
const read = (bytes: Uint8Array) => {
  writeFileSync(join(folder, 'brand.fig'), bytes);
  return importFig(join(folder, 'brand.fig'));
};

// A design file as Figma writes it: a description of its records, then the records.

const uint = (value: number): number[] =>
  value < 128 ? [value] : [(value & 127) | 128, ...uint(value >>> 7)];
const int = (value: number) => uint(value < 0 ? -value * 2 - 1 : value * 2);
const text = (value: string) => [...Buffer.from(value), 0];
const list = (items: number[][]) => [...uint(items.length), ...items.flat()];
function float(value: number): number[] {
  if (value === 0) return [0];
  const bits = Buffer.alloc(4);
  bits.writeFloatBE(value);
  const number = bits.readUInt32BE();
  bits.writeUInt32LE(((number >>> 23) | (number << 9)) >>> 0);
  return [...bits];
}

const [ENUM, STRUCT, MESSAGE] = [0, 1, 2];
const [BYTE, FLOAT, TEXT, LONG] = [-2, -5, -6, -8];
type Field = [name: string, type: number, isList?: true];
const definition = (name: string, kind: number, ...fields: Field[]) => [
  ...[...text(name), kind],
  ...list(
    fields.map(([field, type, many], i) => [...text(field), ...int(type), many ? 1 : 0, ...uint(i + 1)]),
  ),
];
const schema = list([
  definition('Kind', ENUM, ['SOLID', 0], ['IMAGE', 0]),
  definition('Color', STRUCT, ['r', FLOAT], ['g', FLOAT], ['b', FLOAT], ['a', FLOAT]),
  definition('Paint', MESSAGE, ['type', 0], ['color', 1], ['opacity', FLOAT]),
  definition('Font', STRUCT, ['family', TEXT], ['style', TEXT]),
  definition(
    'Layer',
    MESSAGE,
    ['name', TEXT],
    ['fontName', 3],
    ['fillPaints', 2, true],
    ['blob', BYTE, true],
    ['id', LONG],
  ),
  definition('Message', MESSAGE, ['version', LONG], ['nodeChanges', 4, true]),
]);

const layer = (name: string, [r, g, b]: number[]) => [
  ...[4, ...list([[7], [0], [9]]), 5, ...Array(9).fill(255)],
  ...[1, ...text(name), 2, ...text('Inter'), ...text('Bold')],
  ...[3, ...list([[1, 1, 2, ...[r!, g!, b!, 1].flatMap(float), 3, ...float(0.9), 0]]), 0],
];
const data = [1, 200, 1, 2, ...list([layer('Primary', [0.1, 0.5, 0.3]), layer('', [0.2, 0.4, 0.702])]), 0];

const chunk = (bytes: Uint8Array) => {
  const length = Buffer.alloc(4);
  length.writeUInt32LE(bytes.length);
  return Buffer.concat([length, bytes]);
};
const deflated = (bytes: number[]) => deflateRawSync(Buffer.from(bytes));
/** One block, not made any smaller. */
const zstd = (bytes: number[]) => {
  const head = Buffer.from('28b52ffda00000000000000000', 'hex').subarray(0, 12);
  head.writeUInt32LE(bytes.length, 5);
  head.writeUIntLE((bytes.length << 3) | 1, 9, 3);
  return Buffer.concat([head, Buffer.from(bytes)]);
};
const fig = (...chunks: Uint8Array[]) =>
  Buffer.concat([Buffer.from('fig-kiwi'), Buffer.from([15, 0, 0, 0]), ...chunks.map(chunk)]);

const plain = fig(deflated(schema), deflated(data));
test.each([
  ['as it is', plain],
  ['packed with its pictures', zipSync({ 'canvas.fig': plain, 'images/a': new Uint8Array(9) })],
  ['in its newer form', fig(deflated(schema), zstd(data))],
])('takes colours and fonts from a file %s', (_, bytes) => {
  expect(read(bytes)).toEqual({
    file: 'brand.fig',
    colors: [
      { hex: '#1A804D', uses: 1, role: 'primary', name: 'Primary' },
      { hex: '#3366B3', uses: 1, role: null, name: '#3366B3' },
    ],
    fonts: ['Inter'],
  });
});

test('says of every other file that it can’t be read, whatever is in it', () => {
  const endless = list([definition('Message', STRUCT, ['nodeChanges', 0])]);
  const broken = [
    ...Array.from({ length: plain.length - 1 }, (_, length) => plain.subarray(0, length)),
    ...data.map((_, end) => fig(deflated(schema), deflated(data.slice(0, end)))),
    fig(deflated(endless), deflated([1])),
    fig(deflated(schema), deflated([2, ...uint(2 ** 31)])),
    zipSync({ 'other.txt': plain }),
  ];
  const results = broken.map(read);
  expect(
    results.filter(({ detail, colors }) => !detail?.includes('could not read') || colors.length),
  ).toEqual([]);
  expect(read(fig(deflated(schema), deflated([0]))).detail).toContain('no solid colours or fonts');
  expect(importFig(join(folder, 'gone.fig')).detail).toBe('That file could not be opened.');
});

test('offers what is used most, and nothing that nobody sees', () => {
  const paint = (r: number, g: number, b: number, more = {}) => ({
    type: 'SOLID',
    color: { r, g, b },
    ...more,
  });
  const layers = (name: string, ...fillPaints: object[]) => ({ name, fillPaints });
  const [green, blue, red] = [paint(0.1, 0.5, 0.3), paint(0.2, 0.4, 0.7), paint(0.9, 0.2, 0.2)];
  const hidden = [
    ...[paint(1, 1, 1), paint(0, 0, 0), { ...green, opacity: 0.05 }, { ...red, visible: false }],
    ...[{ ...red, type: 'GRADIENT_LINEAR' }, { type: 'SOLID' }, null],
  ] as object[];
  const nodes = [
    ...[layers('Note', red), layers('Rectangle 3', green), layers('Accent', blue), layers('Primary', green)],
    ...[layers('Brand', ...hidden), null, { fontName: { family: ' ' } }],
  ];
  expect(candidatesFrom({ nodes })).toEqual({
    colors: [
      { hex: '#1A804D', uses: 2, role: 'primary', name: 'Primary' },
      { hex: '#3366B3', uses: 1, role: 'secondary', name: 'Accent' },
      { hex: '#E63333', uses: 1, role: null, name: 'Note' },
    ],
    fonts: [],
  });
  expect(hexOf({ r: 2, g: -1, b: 0.5 })).toBe('#FF0080');
});
