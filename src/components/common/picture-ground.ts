import type { SyntheticEvent } from 'react';
import { mimeTypeOf } from '@/common/files/mime-types.pure';

/** So much of a picture tells what it needs. In a smaller one the thin lines and letters of a drawing would fade away. */
const SIDE = 256;

/** Lays under a picture that has loaded what it can be seen on. */
export async function layGround({
  currentTarget: picture,
}: Pick<SyntheticEvent<HTMLImageElement>, 'currentTarget'>): Promise<void> {
  const { src, style } = picture;
  const ground = isPhotograph(src) ? 'none' : await groundUnder(picture);
  if (picture.src === src) style.background = ground;
}

/** These have no gaps. */
const isPhotograph = (address: string) =>
  address.startsWith('data:')
    ? address.startsWith('data:image/jpeg')
    : mimeTypeOf(URL.parse(address)?.pathname ?? '') === 'image/jpeg';

/** Somebody may put forty photos into a message at once: the browser makes them small beside the page. */
async function inSmall({ src }: HTMLImageElement): Promise<ImageBitmap> {
  const reply = await fetch(src, { referrerPolicy: 'no-referrer' });
  return createImageBitmap(await reply.blob(), { resizeWidth: SIDE, resizeHeight: SIDE });
}

/** A drawing made of lines can only be read as it is shown, and one of the cloud, such as a logo, by whoever asks for that. */
async function asShown({ src }: HTMLImageElement): Promise<HTMLImageElement> {
  const copy = new Image();
  copy.crossOrigin = 'anonymous';
  copy.referrerPolicy = 'no-referrer';
  copy.src = src;
  await copy.decode();
  return copy;
}

async function groundUnder(picture: HTMLImageElement): Promise<string> {
  const canvas = document.createElement('canvas');
  canvas.width = SIDE;
  canvas.height = SIDE;
  const paper = canvas.getContext('2d');
  try {
    const read = await inSmall(picture).catch(() => asShown(picture));
    paper!.drawImage(read, 0, 0, SIDE, SIDE);
    return groundFor(paper!.getImageData(0, 0, SIDE, SIDE).data, SIDE);
  } catch {
    // Other sites show their pictures here and don't let them be read.
    return 'white';
  }
}

/** Less than this is a faint edge, which has no colour of its own. */
const FAINT = 32;

/**
 * Drawings are made for paper: without a ground of their own, dark letters lie on what is behind them. White ones, such as a
 * logo for dark pages, need a dark one, and what covers all of its place none: it would only get bands beside it. White that
 * lies inside of something else, such as the dots of a die, is seen on any ground. Fine white lines are see-through themselves
 * by now, with no gaps left between them.
 */
export function groundFor(pixels: Uint8ClampedArray, width: number): string {
  const isClear = (at: number) => pixels[at + 3]! < FAINT;
  const needsGround = (at: number) =>
    pixels[at + 3]! < 255 - FAINT || [at - 4, at + 4, at - 4 * width, at + 4 * width].some(isClear);
  let [isWhole, hasDark, hasPale] = [true, false, false];
  for (let at = 0; at < pixels.length; at += 4) {
    const [red, green, blue, cover] = [pixels[at]!, pixels[at + 1]!, pixels[at + 2]!, pixels[at + 3]!];
    isWhole &&= cover === 255;
    if (cover < FAINT) continue;
    hasDark ||= Math.max(red, green, blue) < 128;
    hasPale ||= Math.min(red, green, blue) > 200 && needsGround(at);
  }
  if (isWhole) return 'none';
  return hasPale && !hasDark ? '#333' : 'white';
}
