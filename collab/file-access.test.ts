/*
 * Tries the pages' file access on a real temporary home folder: which paths are refused, how
 * granted and chosen folders open up, and what happens to text, encodings and names. Only the
 * desktop runtime is replaced, by a stub whose dialog records its question and gives a preset
 * answer. Each test imports the modules afresh, because approvals live in their memory. The folder
 * on disk is not reset, so what one test leaves behind is there for the next.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { onPlatform } from '@/test/on-platform';

/** A home folder with an app, and beside it what no page was given. */
const home = mkdtempSync(join(tmpdir(), 'brimlet-files-'));
const app = join(home, 'brimlet/org/app');
const secret = join(home, 'secret.txt');
mkdirSync(app, { recursive: true });
mkdirSync(join(home, 'work'));
writeFileSync(secret, 'secret');
// Set before the modules under test are first imported; the stub's `getPath` reads it as well.
process.env.HOME = home;

/**
 * Vitest moves `vi.mock` above the imports, so what its factory uses has to be hoisted too. The
 * answer 1 counts as a no in the approval test.
 */
const box = vi.hoisted(() => ({ asked: [] as string[], response: 1 }));
vi.mock('@/desktop/runtime', () => ({
  app: { getPath: () => join(process.env.HOME!, 'data') },
  BrowserWindow: { getFocusedWindow: () => null },
  dialog: {
    showMessageBox: async ({ detail }: { detail: string }) => {
      box.asked.push(detail);
      return { response: box.response };
    },
  },
}));

/**
 * Imported inside the tests, since a top-level import would keep one instance despite the reset.
 * Within one test both functions see the same module state.
 */
const files = () => import('./file-access');
const roots = () => import('./access-roots');
beforeEach(() => {
  vi.resetModules();
  box.asked.length = 0;
});

test('pages stay in the app folders, whatever dots and links say', async () => {
  const { readFileText, readAsDataUrl, writeFileText, createFile, deleteEntry, renameEntry } = await files();
  const link = join(app, 'link');
  const linkedFolder = join(app, 'out');
  symlinkSync(secret, link);
  symlinkSync(home, linkedFolder);
  mkdirSync(join(home, 'brimlet-old'));

  // `brimlet-old` begins with the letters of the app folder's parent `brimlet`, so comparing paths
  // as mere strings would let it through.
  for (const path of [secret, home, '/', join(home, 'brimlet-old'), link, join(linkedFolder, 'secret.txt')]) {
    // The message quotes the path that was asked for; for a link that is the link itself, not its
    // target.
    await expect(readFileText(path)).rejects.toThrow(
      `Access denied: path "${path}" is not under an approved`,
    );
  }
  // Three steps up from `brimlet/org/app` end in the home folder. The message has the dots
  // resolved, or it wouldn't contain the path of the secret.
  await expect(readFileText(`${app}/../../../secret.txt`)).rejects.toThrow(secret);
  await expect(readAsDataUrl(link)).rejects.toThrow('Access denied');
  await expect(writeFileText(link, 'mine')).rejects.toThrow('Access denied');
  await expect(createFile(join(linkedFolder, 'new.txt'))).rejects.toThrow('Access denied');
  await expect(deleteEntry(join(linkedFolder, 'secret.txt'))).rejects.toThrow('Access denied');
  // The folder above the apps is refused as well, or one call could remove all of them.
  await expect(deleteEntry(join(home, 'brimlet'))).rejects.toThrow('Access denied');

  const note = join(app, 'docs/note.txt');
  await writeFileText(note, 'hi');
  await expect(renameEntry(note, join(home, 'note.txt'))).rejects.toThrow('Access denied');
  // Both ends of a rename are checked before anything moves, so the note is still in its old
  // place.
  expect(await readFileText(note)).toBe('hi');
  // An agent may have made a file of that name a moment ago.
  const theirs = join(app, 'docs/theirs.txt');
  writeFileSync(theirs, 'theirs');
  expect(await renameEntry(note, theirs)).toEqual({ success: false, error: 'File already exists' });
  expect(await readFileText(theirs)).toBe('theirs');
  // Where case doesn't count, the new spelling finds the file itself. Equal device and inode
  // numbers, and names that differ only in case, tell it from a stranger.
  expect(await renameEntry(theirs, join(app, 'docs/Theirs.txt'))).toEqual({ success: true });
  // What can't be is refused for that, and for nothing else.
  await expect(createFile(join(app, 'docs/Theirs.txt/x.md'))).rejects.toThrow('ENOTDIR');
  // Common file systems allow about 255 characters in a name. The path check has to pass their
  // error on instead of calling it a denial.
  await expect(createFile(join(app, 'x'.repeat(300)))).rejects.toThrow('ENAMETOOLONG');
  const beyond = join(app, 'beyond');
  // The target lies below a plain file, so it can't be resolved. The link still points outside and
  // must be refused.
  symlinkSync(join(secret, 'x'), beyond);
  await expect(writeFileText(beyond, 'mine')).rejects.toThrow('Access denied');
  const docs = join(app, 'docs');
  expect(await renameEntry(docs, join(docs, 'old/docs'))).toMatchObject({
    error: expect.stringMatching(/^docs can’t be put into itself/),
  });
  // The refusal comes before `mkdir`, so no half-made `old` is left in the folder.
  expect(existsSync(join(docs, 'old'))).toBe(false);

  // A link goes, what it leads to stays.
  await deleteEntry(link);
  // Deleting judges the link where it stands, while reading and writing judge the place it leads
  // to.
  await deleteEntry(linkedFolder);
  expect([existsSync(link), existsSync(linkedFolder), readFileSync(secret, 'utf8')]).toEqual([
    false,
    false,
    'secret',
  ]);
});

