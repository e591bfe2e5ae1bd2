/*
 * Runs the file capabilities on real files and checks both what they return and what is on the
 * disk afterwards. Each test gets a fresh temporary folder that stands in for the user's home, so
 * "~" in a path leads there and nothing of the real home is touched. The environment has to be set
 * before a call, because the paths are resolved during it. Test files hold their own original name
 * as content, which shows later whether one was moved, kept or overwritten.
 */
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, sep } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { filesystem } from './filesystem';

let home: string;
beforeEach(() => {
  // On macOS the temporary folder lies behind a link, so its real path is taken for the
  // comparisons below.
  home = realpathSync(mkdtempSync(join(tmpdir(), 'capability-files-')));
  vi.stubEnv('HOME', home);
  // Windows finds the home folder by this variable, other systems by HOME.
  vi.stubEnv('USERPROFILE', home);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

/** Makes files in the home folder, with their folders. */
function files(...names: string[]) {
  for (const name of names) {
    const path = join(home, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, name);
  }
}

test('writes a file whole where it is named, and leaves links, modes and protected files as they are', async () => {
  const written = await filesystem.writeFile({ path: '~/new/deep/a.txt', content: 'abcé' });
  // Four characters but five bytes, as "é" takes two in UTF-8. The folders "new" and "deep" are
  // made on the way.
  expect(written).toEqual({ success: true, path: join(home, 'new/deep/a.txt'), bytesWritten: 5 });
  for (const path of ['~\\new/deep/a.txt', '%USERPROFILE%\\new/deep/a.txt']) {
    expect(await filesystem.readFile({ path })).toMatchObject({ content: 'abcé' });
  }

  // An unusual mode, so that a file replaced by a new one with default rights would show.
  chmodSync(join(home, 'new/deep/a.txt'), 0o750);
  symlinkSync(join(home, 'new/deep/a.txt'), join(home, 'link.txt'));
  await filesystem.writeFile({ path: '~/link.txt', content: 'two' });
  expect(lstatSync(join(home, 'link.txt')).isSymbolicLink()).toBe(true);
  expect(readFileSync(join(home, 'new/deep/a.txt'), 'utf8')).toBe('two');
  expect(statSync(join(home, 'new/deep/a.txt')).mode & 0o777).toBe(0o750);
  // Nothing else may be left in the folder, such as a half-written or temporary file.
  expect(readdirSync(join(home, 'new/deep'))).toEqual(['a.txt']);

  // A device exists but is no regular file, so the call is refused before anything is written.
  await expect(filesystem.writeFile({ path: '/dev/null', content: 'x' })).rejects.toThrow('/dev/null');
  await expect(filesystem.writeFile({ path: '~/b.txt' })).rejects.toThrow('content');
  // Policy judges texts only, so nothing else may become a path.
  await expect(filesystem.deleteFile({ path: [home] })).rejects.toThrow('path');
});

test('tells an agent what to do instead of reading a folder', async () => {
  await expect(filesystem.readFile({ path: '~' })).rejects.toThrow(
    `"${home}" is a directory, not a file. Use filesystem.listDirectory to see its contents.`,
  );
  files('a.bin');
  expect(await filesystem.readFile({ path: '~/a.bin', encoding: 'hex' })).toMatchObject({
    content: Buffer.from('a.bin').toString('hex'),
  });
  // An encoding that is named goes to Node as it is, and Node refuses one it doesn't know.
  await expect(filesystem.readFile({ path: '~/a.bin', encoding: 'klingon' })).rejects.toThrow('klingon');
});

test('reads a text as its owner does, whichever program wrote it', async () => {
  const read = async (bytes: Buffer, encoding?: string) => {
    writeFileSync(join(home, 'letter.txt'), bytes);
    return (await filesystem.readFile({ path: '~/letter.txt', encoding })).content;
  };
  // In Latin-1 "É" is the single byte C9, which is not valid UTF-8 in front of an "l", so the
  // encoding has to be recognised from the bytes.
  const old = Buffer.from('Éloïse, pièces', 'latin1');
  expect(await read(old)).toBe('Éloïse, pièces');
  // A named encoding switches that recognition off, and the accents turn into replacement
  // characters.
  expect(await read(old, 'utf-8')).toContain('\ufffd');
  // The byte order mark has to survive, or writing the text back would drop it from the file.
  expect(await read(Buffer.from('\ufeffDébit;Crédit'))).toBe('\ufeffDébit;Crédit');
});

test('deletes a folder with all in it, and of a link only the link', async () => {
  files('kept/a.txt', 'old/b/c.txt');
  // The third link lies inside a folder that is deleted with all its contents, which must not
  // reach through it into "kept".
  for (const link of ['one', 'two', 'old/b/three']) symlinkSync(join(home, 'kept'), join(home, link));
  // A link to a folder is listed as a file, because the entry is judged itself and not what it
  // leads to.
  expect(await filesystem.listDirectory({ path: '~' })).toMatchObject({
    items: expect.arrayContaining([
      { name: 'one', type: 'file', path: join(home, 'one') },
      { name: 'old', type: 'directory', path: join(home, 'old') },
    ]),
  });
  // With its slash at the end, "two/" would mean the folder behind the link, so the slash has to
  // go before the path is used.
  for (const path of ['~/one', `~/two${sep}`, '~/old']) await filesystem.deleteFile({ path });
  expect(readdirSync(home)).toEqual(['kept']);
  expect(existsSync(join(home, 'kept/a.txt'))).toBe(true);
  await expect(filesystem.deleteFile({ path: '~/one' })).rejects.toThrow('ENOENT');
});

test('finds names in a tree, folders ahead of what they hold, without following links', async () => {
  // As a Mac stores "my-réport".
  const accented = 'deep/er/my-re\u0301port.md';
  files('Reports/report.txt', 'Reports/x.txt', accented);
  // This link leads back to the home folder, so a search that followed it would meet the same
  // names again and again.
  symlinkSync(home, join(home, 'round-report'));
  // 0 counts as no limit given, and the default of 100 applies.
  const found = await filesystem.searchFiles({ path: '~', pattern: 'REP', maxResults: 0 });
  // The four are "Reports", the report in it, the accented file and the link. "REP" matches them
  // whatever their case or accents.
  expect(found).toEqual({
    results: expect.arrayContaining([accented, 'round-report'].map((name) => join(home, name))),
    count: 4,
  });
  expect(found.results.indexOf(join(home, 'Reports'))).toBe(
    found.results.indexOf(join(home, 'Reports/report.txt')) - 1,
  );
  // The limit may come as text, and without a pattern every name matches.
  expect(await filesystem.searchFiles({ path: '~', maxResults: '2' })).toMatchObject({ count: 2 });
});

test.each([
  ['type', ['pdf/Report.PDF', 'other/README', 'other/.profile', 'pdf/old (2).pdf']],
  ['date', ['2024-03/Report.PDF', '2024-03/README', '2024-03/.profile', '2024-03/old.pdf']],
  ['name', ['R/Report.PDF', 'R/README', 'Other/.profile', 'O/old.pdf']],
])('sorts the files of a folder by %s and overwrites none', async (strategy, expected) => {
  // "in/pdf/old.pdf" already has the name that sorting by type would give to "in/old.pdf", which
  // therefore becomes "old (2).pdf".
  files('in/Report.PDF', 'in/README', 'in/.profile', 'in/old.pdf', 'in/pdf/old.pdf');
  // Months count from 0, so 2 is March, and the folder is named "2024-03".
  const march = new Date(2024, 2, 5);
  for (const name of ['Report.PDF', 'README', '.profile', 'old.pdf']) {
    utimesSync(join(home, 'in', name), march, march);
  }
  const { organized, moved } = await filesystem.organizeFiles({ path: '~/in', strategy });
  // Four files are moved. The folder "pdf" is not a file and stays, and so does what it holds.
  expect(organized).toBe(4);
  // Both sides are sorted, since the order in which a folder is read is not fixed.
  expect(moved.map(({ to }) => to).sort()).toEqual(expected.map((name) => join(home, 'in', name)).sort());
  expect(readFileSync(join(home, 'in/pdf/old.pdf'), 'utf8')).toBe('in/pdf/old.pdf');
});

test('moves into folders that are made for it, but makes none for what is not there and replaces nothing', async () => {
  files('a.txt', 'new/bill.pdf', 'bill.pdf');
  await expect(filesystem.moveFile({ source: '~/new/bill.pdf', destination: '~/bill.pdf' })).rejects.toThrow(
    'There is already something at',
  );
  expect(readFileSync(join(home, 'bill.pdf'), 'utf8')).toBe('bill.pdf');
  await filesystem.moveFile({ source: '~/a.txt', destination: '~/x/y/b.txt' });
  expect(readFileSync(join(home, 'x/y/b.txt'), 'utf8')).toBe('a.txt');
  // "a.txt" was moved away just above. The source is looked up before folders are made, so the
  // failure leaves no empty "z" behind.
  await expect(filesystem.moveFile({ source: '~/a.txt', destination: '~/z/b.txt' })).rejects.toThrow(
    'ENOENT',
  );
  expect(existsSync(join(home, 'z'))).toBe(false);
});
