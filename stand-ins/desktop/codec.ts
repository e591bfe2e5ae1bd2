/**
 * Values as they travel between page and process: JSON that also carries what a structured clone
 * would (`undefined`, dates, bytes, maps, sets, big and special numbers, errors).
 *
 * `createCodec` also runs inside pages, as text, so it uses nothing from outside itself.
 */
export function createCodec() {
  // The key under which `pack` writes the kind of a value that JSON can't carry. `unpack` switches
  // on it, and an object without it counts as a plain record.
  const TAG = '\u0000';

  const toBase64 = (bytes: Uint8Array) => {
    let text = '';
    // Goes in steps of 32,768 bytes, because each byte becomes an argument of the call and engines
    // limit how many one call may have.
    for (let i = 0; i < bytes.length; i += 0x8000) {
      text += String.fromCharCode(...bytes.subarray(i, i + 0x8000));
    }
    return btoa(text);
  };
  const fromBase64 = (text: string) => Uint8Array.from(atob(text), (c) => c.charCodeAt(0));

  const pack = (value: unknown): unknown => {
    if (value === undefined) return { [TAG]: 'undefined' };
    // JSON would write NaN and the infinities as null and -0 as 0. `String(-0)` is '0' too, hence
    // the literal '-0', which `Number` reads back with its sign.
    if (typeof value === 'number' && (!Number.isFinite(value) || Object.is(value, -0))) {
      return { [TAG]: 'number', v: Object.is(value, -0) ? '-0' : String(value) };
    }
    if (typeof value === 'bigint') return { [TAG]: 'bigint', v: String(value) };
    if (typeof value === 'function' || typeof value === 'symbol') {
      throw new Error('An object could not be cloned.');
    }
    if (value === null || typeof value !== 'object') return value;
    if (Array.isArray(value)) return value.map(pack);
    if (value instanceof Date) return { [TAG]: 'date', v: value.getTime() };
    if (value instanceof Error) {
      return { [TAG]: 'error', v: { name: value.name, message: value.message, stack: value.stack } };
    }
    // A map spreads into pairs, and each pair is packed as an array, so keys and values may
    // themselves be dates, maps or NaN.
    if (value instanceof Map) return { [TAG]: 'map', v: [...value].map(pack) };
    if (value instanceof Set) return { [TAG]: 'set', v: [...value].map(pack) };
    if (value instanceof ArrayBuffer) return { [TAG]: 'buffer', v: toBase64(new Uint8Array(value)) };
    if (ArrayBuffer.isView(value)) {
      // A view may show only a part of its buffer. Offset and length keep the bytes around that
      // part from travelling along.
      const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
      return { [TAG]: 'bytes', v: toBase64(bytes) };
    }
    return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, pack(item)]));
  };

  const unpack = (value: unknown): unknown => {
    if (value === null || typeof value !== 'object') return value;
    if (Array.isArray(value)) return value.map(unpack);
    const record = value as Record<string, unknown>;
    const packed = record.v;
    switch (record[TAG]) {
      case undefined:
        return Object.fromEntries(Object.entries(record).map(([key, item]) => [key, unpack(item)]));
      case 'undefined':
        return undefined;
      case 'number':
        return Number(packed);
      case 'bigint':
        return BigInt(packed as string);
      case 'date':
        // An invalid date has the time NaN, which JSON writes as null. `new Date(null)` would be
        // the start of 1970, so null is turned back into NaN first.
        return new Date((packed as number | null) ?? Number.NaN);
      case 'error': {
        const { name, message, stack } = packed as Error;
        return Object.assign(new Error(message), { name, stack });
      }
      case 'map':
        return new Map(unpack(packed) as [unknown, unknown][]);
      case 'set':
        return new Set(unpack(packed) as unknown[]);
      case 'buffer':
        return fromBase64(packed as string).buffer;
      default:
        return fromBase64(packed as string);
    }
  };

  return {
    // Packing must come before `JSON.stringify`, which by itself would turn a date into text and
    // leave out undefined properties.
    encode: (value: unknown) => JSON.stringify(pack(value)),
    decode: (text: string) => unpack(JSON.parse(text)),
  };
}

export const codec = createCodec();
