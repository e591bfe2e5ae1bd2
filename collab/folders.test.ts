import { chmodSync, mkdirSync, mkdtempSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { setPageChannels } from '@/system/page-channels';
import { onPlatform } from '@/test/on-platform';

const home = mkdtempSync(join(tmpdir(), 'brimlet-folders-'));
process.env.HOME = home;
/** The system lets nobody watch more folders than this. */
const watches = { most: Number.POSITIVE_INFINITY, held: 0, tell: (..._: unknown[]) => {} };
vi.mock('node:fs', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs')>();
  const watch = (path: string, ...given: [() => void]) => {
    if (watches.held >= watches.most) throw Object.assign(new Error('ENOSPC'), { code: 'ENOSPC' });
    const watcher = fs.watch(path, ...given);
    watches.held++;
    watches.tell = given.at(-1)!;
    return watcher.once('close', () => watches.held--);
  };
  return { ...fs, watch };
});
vi.mock('@/desktop/runtime', () => ({ app: { getPath: () => join(process.env.HOME!, 'data') } }));

const { listDirectory, listDirectoryShallow } = await import('./folder-listing');
const { searchInDirectory } = await import('./folder-search');
const { stopWatching, watchDirectory } = await import('./folder-watch');

function folderOf(name: string, files: Record<string, string>): string {
  const folder = join(home, 'brimlet', name);
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
  return folder;
}

test('lists folders first, heavy ones closed, and follows no link round in circles or out', async () => {
  const folder = folderOf('tree', { 'b/x': '1', 'A/y': '', c: '12', B: '', 'dist/app.js': '' });
  symlinkSync(folder, join(folder, 'b/again'));
  symlinkSync(home, join(folder, 'home'));
  symlinkSync(join(folder, 'gone'), join(folder, 'broken'));
  const all = await listDirectory(folder);
  expect(all.map(({ relativePath, size }) => `${relativePath} ${size}`)).toEqual([
    'A null',
    'A/y 0',
    'b null',
    'b/again null',
    'b/x 1',
    'dist null',
    'home null',
    'B 0',
    'broken null',
    'c 2',
  ]);
  expect(all.filter(({ isDirectory }) => isDirectory)).toHaveLength(5);
  expect(await listDirectoryShallow(join(folder, 'dist'))).toEqual([
    { relativePath: 'app.js', name: 'app.js', isDirectory: false, size: 0 },
  ]);
  await expect(listDirectoryShallow(join(folder, 'home'))).rejects.toThrow('Access denied');
});