test('a granted file can be shown, and nothing else done with it or beside it', async () => {
  const { readAsDataUrl, readFileText, writeFileText, deleteEntry } = await files();
  const picture = join(home, 'Photo.JPG');
  writeFileSync(picture, 'x');
  (await import('./read-grants')).grantFileForRead(picture);
  expect(await readAsDataUrl(picture)).toBe('data:image/jpeg;base64,eA==');
  // A limit of 9 is cut to the file's single byte. Zero is a real limit and gives no bytes; only a
  // missing one means the whole file.
  expect([await readAsDataUrl(picture, 9), await readAsDataUrl(picture, 0)]).toEqual([
    'data:image/jpeg;base64,eA==',
    'data:image/jpeg;base64,',
  ]);
  for (const refused of [
    readFileText(picture),
    writeFileText(picture, ''),
    deleteEntry(picture),
    readAsDataUrl(secret),
  ]) {
    await expect(refused).rejects.toThrow('Access denied');
  }
});

test('another folder opens up when its owner chose it or says yes, and is known after a restart', async () => {
  const work = join(home, 'work');
  let { approveDirectory, rememberChosenFolder, validatePath, forgetApprovedRoots } = await roots();
  expect(await approveDirectory(secret)).toEqual({ success: false, error: 'Path is not a directory' });
  expect(await approveDirectory(join(home, 'gone'))).toEqual({
    success: false,
    error: `There is no ${join(home, 'gone')} on this computer any more.`,
  });
  // With `false` the folder is refused without a question, as the empty list shows.
  expect(await approveDirectory(work, false)).toMatchObject({ success: false });
  expect(box.asked).toEqual([]);
  expect(await approveDirectory(work)).toMatchObject({ success: false });
  expect(box.asked).toEqual([expect.stringContaining(work)]);
  await expect(validatePath(work)).rejects.toThrow('Access denied');

  rememberChosenFolder(work);
  expect(await approveDirectory(work)).toEqual({ success: true });
  // Neither `a` nor `b.txt` exists. A path that is yet to be created must pass, too.
  expect(await validatePath(join(work, 'a/b.txt'))).toBe(join(work, 'a/b.txt'));

  // Stands for a restart: memory is gone, and only what was stored can bring the approval back.
  vi.resetModules();
  ({ approveDirectory, validatePath, forgetApprovedRoots } = await roots());
  await expect(validatePath(work)).rejects.toThrow('Access denied');
  expect(await approveDirectory(work)).toEqual({ success: true });
  // This one is the question from before the choice; none was added since.
  expect(box.asked).toHaveLength(1);
  forgetApprovedRoots();
  await expect(validatePath(app)).rejects.toThrow('Access denied');
});

test.skipIf(process.platform === 'win32')('a pipe nobody writes to keeps no one waiting', async () => {
  const { readFileText, readAsDataUrl } = await files();
  const pipe = join(app, 'pipe');
  execFileSync('mkfifo', [pipe]);
  // `sizeOf` refuses the pipe before it is opened, for whole and partial reads alike. Opening it
  // would hang the test.
  await expect(readFileText(pipe)).rejects.toThrow('not a file that can be read');
  await expect(readAsDataUrl(pipe, 100)).rejects.toThrow('not a file that can be read');
});

