import { type NativeImage, nativeImage } from '@/desktop/runtime';
import type { Area } from './desktop-types';

/**
 * Pictures as the runtime itself draws them. A library with a GObject of its own would meet the system's in this process,
 * and the app would crash.
 */

export interface RawImage {
  /** Four bytes for each pixel: blue, green, red and something to ignore. */
  data: Uint8Array;
  width: number;
  height: number;
}

export function rawToPng({ data, width, height }: RawImage): Buffer {
  const pixels = Buffer.from(data);
  for (let at = 3; at < pixels.length; at += 4) pixels[at] = 255;
  return nativeImage.createFromBitmap(pixels, { width, height }).toPNG();
}

/** Reading a picture takes its time, so that of a whole display is read once for all that is done with it. */
export function readPicture(picture: Uint8Array): NativeImage {
  const image = nativeImage.createFromBuffer(Buffer.from(picture));
  if (image.isEmpty()) throw new Error('The picture can’t be read.');
  return image;
}

/** The part of a picture that lies in the area, or nothing when that is only `least` pixels wide or high. */
export function partOf(full: NativeImage, area: Area, least = 0): NativeImage | undefined {
  const size = full.getSize();
  const x = Math.max(0, Math.round(area.x));
  const y = Math.max(0, Math.round(area.y));
  const width = Math.min(size.width, Math.round(area.x + area.width)) - x;
  const height = Math.min(size.height, Math.round(area.y + area.height)) - y;
  if (width <= least || height <= least) return undefined;
  return full.crop({ x, y, width, height });
}

/** As wide as said, with the height in proportion. */
export const resizePng = (png: Uint8Array, width: number): Buffer =>
  readPicture(png).resize({ width }).toPNG();

/** A copied picture as a PNG, whatever it was. Nothing for what can't be read. */
export function toPng(picture: Uint8Array): { png: Buffer; width: number; height: number } | undefined {
  const image = nativeImage.createFromBuffer(Buffer.from(picture));
  return image.isEmpty() ? undefined : { png: image.toPNG(), ...image.getSize() };
}

/** The colour of the first pixel. */
export function firstPixel(png: Uint8Array): { r: number; g: number; b: number; a: number } {
  const [b = 0, g = 0, r = 0, a = 255] = readPicture(png)
    .crop({ x: 0, y: 0, width: 1, height: 1 })
    .toBitmap();
  return { r, g, b, a };
}
