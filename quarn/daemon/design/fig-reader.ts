/*
 * Turns the bytes of a file into a plain list of layers with their names, fonts and fills.
 * readFigFile takes the drawing out of its zip, if it is in one, cuts it into two chunks and
 * unpacks both; readSchema makes definitions of the first, and by these a Reader walks through the
 * second. A Reader's methods move one shared position, and no mark shows where the next value
 * starts, so unwanted values must be read past exactly too.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { promisify } from 'node:util';
import { inflateRaw } from 'node:zlib';
import { unzipSync } from 'fflate';
import { Decompress } from 'fzstd';

/**
 * Reads the layers of a Figma file: a list of records in a binary form whose description the file brings along. Its
 * maker hasn't published the format, so a file may hold anything; only the few fields that are wanted are kept, and no file
 * gets more memory or time than an honest one needs.
 */

interface FigPaint {
  type?: string;
  visible?: boolean;
  opacity?: number;
  color?: { r?: number; g?: number; b?: number; a?: number };
}

/**
 * Nothing checks this shape: readFigFile casts to it, so whoever uses a layer must test its
 * values.
 */
interface FigLayer {
  name?: string;
  fontName?: { family?: string };
  fillPaints?: FigPaint[];
}

export interface FigDocument {
  nodes?: FigLayer[];
}

/**
 * Names count in whatever definition they occur, but a value is kept only if the fields around it
 * are wanted too: r needs color, fillPaints and nodeChanges.
 */
const WANTED: ReadonlySet<string> = new Set([
  'nodeChanges',
  'name',
  'fontName',
  'family',
  'fillPaints',
  'type',
  'visible',
  'opacity',
  'color',
  'r',
  'g',
  'b',
  'a',
]);
const MOST_BYTES = 512 * 1024 * 1024;
/**
 * A struct without fields takes up no bytes, so the length of the data alone doesn't bound the
 * work.
 */
const MOST_VALUES = 400_000_000;
/** How long the process does nothing else: a large file has hundreds of thousands of layers. */
const SLICE_MS = 10;
/** How much is unpacked at once, for the same reason. */
const PIECE = 64 * 1024;

export async function readFigFile(bytes: Uint8Array): Promise<FigDocument> {
  const isZip = bytes[0] === 0x50 && bytes[1] === 0x4b;
  const document = isZip ? unpack(bytes) : bytes;
  if (!/^fig-/.test(textOf(document.subarray(0, 8)))) throw new Error('it has no layers that are known');
  const [schema, data] = chunksOf(document);
  if (!schema || !data) throw new Error('its end is missing');
  const message = await new Reader(await inflate(data)).message(readSchema(await inflate(schema)));
  return { nodes: Array.isArray(message.nodeChanges) ? (message.nodeChanges as FigLayer[]) : [] };
}

/**
 * The offset and length matter: a subarray shares its buffer with the whole document.
 */
const textOf = (bytes: Uint8Array) =>
  Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('utf8');

function unpack(bytes: Uint8Array): Uint8Array {
  // Asked before an entry is unpacked. A drawing that is too large is passed over and reported
  // like an absent one.
  const filter = ({ name, originalSize }: { name: string; originalSize: number }) =>
    name === 'canvas.fig' && originalSize <= MOST_BYTES;
  const document = unzipSync(bytes, { filter })['canvas.fig'];
  if (!document) throw new Error('there is no drawing in it');
  return document;
}

/** Behind a name and a version: the description, then the data, each with its length ahead. */
function chunksOf(document: Uint8Array): Uint8Array[] {
  const view = new DataView(document.buffer, document.byteOffset, document.length);
  const chunks: Uint8Array[] = [];
  // With a first length of 100 at 12, its chunk fills 16 to 115 and the next length stands at 116.
  // A length that points past the end stops the loop, and readFigFile reports the lack.
  for (let at = 12; at + 4 <= document.length && chunks.length < 2; ) {
    const length = view.getUint32(at, true);
    if (at + 4 + length > document.length) break;
    chunks.push(document.subarray(at + 4, at + 4 + length));
    at += 4 + length;
  }
  return chunks;
}

