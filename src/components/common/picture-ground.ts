import type { SyntheticEvent } from 'react';
import { mimeTypeOf } from '@/common/files/mime-types.pure';

/** So much of a picture tells what it needs. */
const SIDE = 64;

/** Lays under a picture that has loaded what it can be seen on. */
export function layGround({ currentTarget: picture }: SyntheticEvent<HTMLImageElement>): void {
  picture.style.background = groundUnder(picture);
}

/** These have no gaps, and looking at a large one would take a while. */
const isPhotograph = (address: string) =>
  address.startsWith('data:')
    ? address.startsWith('data:image/jpeg')
    : mimeTypeOf(URL.parse(address)?.pathname ?? '') === 'image/jpeg';

function groundUnder(picture: HTMLImageElement): string {
  if (isPhotograph(picture.src)) return 'none';
  const canvas = document.createElement('canvas');
  canvas.width = SIDE;
  canvas.height = SIDE;
  const paper = canvas.getContext('2d');
  try {
    paper!.drawImage(picture, 0, 0, SIDE, SIDE);
    return groundFor(paper!.getImageData(0, 0, SIDE, SIDE).data);
  } catch {
    // Other sites show their pictures here and don't let them be read.
    return 'white';
  }
}

/**
 * Drawings are made for paper: without a ground of their own, dark letters lie on what is behind them. White ones, such as a
 * logo for dark pages, need a dark one, and what covers all of its place none: it would only get bands beside it.
 */
export function groundFor(pixels: Uint8ClampedArray): string {
  let [isWhole, hasDark, hasPale] = [true, false, false];
  for (let at = 0; at < pixels.length; at += 4) {
    const [red, green, blue, cover] = pixels.subarray(at, at + 4) as unknown as [
      number,
      number,
      number,
      number,
    ];
    isWhole &&= cover === 255;
    // A faint edge has no colour of its own.
    if (cover < 32) continue;
    hasDark ||= Math.max(red, green, blue) < 128;
    hasPale ||= Math.min(red, green, blue) > 200;
  }
  if (isWhole) return 'none';
  return hasPale && !hasDark ? '#333' : 'white';
}
