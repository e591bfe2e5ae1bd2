import { PassThrough } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { PNG } from 'pngjs';
import type { IconProblem, ImageFacts, Platform } from '@/common/apps/builds';

/**
 * What the stores want of an icon. They look at it long after the build has succeeded, so it is looked at here first.
 */

const PNG_SIGNATURE = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1');

/** From the head of the file alone. Null for what is neither PNG nor JPEG. */
export function readImageFacts(bytes: Buffer): ImageFacts | null {
  if (bytes.length >= 26 && bytes.subarray(0, 8).equals(PNG_SIGNATURE)) {
    const [width, height, colours] = [bytes.readUInt32BE(16), bytes.readUInt32BE(20), bytes[25]];
    return {
      width,
      height,
      hasAlpha: colours === 4 || colours === 6 || hasPngChunk(bytes, 'tRNS'),
      format: 'png',
    };
  }
  if (bytes.length < 4 || bytes[0] !== 0xff || bytes[1] !== 0xd8) return null;
  for (let at = 2; at + 9 < bytes.length; ) {
    const marker = bytes[at + 1]!;
    if (bytes[at] !== 0xff) at += 1;
    else if (marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)) {
      const [height, width] = [bytes.readUInt16BE(at + 5), bytes.readUInt16BE(at + 7)];
      return { width, height, hasAlpha: false, format: 'jpeg' };
    } else if (marker === 0xff) at += 1;
    else {
      const length = bytes.readUInt16BE(at + 2);
      if (length < 2) return null;
      at += 2 + length;
    }
  }
  return null;
}

/** Whether one stands before the picture itself. Colours of a palette are made transparent that way. */
function hasPngChunk(bytes: Buffer, name: string): boolean {
  for (let at = PNG_SIGNATURE.length; at + 8 <= bytes.length; at += 12 + bytes.readUInt32BE(at)) {
    const type = bytes.toString('latin1', at + 4, at + 8);
    if (type === name || type === 'IDAT') return type === name;
  }
  return false;
}

/** Everything found here keeps an app out of its store. */
export function iconProblems(facts: ImageFacts | null, platform: Platform): IconProblem[] {
  const problem = (code: string, message: string) => ({ code, message, blocking: true });
  if (!facts)
    return [
      problem('unreadable', "This file isn't a PNG or JPEG we can read. Store icons must be a square PNG."),
    ];
  const { width, height, hasAlpha, format } = facts;
  const [store, least] = platform === 'ios' ? ['Apple', 1024] : ['Google Play', 512];
  const found: IconProblem[] = [];
  if (width !== height) {
    const why = 'both stores crop their own corners and a rectangle gets squashed.';
    found.push(problem('not_square', `The icon is ${width}×${height}. It has to be square — ${why}`));
  } else if (width < least) {
    const why = 'or it is blown up and looks soft beside every other app.';
    const sizes = `The icon is ${width}×${width}. ${store} needs at least ${least}×${least}`;
    found.push(problem('too_small', `${sizes}, ${why}`));
  }
  if (platform === 'ios' && hasAlpha) {
    const why =
      'It looks fine on a white page, which is why this is the commonest first-submission rejection.';
    const fix = 'Apple rejects that outright — fill it with a solid colour.';
    found.push(problem('has_alpha', `The icon has a transparent background. ${fix} (${why})`));
  }
  if (platform === 'ios' && format !== 'png')
    found.push(problem('not_png', 'Apple wants a PNG. Export it again as PNG rather than JPEG.'));
  return found;
}

/** A page's pictures always have room for transparency, which Apple refuses even where nothing shows through. */
export async function makeOpaque(bytes: Buffer): Promise<Buffer> {
  const picture = new PNG({ colorType: 2, bgColor: { red: 255, green: 255, blue: 255 } });
  await new Promise<void>((done, fail) => picture.parse(bytes, (error) => (error ? fail(error) : done())));
  return buffer(picture.pack().pipe(new PassThrough()));
}

const DATA_ADDRESS = /^data:image\/(png|jpe?g);base64,([\da-z+/=\s]+)$/i;
const MAX_ICON_BYTES = 12 * 1024 * 1024;

/** The picture that a page sends as text. */
export function decodeIcon(address: unknown): { bytes: Buffer; extension: 'png' | 'jpg' } | undefined {
  const [, kind, text] = DATA_ADDRESS.exec(typeof address === 'string' ? address.trim() : '') ?? [];
  if (!kind || !text) return undefined;
  const bytes = Buffer.from(text.replace(/\s/g, ''), 'base64');
  if (bytes.length === 0 || bytes.length > MAX_ICON_BYTES) return undefined;
  return { bytes, extension: kind.toLowerCase() === 'png' ? 'png' : 'jpg' };
}