test('reads text up to its limit, and creates files without replacing any', async () => {
  const { readFileText, createFile, writeBase64, writeFileText } = await files();
  const path = join(app, 'big.txt');
  writeFileSync(path, Buffer.alloc(10 * 1024 * 1024, 'a'));
  expect(await readFileText(path)).toHaveLength(10 * 1024 * 1024);
  // One byte more than 10 MB is refused, though it still rounds to 10.0MB in the message.
  writeFileSync(path, 'a', { flag: 'a' });
  await expect(readFileText(path)).rejects.toThrow('File too large (10.0MB). Maximum is 10MB.');
  // The limit counts bytes, not letters: `ä` takes two in UTF-8, so 26 M letters make 52 MB.
  expect(await writeFileText(join(app, 'huge'), 'ä'.repeat(26 * 1024 * 1024))).toEqual({
    success: false,
    error: 'Content too large (52.0MB). Maximum is 50MB.',
  });
  expect(existsSync(join(app, 'huge'))).toBe(false);
  await writeBase64(join(app, 'new/icon.bin'), 'AAEC');
  await expect(readFileText(join(app, 'new/icon.bin'))).rejects.toThrow('Cannot read binary file');
  // Without a zero byte, only the first five characters give this PDF away.
  writeFileSync(join(app, 'plain.pdf'), '%PDF-1.4\n1 0 obj');
  await expect(readFileText(join(app, 'plain.pdf'))).rejects.toThrow('Cannot read binary file');
  await expect(readFileText(join(app, 'none.txt'))).rejects.toThrow('There is no file');
  const old = join(app, 'old.csv');
  writeFileSync(old, 'Köln;2', 'latin1');
  expect(await readFileText(old)).toBe('Köln;2');
  // The program that wrote it reads it again, and no letter is lost.
  expect((await writeFileText(old, 'Köln;3 €')).success).toBe(true);
  // Byte 0x80 is the euro sign in Windows-1252, so the file kept its old encoding.
  expect(readFileSync(old, 'latin1')).toBe('Köln;3 \x80');
  // That encoding has no `Ł`, so the write is refused and the file stays as it was.
  expect((await writeFileText(old, 'Łódź;4')).success).toBe(false);
  expect(await readFileText(old)).toBe('Köln;3 €');
  // Both byte orders of UTF-16 must survive a rewrite, mark included. Their zero bytes don't make
  // them binary.
  for (const bytes of [Buffer.from('\ufeffKöln', 'utf16le'), Buffer.from('\ufeffKöln', 'utf16le').swap16()]) {
    writeFileSync(old, bytes);
    expect((await writeFileText(old, 'Łódź')).success).toBe(true);
    expect(await readFileText(old)).toBe('Łódź');
    expect(readFileSync(old).subarray(0, 2)).toEqual(bytes.subarray(0, 2));
  }
  // The `ö` rules out UTF-8, and the 9000 signs push byte 5 past the 8192 bytes that the binary
  // check looks at. Only the scan of the whole file before writing finds it.
  const installer = Buffer.from(`echo Köln\n${'#'.repeat(9000)}\n\x05\r`, 'latin1');
  writeFileSync(old, installer);
  expect((await writeFileText(old, 'echo Köln 2')).success).toBe(false);
  expect(readFileSync(old)).toEqual(installer);
  const marked = join(app, 'marked.csv');
  writeFileSync(marked, '\ufeffKöln;2');
  // Whoever writes at its beginning writes behind the mark.
  await writeFileText(marked, `Ort;Zahl\n${await readFileText(marked)}`);
  // Reading drops the mark and writing puts it back, so there is exactly one, at the front.
  expect(readFileSync(marked, 'utf8')).toBe('\ufeffOrt;Zahl\nKöln;2');
  expect(await createFile(join(app, 'empty.txt'))).toEqual({ success: true });
  for (const taken of [path, join(app, 'new')]) {
    expect(await createFile(taken, 'x')).toEqual({ success: false, error: 'File already exists' });
  }
});

test('on Windows a name that it would cut, or whose file nobody could open, is refused', async () => {
  const { createDirectory, createFile, renameEntry } = await files();
  await onPlatform('win32', async () => {
    await expect(createFile(join(app, 'Plan: May.md'), 'Bake')).rejects.toThrow('takes no “:” in a name');
    // `a.md` doesn't exist, yet the complaint is about the new name, because that is checked
    // first.
    await expect(renameEntry(join(app, 'a.md'), join(app, 'Why?.md'))).rejects.toThrow('takes no “?”');
    await expect(createDirectory(join(app, 'Acme Inc.'))).rejects.toThrow('no dot');
    // A dot at the front is fine; only one at the end is refused.
    expect(await createDirectory(join(app, '.github/Acme Inc'))).toEqual({ success: true });
  });
  // Succeeds only if the refused attempt above left no file of this name.
  expect(await createFile(join(app, 'Plan: May.md'), 'Bake')).toEqual({ success: true });
});