const inflateAside = promisify(inflateRaw);

async function inflate(chunk: Uint8Array): Promise<Uint8Array> {
  const isZstd = chunk[0] === 0x28 && chunk[1] === 0xb5 && chunk[2] === 0x2f && chunk[3] === 0xfd;
  if (!isZstd) return inflateAside(chunk, { maxOutputLength: MOST_BYTES });
  const parts: Uint8Array[] = [];
  let size = 0;
  const stream = new Decompress((part) => {
    size += part.length;
    if (size > MOST_BYTES) throw new Error('it is too large');
    parts.push(part);
  });
  // The last piece must be marked as such: 150,000 bytes go in at 0, 65,536 and 131,072, the third
  // one final.
  for (let at = 0; at < chunk.length; at += PIECE) {
    stream.push(chunk.subarray(at, at + PIECE), at + PIECE >= chunk.length);
    await nextTurn();
  }
  return Buffer.concat(parts, size);
}

// The binary form

const [ENUM, STRUCT] = [0, 1];

interface Field {
  name: string;
  /** A definition's place in the schema, or below zero a simple type. */
  type: number;
  isList: boolean;
  isWanted: boolean;
  value: number;
}

interface Definition {
  name: string;
  /**
   * 0 is an enum, 1 a struct; other numbers are read as a message.
   */
  kind: number;
  fields: Field[];
  byValue: Map<number, Field>;
}

function readSchema(bytes: Uint8Array): Definition[] {
  const reader = new Reader(bytes);
  return Array.from({ length: reader.count() }, () => {
    const [name, kind] = [reader.string(), reader.byte()];
    const fields = Array.from({ length: reader.count() }, (): Field => {
      // These reads, and the value after them, follow the order in the file; swapping two would
      // misread the rest.
      const [fieldName, type, isList] = [reader.string(), reader.int(), (reader.byte() & 1) === 1];
      return { name: fieldName, type, isList, isWanted: WANTED.has(fieldName), value: reader.uint() };
    });
    return { name, kind, fields, byValue: new Map(fields.map((field) => [field.value, field])) };
  });
}

class Reader {
  private at = 0;
  private values = 0;
  private schema: Definition[] = [];

  constructor(private readonly bytes: Uint8Array) {}

  /** Its lists are the long ones. */
  async message(schema: Definition[]): Promise<Record<string, unknown>> {
    this.schema = schema;
    const root = schema.find(({ name }) => name === 'Message');
    if (!root) throw new Error('it is built in a way that is not known');
    const record: Record<string, unknown> = {};
    for (const field of this.fieldsOf(root)) {
      const isOfRecords = field.isList && field.type >= 0;
      if (isOfRecords && field.isWanted) record[field.name] = await this.longList(field.type);
      else this.field(field, record);
    }
    return record;
  }

  private async longList(type: number): Promise<unknown[]> {
    const list: unknown[] = [];
    let pause = performance.now() + SLICE_MS;
    for (let left = this.count(); left > 0; left--) {
      list.push(this.value(type, true));
      if (performance.now() < pause) continue;
      await nextTurn();
      // Set after the turn, so that time spent on other tasks doesn't shorten the slice.
      pause = performance.now() + SLICE_MS;
    }
    return list;
  }

  byte(): number {
    const byte = this.bytes[this.at++];
    if (byte === undefined) throw new Error('it ends too early');
    return byte;
  }

  /**
   * Seven bits a byte, lowest first; 128 and above means more follows. The bytes 172 and 2 give 44
   * + 256 = 300. It stops after five bytes, and >>> 0 keeps large values positive.
   */
  uint(): number {
    let value = 0;
    for (let shift = 0; shift < 35; shift += 7) {
      const byte = this.byte();
      value |= (byte & 127) << shift;
      if (byte < 128) break;
    }
    return value >>> 0;
  }

