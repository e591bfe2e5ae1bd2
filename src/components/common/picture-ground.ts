import type { SyntheticEvent } from 'react';
import { mimeTypeOf } from '@/common/files/mime-types.pure';

/** So much of a picture tells what it needs. In a smaller one the thin lines and letters of a drawing would fade away. */
const SIDE = 256;

/** Lays under a picture that has loaded what it can be seen on. */
export function layGround({ currentTarget: picture }: SyntheticEvent<HTMLImageElement>): void {
  const isLarge = picture.naturalWidth * picture.naturalHeight > MOST_PIXELS;
  if (isLarge && !isPhotograph(picture.src)) return void layGroundUnderLarge(picture);
  const ground = isPhotograph(picture.src) ? 'none' : groundUnder(picture);
  picture.style.background = ground ?? 'white';
  if (ground) return;
  // Pictures of the cloud, such as a logo, can be read by whoever asks for that; those of other sites often can't.
  const copy = new Image();
  copy.crossOrigin = 'anonymous';
  copy.referrerPolicy = 'no-referrer';
  copy.onload = () => {
    if (copy.src === picture.src) picture.style.background = groundUnder(copy) ?? 'white';
  };
  copy.src = picture.src;
}

/** Looking at a larger one holds up the page, and somebody may put forty photos into a message at once. */
const MOST_PIXELS = 2_000_000;

/** The browser makes it small beside the page. */
async function layGroundUnderLarge(picture: HTMLImageElement): Promise<void> {
  const { src } = picture;
  const read = async () => {
    const reply = await fetch(src, { referrerPolicy: 'no-referrer' });
    return createImageBitmap(await reply.blob(), { resizeWidth: SIDE, resizeHeight: SIDE });
  };
  // A drawing made of lines can't be read so, and is small as it is.
  const ground = groundUnder(await read().catch(() => picture));
  if (picture.src === src) picture.style.background = ground ?? 'white';
}

/** These have no gaps. */
const isPhotograph = (address: string) =>
  address.startsWith('data:')
    ? address.startsWith('data:image/jpeg')
    : mimeTypeOf(URL.parse(address)?.pathname ?? '') === 'image/jpeg';

/** Undefined where the picture can't be read. */
function groundUnder(picture: HTMLImageElement | ImageBitmap): string | undefined {
  const canvas = document.createElement('canvas');
  canvas.width = SIDE;
  canvas.height = SIDE;
  const paper = canvas.getContext('2d');
  try {
    paper!.drawImage(picture, 0, 0, SIDE, SIDE);
    return groundFor(paper!.getImageData(0, 0, SIDE, SIDE).data);
  } catch {
    return undefined;
  }
}

/**
 * Drawings are made for paper: without a ground of their own, dark letters lie on what is behind them. White ones, such as a
 * logo for dark pages, need a dark one, and what covers all of its place none: it would only get bands beside it.
 */
export function groundFor(pixels: Uint8ClampedArray): string {
  let [isWhole, hasDark, hasPale] = [true, false, false];
  for (let at = 0; at < pixels.length; at += 4) {
    const [red, green, blue, cover] = [pixels[at]!, pixels[at + 1]!, pixels[at + 2]!, pixels[at + 3]!];
    isWhole &&= cover === 255;
    // A faint edge has no colour of its own.
    if (cover < 32) continue;
    hasDark ||= Math.max(red, green, blue) < 128;
    hasPale ||= Math.min(red, green, blue) > 200;
  }
  if (isWhole) return 'none';
  return hasPale && !hasDark ? '#333' : 'white';
}
