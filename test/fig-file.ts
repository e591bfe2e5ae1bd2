/*
 * Builds a design file byte by byte. Small helpers encode numbers, strings and lists; with them a
 * schema and one message are written, each is compressed, and both are packed behind a fixed head
 * with their lengths in front. The message holds field numbers instead of names, so a change to
 * the order of definitions or fields must be followed in the hand-written bytes.
 */
import { deflateRawSync } from 'node:zlib';

/** Small design files as Figma writes them: a description of the records, then the records. */

export const uint = (value: number): number[] =>
  value < 128 ? [value] : [(value & 127) | 128, ...uint(value >>> 7)];
/**
 * Folds the sign into the lowest bit, so small negative numbers stay short: 3 becomes 6 and -5
 * becomes 9.
 */
const int = (value: number) => uint(value < 0 ? -value * 2 - 1 : value * 2);
const text = (value: string) => [...Buffer.from(value), 0];
export const list = (items: number[][]) => [...uint(items.length), ...items.flat()];
/**
 * Zero takes a single byte. Otherwise the bits are rotated so that the exponent comes first: 1 is
 * written as 127, 0, 0, 0. The last `>>> 0` keeps the number unsigned, which `writeUInt32LE`
 * requires.
 */
function float(value: number): number[] {
  if (value === 0) return [0];
  const bits = Buffer.alloc(4);
  bits.writeFloatBE(value);
  const number = bits.readUInt32BE();
  bits.writeUInt32LE(((number >>> 23) | (number << 9)) >>> 0);
  return [...bits];
}

const [ENUM, MESSAGE] = [0, 2];
export const STRUCT = 1;
const [BYTE, FLOAT, TEXT, LONG] = [-2, -5, -6, -8];
type Field = [name: string, type: number, isList?: true];
export const definition = (name: string, kind: number, ...fields: Field[]) => [
  ...text(name),
  kind,
  ...list(
    fields.map(([field, type, many], i) => [...text(field), ...int(type), many ? 1 : 0, ...uint(i + 1)]),
  ),
];
/**
 * A type of 0 or more is a position in this list, so `fontName` with 3 is a `Font`; inserting a
 * definition shifts those after it.
 */
export const schema = list([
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

/**
 * Each value follows its field number, in any order, and 0 ends the record. Structs such as the
 * font and the color have neither numbers nor an end.
 */
const layer = (name: string, [r, g, b]: number[]) => [
  4,
  ...list([[7], [0], [9]]),
  5,
  ...Array(9).fill(255),
  1,
  ...text(name),
  2,
  ...text('Inter'),
  ...text('Bold'),
  3,
  ...list([[1, 1, 2, ...[r!, g!, b!, 1].flatMap(float), 3, ...float(0.9), 0]]),
  0,
];
export const data = [
  1,
  200,
  1,
  2,
  ...list([layer('Primary', [0.1, 0.5, 0.3]), layer('', [0.2, 0.4, 0.702])]),
  0,
];

const chunk = (bytes: Uint8Array) => {
  const length = Buffer.alloc(4);
  length.writeUInt32LE(bytes.length);
  return Buffer.concat([length, bytes]);
};
export const deflated = (bytes: number[]) => deflateRawSync(Buffer.from(bytes));
/** One block, not made any smaller. */
export const zstd = (bytes: number[]) => {
  // The block header takes three bytes: the length above three low bits, the lowest marking the
  // last block. Ten bytes give 81.
  const head = Buffer.from('28b52ffda00000000000000000', 'hex').subarray(0, 12);
  head.writeUInt32LE(bytes.length, 5);
  head.writeUIntLE((bytes.length << 3) | 1, 9, 3);
  return Buffer.concat([head, Buffer.from(bytes)]);
};
export const packFig = (...chunks: Uint8Array[]) =>
  Buffer.concat([Buffer.from('fig-kiwi'), Buffer.from([15, 0, 0, 0]), ...chunks.map(chunk)]);

/** Two layers: "Primary" in green and a nameless blue one, both set in Inter. */
export const figFile = () => packFig(deflated(schema), deflated(data));