  /**
   * The lowest bit holds the sign: 0, 1, 2, 3 become 0, -1, 1, -2.
   */
  int(): number {
    const value = this.uint();
    return value & 1 ? ~(value >>> 1) : value >>> 1;
  }

  /** How many follow. Each takes a byte at least. */
  count(): number {
    const count = this.uint();
    if (count > this.bytes.length - this.at) throw new Error('it ends too early');
    return count;
  }

  string(): string {
    const end = this.bytes.indexOf(0, this.at);
    if (end < 0) throw new Error('it ends too early');
    const text = textOf(this.bytes.subarray(this.at, end));
    this.at = end + 1;
    return text;
  }

  private float(): number {
    if (this.bytes[this.at] === 0) {
      this.at += 1;
      return 0;
    }
    // The exponent comes first, so that the many zeros take one byte.
    const bits = this.byte() | (this.byte() << 8) | (this.byte() << 16) | (this.byte() << 24);
    // Rotates exponent and sign back to the top: the bytes 127, 0, 0, 0 give 0x3F800000, which is
    // 1.
    FLOAT.setInt32(0, (bits << 23) | (bits >>> 9));
    return FLOAT.getFloat32(0);
  }

  private skipLongInt(): void {
    for (let i = 0; i < 9 && this.byte() >= 128; i++);
  }

  /** What isn't kept is only passed over. */
  private value(type: number, keep: boolean): unknown {
    if (++this.values > MOST_VALUES) throw new Error('it is too large');
    // Simple types -1, -2 and so on become 0, 1 and so on; a place in the schema turns negative
    // and matches no case.
    switch (~type) {
      case 0:
        return this.byte() !== 0;
      case 1:
        return this.byte();
      case 2:
        return this.int();
      case 3:
        return this.uint();
      case 4:
        return this.float();
      case 5:
        if (keep) return this.string();
        this.at = this.bytes.indexOf(0, this.at) + 1;
        if (this.at === 0) throw new Error('it ends too early');
        return undefined;
      case 6:
      case 7:
        return this.skipLongInt();
    }
    const definition = this.schema[type];
    if (!definition) throw new Error('it is built in a way that is not known');
    // An unknown number yields undefined; its bytes are read, so the rest stays in step.
    if (definition.kind === ENUM) return definition.byValue.get(this.uint())?.name;

    const record = keep ? {} : undefined;
    for (const field of this.fieldsOf(definition)) this.field(field, record);
    return record;
  }

  /** What follows in a record: all fields, or those that it names. */
  private *fieldsOf({ kind, fields, byValue }: Definition): Generator<Field> {
    if (kind === STRUCT) {
      yield* fields;
      return;
    }
    // A 0 ends the record. The caller must read a field's value before asking for the next one,
    // since both move the same position; collecting the fields first would take values for ids.
    for (let id = this.uint(); id !== 0; id = this.uint()) {
      const field = byValue.get(id);
      // Without a type there is no telling how many bytes to pass over.
      if (!field) throw new Error('it is built in a way that is not known');
      yield field;
    }
  }

  private field({ name, type, isList, isWanted }: Field, record: Record<string, unknown> | undefined): void {
    const keep = isWanted && record !== undefined;
    const value = isList ? this.list(type, keep) : this.value(type, keep);
    if (keep) record[name] = value;
  }

  private list(type: number, keep: boolean): unknown[] | undefined {
    const count = this.count();
    if (~type === 1) {
      // Bytes are skipped in one step, even in a wanted list; count has made sure that they are
      // there.
      this.at += count;
      return undefined;
    }
    const list: unknown[] = [];
    for (let i = 0; i < count; i++) {
      const value = this.value(type, keep);
      if (keep) list.push(value);
    }
    return keep ? list : undefined;
  }
}

/**
 * Shared by all Readers, which works because float writes and reads it without a pause between.
 */
const FLOAT = new DataView(new ArrayBuffer(4));
