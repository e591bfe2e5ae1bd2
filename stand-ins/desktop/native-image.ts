/*
 * Holds a picture as its PNG bytes and derives everything else from them. The factories turn
 * buffers, files, data URLs and raw pixels into such bytes, and input without a PNG signature
 * becomes the empty picture. Pixels are decoded only when an operation needs them and are then
 * kept. Cropping and resizing leave the original alone and encode their result as a new picture.
 */
import { readFileSync } from 'node:fs';
import type { Rectangle, NativeImage as RuntimeImage } from 'electron';
import { PNG } from 'pngjs';

type Members =
  | 'isEmpty'
  | 'getSize'
  | 'getAspectRatio'
  | 'toPNG'
  | 'toDataURL'
  | 'toBitmap'
  | 'isTemplateImage'
  | 'setTemplateImage';

/** A picture in memory. Everything here reads and writes PNG; another format counts as empty. */
export class NativeImage implements Pick<RuntimeImage, Members> {
  /**
   * Zero bytes mean the empty picture; methods that would decode must check for that first.
   */
  readonly #bytes: Buffer;
  #pixels: PNG | undefined;
  #template = false;

  /**
   * Private, so that bytes from outside come in through the factories below.
   */
  private constructor(bytes: Buffer) {
    this.#bytes = bytes;
  }

  static createEmpty = () => new NativeImage(Buffer.alloc(0));

  static createFromBuffer(bytes: Buffer): NativeImage {
    // Only these first eight bytes are compared; damage further on shows when the pixels are
    // decoded. A shorter buffer doesn't match and gives the empty picture.
    const signature = '89504e470d0a1a0a';
    return bytes.subarray(0, 8).toString('hex') === signature
      ? new NativeImage(bytes)
      : NativeImage.createEmpty();
  }

  /** From pixels in the runtime's order: blue, green, red, alpha. */
  static createFromBitmap(bitmap: Buffer, size: { width: number; height: number }): NativeImage {
    // Four bytes per pixel: 2 by 2 takes exactly 16.
    if (bitmap.length !== size.width * size.height * 4) throw new Error('invalid buffer size');
    const image = new PNG({ ...size });
    // PNG keeps red first, so the colours are swapped on the way in, and again in `toBitmap` on
    // the way out.
    image.data = swapRedAndBlue(bitmap);
    return new NativeImage(PNG.sync.write(image));
  }

  static createFromPath(path: string): NativeImage {
    try {
      return NativeImage.createFromBuffer(readFileSync(path));
    } catch {
      // A file that can't be read gives the empty picture rather than an error.
      return NativeImage.createEmpty();
    }
  }

  static createFromDataURL(url: string): NativeImage {
    return NativeImage.createFromBuffer(Buffer.from(url.slice(url.indexOf(',') + 1), 'base64'));
  }

