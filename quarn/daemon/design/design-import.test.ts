/*
 * Writes design files to a temporary folder and runs the real importFig on them, so reading,
 * unpacking and choosing are tested together. The damaged inputs are mostly cut from bytes that
 * the first test reads successfully. The last test hands nodes straight to candidatesFrom, which
 * needs no file.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { zipSync } from 'fflate';
import { afterAll, expect, test } from 'vitest';
import type { FigImportResult } from '@/common/design/design-records';
import {
  data,
  definition,
  deflated,
  figFile,
  list,
  packFig,
  STRUCT,
  schema,
  uint,
  zstd,
} from '@/test/fig-file';
import { importFig } from './design-import';
import { candidatesFrom, hexOf } from './fig-colors.pure';

const folder = mkdtempSync(join(tmpdir(), 'fig-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));
const read = (bytes: Uint8Array) => {
  writeFileSync(join(folder, 'brand.fig'), bytes);
  return importFig(join(folder, 'brand.fig'));
};

const plain = figFile();
test.each([
  ['as it is', plain],
  ['packed with its pictures', zipSync({ 'canvas.fig': plain, 'images/a': new Uint8Array(9) })],
  ['in its newer form', packFig(deflated(schema), zstd(data))],
])('takes colours and fonts from a file %s', async (_, bytes) => {
  expect(await read(bytes)).toEqual({
    file: 'brand.fig',
    colors: [
      { hex: '#1A804D', uses: 1, role: 'primary', name: 'Primary' },
      { hex: '#3366B3', uses: 1, role: null, name: '#3366B3' },
    ],
    fonts: ['Inter'],
  });
});

test('says of every other file that it can’t be read, whatever is in it', async () => {
  const endless = list([definition('Message', STRUCT, ['nodeChanges', 0])]);
  // Two kinds of cut: the finished file after 0 to plain.length - 2 bytes, and the data before it
  // is packed, which unpacks without error and so reaches the decoder with its end missing.
  const broken = [
    ...Array.from({ length: plain.length - 1 }, (_, length) => plain.subarray(0, length)),
    ...data.map((_, end) => packFig(deflated(schema), deflated(data.slice(0, end)))),
    packFig(deflated(endless), deflated([1])),
    packFig(deflated(schema), deflated([2, ...uint(2 ** 31)])),
    zipSync({ 'other.txt': plain }),
  ];
  const results: FigImportResult[] = [];
  // One at a time, since read writes to the same brand.fig on every call.
  for (const bytes of broken) results.push(await read(bytes));
  expect(
    results.filter(({ detail, colors }) => !detail?.includes('could not read') || colors.length),
  ).toEqual([]);
  // A file that decodes but holds nothing gets its own message, not the one for unreadable files.
  const empty = await read(packFig(deflated(schema), deflated([0])));
  expect(empty.detail).toContain('no solid colours or fonts');
  expect((await importFig(join(folder, 'gone.fig'))).detail).toBe('That file could not be opened.');
});

test('offers what is used most, and nothing that nobody sees', () => {
  const paint = (r: number, g: number, b: number, more = {}) => ({
    type: 'SOLID',
    color: { r, g, b },
    ...more,
  });
  const layers = (name: string, ...fillPaints: object[]) => ({ name, fillPaints });
  // Channels run from 0 to 1: 0.1, 0.5 and 0.3 times 255 are 25.5, 127.5 and 76.5, which round up
  // to 26, 128 and 77, or #1A804D.
  const [green, blue, red] = [paint(0.1, 0.5, 0.3), paint(0.2, 0.4, 0.7), paint(0.9, 0.2, 0.2)];
  // If the first four counted, white and black would appear, and green and red would have more
  // uses than expected below.
  const hidden = [
    paint(1, 1, 1),
    paint(0, 0, 0),
    { ...green, opacity: 0.05 },
    { ...red, visible: false },
    { ...red, type: 'GRADIENT_LINEAR' },
    { type: 'SOLID' },
    null,
  ] as object[];
  const nodes = [
    layers('Note', red),
    layers('Rectangle 3', green),
    layers('Accent', blue),
    layers('Primary', green),
    layers('Brand', ...hidden),
    null,
    { fontName: { family: ' ' } },
  ];
  // Two layers use green, and it takes the name Primary although Rectangle 3 comes first.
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
