import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { writeWholeFileSync } from './whole-file';

const folder = mkdtempSync(join(tmpdir(), 'whole-file-'));
afterEach(() => rmSync(folder, { recursive: true }));

test('what somebody else wrote since a file was read stays, and nothing lies beside it', () => {
  const file = join(folder, 'page.html');
  writeFileSync(file, 'Bread');
  const read = readFileSync(file);
  expect(writeWholeFileSync(file, 'Fresh bread', { inPlaceOf: read })).toBe(true);
  expect(writeWholeFileSync(file, 'Old bread', { inPlaceOf: read })).toBe(false);
  expect([readFileSync(file, 'utf8'), readdirSync(folder)]).toEqual(['Fresh bread', ['page.html']]);
});