  get #image(): PNG {
    // Decoded once: the bytes don't change, so the pixels stay valid.
    this.#pixels ??= PNG.sync.read(this.#bytes);
    return this.#pixels;
  }

  isEmpty = () => this.#bytes.length === 0;

  getSize() {
    if (this.isEmpty()) return { width: 0, height: 0 };
    // Read from the header without decoding: after 8 bytes of signature, 4 of length and 4 of
    // chunk type, the width stands at 16 and the height at 20.
    return { width: this.#bytes.readUInt32BE(16), height: this.#bytes.readUInt32BE(20) };
  }

  getAspectRatio(): number {
    const { width, height } = this.getSize();
    return height ? width / height : 1;
  }

  /**
   * Hands out the buffer itself, so a caller must not write to it.
   */
  toPNG = () => this.#bytes;
  toDataURL = () => `data:image/png;base64,${this.#bytes.toString('base64')}`;

  /** Pixels in the runtime's order: blue, green, red, alpha. */
  toBitmap(): Buffer {
    return this.isEmpty() ? Buffer.alloc(0) : swapRedAndBlue(this.#image.data);
  }

  crop(area: Rectangle): NativeImage {
    if (this.isEmpty()) return this;
    const size = this.getSize();
    const x = Math.max(0, area.x);
    const y = Math.max(0, area.y);
    // Clipped to the picture: x = -10 and width = 50 in a picture 100 wide leave x = 0 and width
    // 40. An area wholly outside comes out at zero or less.
    const width = Math.min(area.x + area.width, size.width) - x;
    const height = Math.min(area.y + area.height, size.height) - y;
    if (width <= 0 || height <= 0) return NativeImage.createEmpty();
    const part = new PNG({ width, height });
    PNG.bitblt(this.#image, part, x, y, width, height, 0, 0);
    return new NativeImage(PNG.sync.write(part));
  }

  /** Scales by averaging the source pixels that each new pixel covers. */
  resize({ width, height }: { width?: number; height?: number }): NativeImage {
    if (this.isEmpty()) return this;
    const from = this.getSize();
    const ratio = this.getAspectRatio();
    // A side that isn't given follows the ratio: 100 by 50 with width 40 becomes 40 by 20. With
    // both given the picture may be distorted, with neither it keeps its size, and no side falls
    // below 1.
    const to = {
      width: Math.max(1, Math.round(width ?? (height ? height * ratio : from.width))),
      height: Math.max(1, Math.round(height ?? (width ? width / ratio : from.height))),
    };
    const source = this.#image.data;
    const target = new PNG(to);
    for (let y = 0; y < to.height; y++) {
      // The source rows under this new row, widened to whole ones: from 5 rows to 2, the first
      // takes rows 0 to 2 and the second 2 to 4. When enlarging, a source row serves several new
      // ones.
      const top = Math.floor((y * from.height) / to.height);
      const bottom = Math.max(top + 1, Math.ceil(((y + 1) * from.height) / to.height));
      for (let x = 0; x < to.width; x++) {
        const left = Math.floor((x * from.width) / to.width);
        const right = Math.max(left + 1, Math.ceil(((x + 1) * from.width) / to.width));
        const sum = [0, 0, 0, 0];
        for (let row = top; row < bottom; row++) {
          for (let column = left; column < right; column++) {
            const at = (row * from.width + column) * 4;
            const alpha = source[at + 3] ?? 0;
            // Colours are weighted by alpha, so that invisible pixels don't tint the result:
            // opaque red beside transparent black stays red 255, at alpha 128.
            for (let c = 0; c < 3; c++) sum[c] = (sum[c] ?? 0) + (source[at + c] ?? 0) * alpha;
            sum[3] = (sum[3] ?? 0) + alpha;
          }
        }
        const alpha = sum[3] ?? 0;
        const at = (y * to.width + x) * 4;
        // Divided by the summed alpha to undo the weights; where all is transparent, the colour is
        // 0.
        for (let c = 0; c < 3; c++) target.data[at + c] = alpha ? Math.round((sum[c] ?? 0) / alpha) : 0;
        target.data[at + 3] = Math.round(alpha / ((bottom - top) * (right - left)));
      }
    }
    return new NativeImage(PNG.sync.write(target));
  }

  /** Nobody sees a picture at another scale here. */
  addRepresentation(): void {}

  isTemplateImage = () => this.#template;
  /**
   * Only remembered on this object: the flag isn't in the PNG bytes, and a newly cropped or
   * resized picture starts without it.
   */
  setTemplateImage(option: boolean): void {
    this.#template = option;
  }
}

/**
 * Its own inverse, so it serves both directions: 10, 20, 30, 255 becomes 30, 20, 10, 255, and a
 * second pass restores it.
 */
function swapRedAndBlue(pixels: Buffer): Buffer {
  // A copy, because the input may be the caller's bitmap or the decoded pixels that are kept.
  const swapped = Buffer.from(pixels);
  for (let at = 0; at < pixels.length; at += 4) {
    swapped[at] = pixels[at + 2] ?? 0;
    swapped[at + 2] = pixels[at] ?? 0;
  }
  return swapped;
}
