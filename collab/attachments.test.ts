/*
 * Checks how pasted and named files become attachments, and how the leave to read them is kept,
 * against real files in a temporary folder that stands in for the app's data folder. Each test
 * loads the modules anew, so nothing granted in memory carries over, while the files on disk are
 * shared by all tests.
 */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';

const userData = mkdtempSync(join(tmpdir(), 'brimlet-attachments-'));
// The path is looked up only when getPath is called, since vitest moves this mock above the
// constant it uses.
vi.mock('@/desktop/runtime', () => ({ app: { getPath: () => userData } }));

const grantsFile = join(userData, 'read-granted-files.json');
beforeEach(() => vi.resetModules());
/**
 * Imported inside the tests, because only an import after the reset gives a new copy.
 */
const attachments = () => import('./attachments');
const grants = () => import('./read-grants');

// Index 2 and time 5 end up as "-5-2". In the backslash case the separators go first, which leaves
// "....windowsevil.dll"; then the leading dots are cut from the stem.
test.each([
  ['../../.ssh/authorized_keys', 'authorized_keys-5-2.png'],
  ['..\\..\\windows\\evil.dll', 'windowsevil-5-2.dll'],
  ['foo/../../bar.png', 'bar-5-2.png'],
  ['diagram.webp', 'diagram-5-2.webp'],
  ['.png', 'pasted-5-2.png'],
  ['', 'pasted-5-2.png'],
  ['..', 'pasted-5-2.'],
])('a pasted file called %j is saved as %s', async (suggested, name) => {
  expect((await attachments()).safePastedName(suggested, 2, 5)).toBe(name);
});

test('saves pasted bytes and shows pictures, and takes nothing that only looks like bytes', async () => {
  const { saveAttachmentBytes } = await attachments();
  const bytes = new Uint8Array([1, 2, 3]);
  const saved = await saveAttachmentBytes(
    [{ name: 'a.png', bytes }, { name: 'a.png', bytes }, { bytes: { length: 3 } }, { bytes: 'x' }, null],
    userData,
  );
  // Both have the same name and time, so only the index keeps the second from overwriting the
  // first.
  expect(new Set(saved.map(({ path }) => path)).size).toBe(2);
  // As long as the system lets names be, before anything is put to it.
  const [long] = await saveAttachmentBytes([{ name: `${'報'.repeat(83)}.pdf`, bytes }], userData);
  // The name is 83 × 3 + 4 = 253 bytes long in UTF-8. Time and index add 16 more, beyond the usual
  // limit of 255, so the stem must have been shortened.
  expect(long?.name).toMatch(/^報+-\d+-0\.pdf$/);
  expect(saved[0]!.dataUrl).toBe('data:image/png;base64,AQID');
  expect([...readFileSync(saved[0]!.path)]).toEqual([1, 2, 3]);
});

test('a file that is missing or no picture is attached without a preview', async () => {
  const { attachExistingPaths } = await attachments();
  const text = join(userData, 'notes.txt');
  writeFileSync(text, 'hi');
  // Blank text and the number are dropped, while a missing file keeps its place in the list.
  expect(await attachExistingPaths(['/nope/missing.png', '  ', 4, text])).toEqual([
    { path: '/nope/missing.png', name: 'missing.png', dataUrl: null },
    { path: text, name: 'notes.txt', dataUrl: null },
  ]);
});

test('a page sees a picture only once somebody handed it over', async () => {
  const { attachExistingPaths } = await attachments();
  const { grantFileForRead, isGrantedForRead } = await grants();
  const picture = join(userData, 'private.png');
  writeFileSync(picture, 'x');
  expect(await attachExistingPaths([picture])).toMatchObject([{ dataUrl: null }]);
  // Naming a path must not grant it, or asking a second time would reveal the picture.
  expect(isGrantedForRead(picture)).toBe(false);
  grantFileForRead(picture);
  expect(await attachExistingPaths([picture])).toMatchObject([{ dataUrl: 'data:image/png;base64,eA==' }]);
});

test('remembers the thousand latest grants over a restart', async () => {
  // Written before the first import, so that the module finds it whenever it reads.
  writeFileSync(grantsFile, JSON.stringify(['/old', 7, '/kept']));
  const { grantFileForRead } = await grants();
  grantFileForRead('/kept');
  // With "/old" and "/kept" that makes 1001 paths, one too many, so the oldest goes.
  for (let i = 0; i < 999; i++) grantFileForRead(`/f${i}`);

  // Acts as the restart: the new copy knows only what the file holds.
  vi.resetModules();
  const { isGrantedForRead } = await grants();
  expect(isGrantedForRead('/kept')).toBe(true);
  expect(isGrantedForRead('/old')).toBe(false);
  expect(JSON.parse(readFileSync(grantsFile, 'utf8'))).toHaveLength(1000);
});