test('finds text by line, literally or by pattern', async () => {
  const folder = folderOf('search', {
    'a.md': 'axb\n  A.b and a.b  \n',
    'b.txt': 'a.b',
    'c.bin': 'a.b\0',
    'node_modules/d.md': 'a.b',
    'e.log': 'a'.repeat(40),
  });
  const find = async (query: string, options = {}) => {
    const { results, ...rest } = await searchInDirectory(folder, query, options);
    const hits = results.map(
      ({ relativePath, line, column, text }) => `${relativePath}:${line}:${column}:${text}`,
    );
    return { hits: hits.sort(), ...rest };
  };
  expect(await find(' a.b ')).toMatchObject({
    hits: ['a.md:2:3:  A.b and a.b', 'b.txt:1:1:a.b'],
    scanned: 3,
  });
  expect((await find('a.b', { caseSensitive: true, include: '*.md, log' })).hits).toEqual([
    'a.md:2:11:  A.b and a.b',
  ]);
  expect((await find('^a.b$', { regex: true })).hits).toEqual(['a.md:1:1:axb', 'b.txt:1:1:a.b']);
  expect(await find('  ')).toEqual({ hits: [], truncated: false, scanned: 0 });
  expect((await find('(', { regex: true })).error).toMatch(/\(/);
  // A pattern that would take years must not stop the app.
  expect((await find('(a+)+b$', { regex: true, include: 'log' })).error).toMatch('too long');

  writeFileSync(join(folder, 'old.csv'), 'Name;Ort\nMüller;Köln', 'latin1');
  expect((await find('köln')).hits).toEqual(['old.csv:2:8:Müller;Köln']);

  writeFileSync(join(folder, 'many.txt'), 'word\n'.repeat(600));
  expect(await find('word')).toMatchObject({ truncated: true, hits: { length: 500 } });
});

test('tells a burst of changes as one, and none of heavy folders', async () => {
  const folder = folderOf('watched', { 'a.txt': '', '.git/index': '' });
  const told: unknown[] = [];
  setPageChannels({
    handle: () => () => {},
    broadcast: (...push) => told.push(push),
    sendTo: () => {},
  });
  const changed = (name: string, size?: number) => ({
    path: '',
    names: [name],
    entries: size === undefined ? [] : [{ name, relativePath: name, isDirectory: false, size }],
  });
  expect(await watchDirectory(folder)).toEqual({ success: true });
  await sleep(200);
  for (let index = 0; index < 10; index++) writeFileSync(join(folder, 'a.txt'), String(index));
  await expect
    .poll(() => told)
    .toEqual([
      [
        'collab:fileChanged',
        { folder, eventType: 'change', fileName: 'a.txt', folders: [changed('a.txt', 1)] },
      ],
    ]);
  writeFileSync(join(folder, '.git/index'), 'x');
  await sleep(500);
  expect(told).toHaveLength(1);
  rmSync(join(folder, 'a.txt'));
  await expect.poll(() => told.at(-1)).toMatchObject(['collab:fileChanged', { folders: [changed('a.txt')] }]);
  mkdirSync(join(folder, 'new/deep'), { recursive: true });
  await expect.poll(() => told).toHaveLength(3);
  expect(told.at(-1)).toMatchObject([
    'collab:fileChanged',
    { folders: [{ path: '' }, { path: 'new', entries: null }] },
  ]);
  writeFileSync(join(folder, 'new/deep/b.txt'), '');
  await expect.poll(() => JSON.stringify(told.at(-1))).toContain('new/deep/b.txt');
  expect([stopWatching(), stopWatching()]).toEqual([true, false]);
  await expect(watchDirectory(home)).rejects.toThrow('Access denied');
  setPageChannels(undefined);
});

test.each([
  ['deleted', (folder: string) => rmSync(folder, { recursive: true })],
  ['moved away', (folder: string) => renameSync(folder, `${folder}-old`)],
])('a watched folder that is %s isn’t taken for an empty one', async (_, remove) => {
  const folder = folderOf('going', { 'a.txt': '' });
  const broadcast = vi.fn();
  setPageChannels({ handle: () => () => {}, broadcast, sendTo: () => {} });
  await watchDirectory(folder);
  remove(folder);
  const all = { folders: [expect.objectContaining({ path: '', entries: null })] };
  await expect.poll(() => broadcast.mock.lastCall?.[1]).toEqual(expect.objectContaining(all));
  stopWatching();
  setPageChannels(undefined);
});

test('where Windows loses count of what changes, all that is open is read again', async () => {
  const folder = folderOf('burst', { 'a.txt': '' });
  const broadcast = vi.fn();
  setPageChannels({ handle: () => () => {}, broadcast, sendTo: () => {} });
  await onPlatform('win32', () => watchDirectory(folder));
  watches.tell('change', null);
  const all = { folders: [expect.objectContaining({ path: '', entries: null })] };
  await expect
    .poll(() => broadcast.mock.lastCall)
    .toEqual(['collab:fileChanged', expect.objectContaining(all)]);
  stopWatching();
  setPageChannels(undefined);
});

test('a closed folder below is passed over; what can’t all be watched gives back every watch', async () => {
  const folder = folderOf('shop', { 'src/a.txt': '', 'pgdata/base': '', 'z/deep/b.txt': '' });
  const told: unknown[][] = [];
  setPageChannels({
    handle: () => () => {},
    broadcast: (...push) => told.push(push),
    sendTo: () => {},
  });
  for (const above of [dirname(home), home]) chmodSync(above, 0o755);
  chmodSync(join(folder, 'pgdata'), 0o700);
  // Whoever runs everything as root is kept out of nothing.
  if (process.getuid?.() === 0) process.seteuid?.(65_534);
  const outcome = await watchDirectory(folder).finally(
    () => process.getuid?.() === 0 && process.seteuid?.(0),
  );
  expect(outcome).toEqual({ success: true });
  writeFileSync(join(folder, 'z/deep/b.txt'), 'x');
  writeFileSync(join(folder, 'src/a.txt'), 'x');
  await expect.poll(() => told[0]?.[1]).toMatchObject({ folders: [{ path: 'z/deep' }, { path: 'src' }] });

  // A new folder is one too many.
  watches.most = watches.held;
  mkdirSync(join(folder, 'more'));
  await expect.poll(() => told).toContainEqual(['collab:watchEnded', { folder }]);
  await expect.poll(() => watches.held).toBe(0);
  watches.most = 6;
  const large = folderOf('large', Object.fromEntries([1, 2, 3, 4, 5, 6].map((name) => [`${name}/x`, ''])));
  const [, outcomeOfTheNext] = await Promise.all([watchDirectory(large), watchDirectory(folder)]);
  expect(outcomeOfTheNext, 'the one that was left takes nothing from it').toEqual({ success: true });
  stopWatching();
  watches.most = 3;
  expect(await watchDirectory(folder)).toEqual({ success: false, error: 'ENOSPC' });
  await expect.poll(() => watches.held).toBe(0);
  setPageChannels(undefined);
});
