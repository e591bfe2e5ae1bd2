import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { onPlatform } from '@/test/on-platform';
import { writeWholeFile, writeWholeFileSync } from './whole-file';

vi.mock('node:fs/promises', async (load) => {
  const real = await load<typeof import('node:fs/promises')>();
  return { ...real, rename: vi.fn(real.rename) };
});

const folder = mkdtempSync(join(tmpdir(), 'whole-file-'));
afterAll(() => rmSync(folder, { recursive: true }));

test('what somebody else wrote since a file was read stays, and nothing lies beside it', () => {
  const file = join(folder, 'page.html');
  writeFileSync(file, 'Bread');
  const read = readFileSync(file);
  expect(writeWholeFileSync(file, 'Fresh bread', { inPlaceOf: read })).toBe(true);
  expect(writeWholeFileSync(file, 'Old bread', { inPlaceOf: read })).toBe(false);
  expect([readFileSync(file, 'utf8'), readdirSync(folder)]).toEqual(['Fresh bread', ['page.html']]);
});

test('on Windows a file is replaced once a virus scanner or a reader lets go of it', async () => {
  const file = join(folder, 'settings.json');
  writeFileSync(file, 'old');
  const isOpen = () => Promise.reject(Object.assign(new Error('EPERM'), { code: 'EPERM' }));
  vi.mocked(rename).mockImplementationOnce(isOpen);
  await expect(writeWholeFile(file, 'new')).rejects.toThrow('EPERM');
  vi.mocked(rename).mockImplementationOnce(isOpen).mockImplementationOnce(isOpen);
  await onPlatform('win32', () => writeWholeFile(file, 'new'));
  expect(readFileSync(file, 'utf8')).toBe('new');
});
