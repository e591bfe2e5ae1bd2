/*
 * Pins the size labels of two lists side by side, and the clock of a player.
 */
import { expect, it } from 'vitest';
import { formatArtifactSize, formatFileSize } from './byte-size.pure';
import { formatMediaTime } from './duration.pure';

it('tells sizes as each list does', () => {
  const sizes = [undefined, 0, 1023, 1536, 1_048_575, 1_048_576, 5 * 1024 ** 3];
  // The unit is chosen before rounding: one byte short of a megabyte is still "1024.0 KB".
  expect(sizes.map(formatFileSize)).toEqual(['', '0 B', '1023 B', '1.5 KB', '1024.0 KB', '1.0 MB', '5.0 GB']);
  // Here zero is as empty as an unknown size, and 5 GB stays in megabytes.
  expect(sizes.map(formatArtifactSize)).toEqual([
    '',
    '',
    '1023 B',
    '1.50 KB',
    '1024.00 KB',
    '1.00 MB',
    '5120.00 MB',
  ]);
});

it('tells where a player stands, also before it knows how long it plays', () => {
  const times = { 0: '0:00', 59.9: '0:59', 65: '1:05', 3600: '1:00:00', 3725.9: '1:02:05', Infinity: '0:00' };
  expect(Object.keys(times).map((seconds) => formatMediaTime(Number(seconds)))).toEqual(Object.values(times));
});
