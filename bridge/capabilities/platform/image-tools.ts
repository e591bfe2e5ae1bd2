import type { Area } from './desktop-types';

/** Loaded when the first picture needs it. */
const load = async () => (await import('sharp')).default;

export interface RawImage {
  data: Uint8Array;
  width: number;
  height: number;
  /** In the order blue, green, red and, with four, something to ignore. */
  channels: 3 | 4;
}

export async function rawToPng({ data, width, height, channels }: RawImage): Promise<Buffer> {
  const sharp = await load();
  const swapRedAndBlue: [[number, number, number], [number, number, number], [number, number, number]] = [
    [0, 0, 1],
    [0, 1, 0],
    [1, 0, 0],
  ];
  const opaque = await sharp(data, { raw: { width, height, channels } }).removeAlpha().raw().toBuffer();
  return sharp(opaque, { raw: { width, height, channels: 3 } })
    .recomb(swapRedAndBlue)
    .png({ compressionLevel: 3 })
    .toBuffer();
}

/** The part of a picture that lies in the area, or nothing when that is only `least` pixels wide or high. */
export async function cropPng(png: Uint8Array, area: Area, least = 0): Promise<Buffer | undefined> {
  const full = await pngSize(png);
  const left = Math.max(0, Math.round(area.x));
  const top = Math.max(0, Math.round(area.y));
  const width = Math.min(full.width, Math.round(area.x + area.width)) - left;
  const height = Math.min(full.height, Math.round(area.y + area.height)) - top;
  if (width <= least || height <= least) return undefined;
  return (await load())(png).extract({ left, top, width, height }).png().toBuffer();
}

/** As wide as said, with the height in proportion. */
export async function resizePng(png: Uint8Array, width: number): Promise<Buffer> {
  return (await load())(png).resize({ width }).png({ quality: 70 }).toBuffer();
}

export async function pngSize(png: Uint8Array): Promise<{ width: number; height: number }> {
  const { width = 1, height = 1 } = await (await load())(png).metadata();
  return { width, height };
}

/** The colour of the first pixel. */
export async function firstPixel(png: Uint8Array): Promise<{ r: number; g: number; b: number; a: number }> {
  const sharp = await load();
  const { data } = await sharp(png)
    .extract({ left: 0, top: 0, width: 1, height: 1 })
    .ensureAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  const [r = 0, g = 0, b = 0, a = 255] = data;
  return { r, g, b, a };
}
