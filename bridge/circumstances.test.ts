import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { circumstancesOf } from './circumstances';

const folder = mkdtempSync(join(tmpdir(), 'circumstances-'));
beforeAll(() => {
  mkdirSync(join(folder, 'Clients'));
  writeFileSync(join(folder, 'contract.txt'), 'signed');
  symlinkSync(join(folder, 'Clients'), join(folder, 'shortcut'));
});
afterAll(() => rmSync(folder, { recursive: true }));

test.each<[string, string, RegExp | undefined]>([
  ['deleteFile', 'Clients', /folder\. All that is in it/],
  ['deleteFile', 'Clients/', /folder\. All that is in it/],
  ['deleteFile', 'contract.txt', /for good/],
  // What it leads to stays.
  ['deleteFile', 'shortcut', /^It is deleted for good/],
  ['deleteFile', 'gone.txt', undefined],
  ['writeFile', 'contract.txt', /replaced for good/],
  ['writeFile', 'new.txt', undefined],
  ['readFile', 'contract.txt', undefined],
])('%s of %s: the owner reads what is lost', (method, name, note) => {
  const params = { path: `${folder}/${name}`, content: '' };
  const { notes, isFinal } = circumstancesOf({ capability: 'filesystem', method, params });
  expect(notes).toEqual(note ? [expect.stringMatching(note)] : []);
  expect(isFinal).toBe(note !== undefined);
});
