/*
 * Gives `groundFor` one row of dots per case, with the row's length as its width, so only the dots
 * to the left and right can be clear neighbours.
 */
import { expect, test } from 'vitest';
import { groundFor } from './picture-ground';

const CLEAR = [0, 0, 0, 0];
const WHITE = [255, 255, 255, 255];
/**
 * Cover 128 is under 223, so such a dot needs a ground even without a clear neighbour.
 */
const HALF = [255, 255, 255, 128];
const INK = [34, 34, 34, 255];
const RED = [220, 30, 30, 255];

test.each([
  ['a photograph', [WHITE, INK], 'none'],
  ['dark letters', [CLEAR, INK], 'white'],
  ['pale boxes with dark lines between them', [CLEAR, WHITE, INK], 'white'],
  ['a white logo with a red dot', [CLEAR, WHITE, RED], '#333'],
  ['red letters', [CLEAR, RED], 'white'],
  ['fine white lines that have run together', [HALF, HALF, HALF], '#333'],
  ['a red die with a white dot', [CLEAR, RED, WHITE, RED, CLEAR], 'white'],
])('%s can be seen on its ground', (_, dots, ground) => {
  expect(groundFor(new Uint8ClampedArray(dots.flat()), dots.length)).toBe(ground);
});
