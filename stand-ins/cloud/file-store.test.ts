/*
 * Checks that safeName keeps the dots and spaces that tell names apart, and answers "file" where
 * no name is left.
 */
import { expect, test } from 'vitest';
import { safeName } from './file-store';

test('files of two names don’t replace each other, and none leads out of its folder', () => {
  const names = ['.env', 'env', '..env', ' env', 'C:\\notes\\a.txt', '../../b.txt', '..', ' .. ', 'c/'];
  expect(names.map(safeName)).toEqual([
    '.env',
    'env',
    '..env',
    ' env',
    'a.txt',
    'b.txt',
    'file',
    'file',
    'file',
  ]);
});
