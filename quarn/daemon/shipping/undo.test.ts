import { execFileSync } from 'node:child_process';
import {
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { statfs } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';
import type { RestorePoint } from '@/common/apps/restore-point';
import { onPlatform } from '@/test/on-platform';
import { stageAll } from './own-files';
import { takeSpelling } from './spelling';
import { filesNow, recordTurn, replacedPictures } from './turn-record';
import {
  commitAll,
  differInData,
  keepPresent,
  lastRestorePoint,
  listPoint,
  listRestorePoints,
  listWaysBack,
  markRestorePoint,
  type UndoResult,
  undoTo,
} from './undo';

vi.mock('node:fs/promises', async (original) => {
  const fs = await original<typeof import('node:fs/promises')>();
  return { ...fs, statfs: vi.fn(fs.statfs) };
});

const root = mkdtempSync(join(tmpdir(), 'undo-'));
afterAll(() => rmSync(root, { recursive: true, force: true }));

function appFolder(name: string): string {
  const app = join(root, name);
  mkdirSync(app);
  writeFileSync(join(app, '.brimlet-app'), '{"appId":"a"}');
  writeFileSync(join(app, 'page.txt'), 'one');
  return app;
}

const nextSecond = () => sleep(1_000 - (Date.now() % 1_000));

const subjects = (app: string) =>
  execFileSync('git', ['log', '--format=%s'], { cwd: app, encoding: 'utf8' }).trim().split('\n');

test('where case doesn’t count, git calls a file as it is called now, and on the way back as it was', () =>
  onPlatform('darwin', async () => {
    const app = appFolder('spelling');
    const git = (...args: string[]) => execFileSync('git', args, { cwd: app, encoding: 'utf8' });
    const write = (name: string) => writeFileSync(join(app, name), name);
    mkdirSync(join(app, 'Parts'));
    for (const name of ['Header.tsx', 'Parts/a', 'Parts/b', 'Parts/c']) write(name);
    const point = await markRestorePoint(app, 'Rename the header');
    git('config', 'core.ignorecase', 'true');
    mkdirSync(join(app, 'parts'));
    // Such a disk finds one file under both names.
    for (const name of ['Header.tsx', 'Parts/b', 'Parts/c'])
      linkSync(join(app, name), join(app, name.toLowerCase()));
    rmSync(join(app, 'Parts/a'));
    write('parts/new');
    await commitAll(app, 'Renamed');
    const listed = () => git('ls-files').trim().split('\n').slice(1);
    expect(listed()).toEqual(['header.tsx', 'page.txt', 'parts/b', 'parts/c', 'parts/new']);
    await takeSpelling(app, point!.ref);
    expect(listed()).toEqual(['Header.tsx', 'Parts/b', 'Parts/c', 'page.txt', 'parts/new']);
  }));

test('a change is taken back as a whole, and so is taking it back', async () => {
  const app = appFolder('shop');
  const read = () => readFileSync(join(app, 'page.txt'), 'utf8');
  const point = await markRestorePoint(app, 'Add a cart');
  writeFileSync(join(app, 'page.txt'), 'two');
  writeFileSync(join(app, 'cart.txt'), 'new');
  writeFileSync(join(app, 'cake.png'), Buffer.alloc(9));
  writeFileSync(join(app, '.env'), 'KEY=1');

  const undone = await undoTo(app, point!.ref);
  expect(undone).toMatchObject({ ok: true, filesChanged: 3 });
  expect(readdirSync(app).sort()).toEqual(['.brimlet-app', '.env', '.git', 'page.txt']);
  expect(read()).toBe('one');
  expect(subjects(app)).toEqual([
    `Brimlet: undo — back to ${point!.ref.slice(0, 7)}`,
    'Brimlet: state before undo',
    'Brimlet: before "Add a cart"',
  ]);

  const { savedAs, restoredTo } = undone as UndoResult & { ok: true };
  expect(await differInData(app, savedAs, restoredTo)).toBe(false);
  expect(await replacedPictures(app, savedAs, restoredTo)).toBe(false);
  writeFileSync(join(app, 'orders.db'), Buffer.alloc(9));
  await undoTo(app, savedAs);
  expect([read(), readFileSync(join(app, 'cart.txt'), 'utf8')]).toEqual(['two', 'new']);
  expect(await differInData(app, savedAs, 'HEAD^')).toBe(true);
  writeFileSync(join(app, 'cake.png'), Buffer.alloc(8));
  const { savedAs: other } = (await undoTo(app, savedAs)) as UndoResult & { ok: true };
  expect(await replacedPictures(app, other)).toBe(true);
  expect(await undoTo(app, 'f'.repeat(40))).toEqual({
    ok: false,
    error: "That earlier version isn't in this folder any more.",
  });
});

test('on Windows, whoever has data of an app open lets go of it before it is replaced', () =>
  onPlatform('win32', async () => {
    const app = appFolder('kiosk');
    const data = join(app, 'orders.db');
    const save = (bytes: number) => writeFileSync(data, Buffer.alloc(bytes));
    save(9);
    const point = await markRestorePoint(app, 'Sell a cake');
    const letGo = vi.fn(async () => expect(readFileSync(data)).toHaveLength(20));
    writeFileSync(join(app, 'page.txt'), 'two');
    expect(await undoTo(app, point!.ref, letGo)).toMatchObject({ ok: true, filesChanged: 1 });
    expect(letGo).not.toHaveBeenCalled();
    save(20);
    expect(await undoTo(app, point!.ref, letGo)).toMatchObject({ ok: true, filesChanged: 1 });
    expect(letGo).toHaveBeenCalledOnce();
    expect(readFileSync(data)).toHaveLength(9);
  }));

test('files that come back count as changed', async () => {
  const app = appFolder('garden');
  // An earlier start broke off while it made the repository.
  mkdirSync(join(app, '.git'));
  const point = await markRestorePoint(app, 'Tidy up');
  rmSync(join(app, 'page.txt'));
  expect(await undoTo(app, point!.ref)).toMatchObject({ ok: true, filesChanged: 1 });
  expect(readFileSync(join(app, 'page.txt'), 'utf8')).toBe('one');
});

test('the last change can be taken back also when all before it was committed already', async () => {
  const app = appFolder('blog');
  await markRestorePoint(app, 'First');
  writeFileSync(join(app, 'page.txt'), 'two');
  execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '-qam', 'Sent'], { cwd: app });
  // The app was killed while it saved, and started again.
  const branch = execFileSync('git', ['symbolic-ref', 'HEAD'], { cwd: app, encoding: 'utf8' }).trim();
  const before = Date.now() / 1000 - process.uptime() - 30;
  // The clock went ahead then.
  const tomorrow = Date.now() / 1000 + 24 * 3600;
  for (const [locked, at] of Object.entries({ index: before, [branch]: tomorrow })) {
    const lock = join(app, `.git/${locked}.lock`);
    writeFileSync(lock, '');
    utimesSync(lock, at, at);
  }
  const second = await markRestorePoint(app, 'x'.repeat(80));
  expect(second!.label).toHaveLength(80);
  writeFileSync(join(app, 'page.txt'), 'three');
  execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '-qam', 'Sent'], { cwd: app });
  await undoTo(app, (await lastRestorePoint(app))!.ref);
  expect(readFileSync(join(app, 'page.txt'), 'utf8')).toBe('two');
  // The last change stays the last one; what was there before going back is to be found as well.
  expect((await lastRestorePoint(app))!.label).toBe('x'.repeat(60));
  const points = await listRestorePoints(app);
  expect(points.map(({ label }) => label).sort()).toEqual(['First', 'going back', 'x'.repeat(60)]);
  await undoTo(app, points.find(({ label }) => label === 'going back')!.ref);
  expect(readFileSync(join(app, 'page.txt'), 'utf8')).toBe('three');
  expect(await listRestorePoints(app)).toHaveLength(3);
  expect(await listRestorePoints(app, 0)).toHaveLength(1);
});

test('after a power cut that left empty commits, an app goes on from the one before', async () => {
  vi.stubEnv('HOME', root);
  onTestFinished(() => void vi.unstubAllEnvs());
  mkdirSync(join(root, 'brimlet'));
  const app = appFolder('brimlet/cut-off');
  const leaveEmpty = (...names: string[]) => {
    const written = execFileSync('git', ['rev-parse', ...names], { cwd: app, encoding: 'utf8' });
    for (const id of written.trim().split('\n')) {
      const object = join(app, '.git/objects', id.slice(0, 2), id.slice(2));
      rmSync(object);
      writeFileSync(object, '');
    }
  };
  const first = await markRestorePoint(app, 'First');
  writeFileSync(join(app, 'page.txt'), 'two');
  const { ref } = (await markRestorePoint(app, 'Second'))!;
  leaveEmpty(ref, `${ref}:page.txt`);
  const third = await markRestorePoint(app, 'Third');
  // Nothing has changed since, so this one stands beside the branch.
  await markRestorePoint(app, 'Fourth');
  leaveEmpty(`refs/brimlet/points/${third!.ref}`);
  expect((await listRestorePoints(app)).map(({ label }) => label)).toEqual(['Third', 'First']);
  writeFileSync(join(app, 'page.txt'), 'three');
  for (const [point, text] of [[third, 'two'] as const, [first, 'one'] as const]) {
    expect(await undoTo(app, point!.ref)).toMatchObject({ ok: true });
    expect(readFileSync(join(app, 'page.txt'), 'utf8')).toBe(text);
  }
});

test('requests that work side by side each have one point in the list', async () => {
  const app = appFolder('side-by-side');
  const cart = await keepPresent(app, 'Add a cart');
  writeFileSync(join(app, 'page.txt'), 'two');
  const menu = await keepPresent(app, 'Add a menu');
  for (const point of [menu, cart]) await listPoint(app, point as RestorePoint);
  const labels = (await listRestorePoints(app)).map(({ label }) => label);
  expect(labels.sort()).toEqual(['Add a cart', 'Add a menu']);
});

test('going back replaces nothing that wasn’t saved, also where git doesn’t look any more', async () => {
  const app = appFolder('store');
  writeFileSync(join(app, 'orders.db'), 'none');
  const point = await markRestorePoint(app, 'Tidy up');
  writeFileSync(join(app, '.gitignore'), 'orders.db');
  const who = ['-c', 'user.name=A', '-c', 'user.email=a@b'];
  const git = (...args: string[]) => execFileSync('git', [...who, ...args], { cwd: app });
  git('rm', '-q', '--cached', 'orders.db');
  git('add', '-A');
  git('commit', '-qm', 'Ignore the data');
  writeFileSync(join(app, 'orders.db'), 'many');
  const undone = await undoTo(app, point!.ref);
  await undoTo(app, undone.ok ? undone.savedAs : '');
  expect(readFileSync(join(app, 'orders.db'), 'utf8')).toBe('many');
});

test('going back leaves what was ignored then, whatever an agent has made of the rules', async () => {
  const app = appFolder('pantry');
  mkdirSync(join(app, 'data'));
  writeFileSync(join(app, '.gitignore'), 'notes.txt\n');
  writeFileSync(join(app, 'data/.gitignore'), '*.db\n');
  for (const name of ['notes.txt', 'data/orders.db']) writeFileSync(join(app, name), 'own');
  const point = await markRestorePoint(app, 'Tidy up');
  rmSync(join(app, '.gitignore'));
  writeFileSync(join(app, 'data/.gitignore'), '');
  writeFileSync(join(app, 'data/made.txt'), 'by the agent');

  const undone = await undoTo(app, point!.ref);
  expect(undone).toMatchObject({ ok: true, filesChanged: 3 });
  const read = (name: string) => readFileSync(join(app, name), 'utf8');
  expect(['.gitignore', 'notes.txt', 'data/orders.db'].map(read)).toEqual(['notes.txt\n', 'own', 'own']);
  expect(readdirSync(join(app, 'data')).sort()).toEqual(['.gitignore', 'orders.db']);

  // And so does taking it back.
  writeFileSync(join(app, 'notes.txt'), 'newer');
  const again = await undoTo(app, undone.ok ? undone.savedAs : '');
  expect([read('notes.txt'), read('data/made.txt')]).toEqual(['own', 'by the agent']);
  await undoTo(app, again.ok ? again.savedAs : '');
  expect(read('notes.txt')).toBe('newer');
});

test('a file and a folder take each other’s place; code with a repository of its own comes back', async () => {
  const app = appFolder('mail');
  const point = await markRestorePoint(app, 'Grow');
  rmSync(join(app, 'page.txt'));
  mkdirSync(join(app, 'page.txt/web'), { recursive: true });
  const web = join(app, 'page.txt/web');
  writeFileSync(join(web, 'a.txt'), 'new');
  execFileSync('git', ['init', '-q'], { cwd: web });
  execFileSync('git', ['add', '-A'], { cwd: web });
  execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '-qm', 'Made'], { cwd: web });
  const undone = await undoTo(app, point!.ref);
  expect(undone).toMatchObject({ ok: true });
  await undoTo(app, undone.ok ? undone.savedAs : '');
  expect(readFileSync(join(web, 'a.txt'), 'utf8')).toBe('new');
});

test.each([
  ['.brimlet-app', '.brimlet-project'],
  ['.brimlet-project', '.brimlet-app'],
])('a folder with %s stays whose it is, whatever state it goes back to', async (marker, other) => {
  const shop = join(root, `own${marker}/shop`);
  mkdirSync(shop, { recursive: true });
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=o', '-c', 'user.email=o@x', ...args], {
      cwd: shop,
      encoding: 'utf8',
    });
  const put = (files: Record<string, string>) => {
    for (const [name, text] of Object.entries(files)) writeFileSync(join(shop, name), text);
  };
  const commit = (files: Record<string, string>) => {
    put(files);
    git('add', '-A');
    git('commit', '-qm', 'Mine');
    return git('rev-parse', 'HEAD').trim();
  };
  git('init', '-q', '-b', 'main');
  const unmarked = commit({ 'page.txt': 'one' });
  // It was another app's before, or a project's.
  const others = commit({ [marker]: 'old', [other]: 'old' });
  git('rm', '-q', other);
  const ignoring = commit({ [marker]: 'ours', '.gitignore': '.brimlet*\nkept.db\n' });
  git('checkout', '-q', '--orphan', 'elsewhere');
  git('rm', '-rqf', '.');
  const elsewhere = commit({ 'page.txt': 'two', 'start.txt': '' });
  git('switch', '-q', 'main');
  mkdirSync(join(shop, 'web'));
  put({ 'page.txt': 'three', 'new.txt': 'not added', 'staged.txt': 'first', 'kept.db': 'own' });
  put({ 'web/.brimlet-app': '{"appId":"web"}', 'web/page.txt': 'an app in it' });
  git('add', 'staged.txt');
  put({ 'staged.txt': 'then' });
  const files = () =>
    (readdirSync(shop, { recursive: true }) as string[])
      .filter((name) => !/^(\.git|web)$|^\.git\//.test(name))
      .sort()
      .map((name) => [name, readFileSync(join(shop, name), 'utf8')]);
  const before = files();

  for (const target of [unmarked, others, ignoring, elsewhere]) {
    const undone = await undoTo(shop, target);
    expect(undone).toMatchObject({ ok: true });
    const names = readdirSync(shop);
    expect(names).toContain('kept.db');
    expect(names).not.toContain('new.txt');
    expect(names).not.toContain(other);
    expect(readFileSync(join(shop, marker), 'utf8')).toBe('ours');
    expect(readFileSync(join(shop, 'web/page.txt'), 'utf8')).toBe('an app in it');
    expect((await listRestorePoints(shop)).map(({ label }) => label)).toContain('going back');
    await undoTo(shop, undone.ok ? undone.savedAs : '');
    expect(files()).toEqual(before);
  }
});

test('what was not committed in a submodule is kept there, and going back says that it stays', async () => {
  const shop = appFolder('with-submodule');
  const git = (folder: string, ...args: string[]) => {
    const config = ['-c', 'user.name=o', '-c', 'user.email=o@x', '-c', 'protocol.file.allow=always'];
    return execFileSync('git', [...config, ...args], { cwd: folder, encoding: 'utf8', stdio: 'pipe' }).trim();
  };
  const theme = join(root, 'theme');
  mkdirSync(theme);
  git(theme, 'init', '-q');
  writeFileSync(join(theme, 'a.css'), 'old');
  git(theme, 'add', '-A');
  git(theme, 'commit', '-qm', 'Theme');
  git(shop, 'init', '-q');
  git(shop, 'add', '-A');
  git(shop, 'commit', '-qm', 'Without a theme');
  git(shop, 'submodule', 'add', '-q', theme, 'theme');
  const css = join(shop, 'theme/a.css');
  const present = () => [readFileSync(css, 'utf8'), git(join(shop, 'theme'), 'status', '--short')];
  const kept = () => git(join(shop, 'theme'), 'for-each-ref', '--format=%(objectname)', 'refs/brimlet');

  const first = await markRestorePoint(shop, 'Begin');
  expect(kept()).toBe('');
  writeFileSync(join(shop, 'page.txt'), 'two');
  const untouched = await undoTo(shop, first!.ref);
  expect(untouched).toMatchObject({ ok: true, filesChanged: 1 });
  expect(untouched).not.toHaveProperty('submodules');

  writeFileSync(css, 'mine');
  writeFileSync(join(shop, 'theme/new.css'), 'begun');
  git(join(shop, 'theme'), 'add', '--intent-to-add', 'new.css');
  const mine = present();
  // Somebody's git is at work there, or has broken off.
  const lock = join(shop, '.git/modules/theme/index.lock');
  writeFileSync(lock, '');
  const point = await markRestorePoint(shop, 'Make it red');
  rmSync(lock);
  expect(present()).toEqual(mine);
  writeFileSync(css, 'red');
  writeFileSync(join(shop, 'page.txt'), 'red');
  expect(await undoTo(shop, point!.ref)).toMatchObject({ filesChanged: 1, submodules: ['theme'] });
  expect(readFileSync(css, 'utf8')).toBe('red');
  expect(git(join(shop, 'theme'), 'show', `${kept()}:a.css`, `${kept()}:new.css`)).toBe('minebegun');

  // In the old version it stays behind, as a folder that git doesn't know there.
  git(shop, 'checkout', '-q', ':/Without a theme');
  writeFileSync(join(shop, 'page.txt'), 'old');
  expect(await markRestorePoint(shop, 'Mend the old version')).not.toBeNull();
  expect(await filesNow(shop)).toBe(git(shop, 'rev-parse', 'HEAD^{tree}'));
  git(shop, 'checkout', '-q', '-');
  expect(readFileSync(css, 'utf8')).toBe('red');
});

test('leaves folders alone that are not an app’s or a project’s', async () => {
  writeFileSync(join(root, 'letter.txt'), '');
  expect(await markRestorePoint(root, 'x')).toBeNull();
  expect(await undoTo(root, 'HEAD')).toMatchObject({ ok: false });
  expect(readdirSync(root)).not.toContain('.git');
});

test('a folder is kept although one of its files vanishes while it is read', async () => {
  const app = appFolder('notes');
  await markRestorePoint(app, 'First');
  // Git lists all files before it reads the first.
  execFileSync('git', ['config', 'filter.slow.clean', 'rm -f z.tmp; cat'], { cwd: app });
  writeFileSync(join(app, '.gitattributes'), 'a.txt filter=slow');
  writeFileSync(join(app, 'a.txt'), 'kept');
  writeFileSync(join(app, 'z.tmp'), 'half');
  expect((await markRestorePoint(app, 'Second'))?.label).toBe('Second');
});

test('going back names the files that people worked on since, and not what agents changed', async () => {
  const app = appFolder('bakery');
  const put = (name: string, text: string) => writeFileSync(join(app, name), text);
  const turn = async (label: string, change: () => void) => {
    const point = await markRestorePoint(app, label);
    change();
    await recordTurn(app, point!.ref, (await filesNow(app))!);
    return point!.ref;
  };
  const first = await turn('Raise the price', () => put('page.txt', 'agent'));
  const afterNothing = await undoTo(app, first);
  expect(afterNothing).not.toHaveProperty('byHand');
  await undoTo(app, afterNothing.ok ? afterNothing.savedAs : '');

  // Nor what was taken back and brought again.
  const second = await turn('Lower it', () => put('page.txt', 'agent, lower'));
  for (const to of [second, first]) {
    const { savedAs, ...undone } = (await undoTo(app, to)) as { savedAs: string };
    expect(undone).not.toHaveProperty('byHand');
    await undoTo(app, savedAs);
  }
  await undoTo(app, second);

  put('page.txt', 'agent, corrected');
  put('notes.txt', 'mine');
  put('AGENTS.md', 'renewed by the app');
  await turn('Add a menu', () => put('menu.txt', 'agent'));
  put('menu.txt', 'agent, corrected');
  expect(await undoTo(app, first)).toMatchObject({ byHand: ['menu.txt', 'notes.txt', 'page.txt'] });
});

test('what agents change side by side is nobody else’s work', async () => {
  const app = appFolder('two-at-once');
  const put = (name: string, text: string) => writeFileSync(join(app, name), text);
  const begin = async (label: string) => ({ ...(await markRestorePoint(app, label))!, begun: Date.now() });
  const end = async ({ ref, begun }: { ref: string; begun: number }) =>
    recordTurn(app, ref, (await filesNow(app))!, begun);
  const design = await begin('Draw the page');
  put('page.txt', 'drawn');
  await end(design);
  const text = await begin('Write the page');
  put('plan.txt', 'begun');
  const price = await begin('Raise the price');
  put('page.txt', 'written');
  await end(text);
  put('price.txt', '21');
  await end(price);
  put('mine.txt', 'mine');
  expect(await undoTo(app, design.ref)).toMatchObject({ filesChanged: 4, byHand: ['mine.txt'] });
});

test('nobody goes back to before Brimlet’s own notes', async () => {
  const app = appFolder('noted');
  const notes = join(app, '.brimlet/memory/project.json');
  mkdirSync(join(notes, '..'), { recursive: true });
  await markRestorePoint(app, 'Raise the price');
  writeFileSync(join(app, 'page.txt'), 'two');
  writeFileSync(notes, '["raised"]');
  const checked = await markRestorePoint(app, 'Check it');
  for (const text of ['["raised", "checked"]', '["raised", "checked", "sent"]']) {
    writeFileSync(notes, text);
    const { points, last } = await listWaysBack(app);
    expect([last, ...points].map((point) => point?.label)).toEqual(['Raise the price', 'Raise the price']);
    await commitAll(app, 'Sent');
  }
  expect(await undoTo(app, checked!.ref)).not.toHaveProperty('filesChanged');
});

test('saving a large folder that nobody has the time for gets further with every try', async () => {
  const app = appFolder('photos');
  for (let index = 0; index < 5_010; index++) writeFileSync(join(app, `${index}.txt`), String(index));
  execFileSync('git', ['init', '-q'], { cwd: app });
  const staged = () =>
    execFileSync('git', ['ls-files'], { cwd: app, encoding: 'utf8' }).trim().split('\n').length;
  expect(await stageAll(app, {}, 0)).toMatchObject({ ok: false, timedOut: true });
  expect(staged()).toBe(5_000);
  expect((await stageAll(app, {}, 0)).ok).toBe(true);
  expect(staged()).toBe(5_012);
});

test('nothing is read twice for a restore point, and what isn’t code stays out of it also where it is staged', async () => {
  const app = appFolder('archive');
  const git = (...args: string[]) => execFileSync('git', args, { cwd: app, encoding: 'utf8' });
  git('init', '-q');
  const reads = join(root, 'reads');
  git('config', 'filter.count.clean', `echo >> '${reads}'; cat`);
  writeFileSync(join(app, '.git/info/attributes'), '*.txt filter=count');
  // Git looks twice at what was written a moment ago.
  utimesSync(join(app, 'page.txt'), 1, 1);
  expect(await markRestorePoint(app, 'First')).not.toBeNull();
  expect(readFileSync(reads, 'utf8')).toHaveLength(1);

  writeFileSync(join(app, '.env'), 'KEY=1');
  git('add', '-f', '.env');
  writeFileSync(join(app, 'page.txt'), 'two');
  const { ref } = (await markRestorePoint(app, 'Second'))!;
  expect(git('ls-tree', '--name-only', ref).trim().split('\n')).toEqual(['.brimlet-app', 'page.txt']);
});

test('a folder is kept while another git holds it', async () => {
  const app = appFolder('office');
  await nextSecond();
  writeFileSync(join(app, 'page.txt'), 'one');
  await markRestorePoint(app, 'First');
  writeFileSync(join(app, '.git/index.lock'), '');
  writeFileSync(join(app, 'page.txt'), 'two');
  // Of the same size and from the same second as what git knows.
  await nextSecond();
  const point = await markRestorePoint(app, 'Second');
  expect(readdirSync(join(app, '.git'))).toContain('index.lock');
  rmSync(join(app, '.git/index.lock'));
  writeFileSync(join(app, 'page.txt'), 'three');
  expect(await undoTo(app, point!.ref)).toMatchObject({ ok: true });
  expect(readFileSync(join(app, 'page.txt'), 'utf8')).toBe('two');
});

test.each([
  ['merge', 'a worktree'],
  ['merge', 'its folder'],
  ['cherry-pick', 'its folder'],
  ['stash pop', 'its folder'],
])('a %s that stopped at a conflict in %s is left to whoever began it', async (command, place) => {
  const app = appFolder(`${command} in ${place}`);
  const git = (cwd: string, ...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=o', '-c', 'user.email=o@x', ...args], { cwd, encoding: 'utf8' });
  const write = (cwd: string, text: string) => {
    writeFileSync(join(cwd, 'page.txt'), text);
    git(cwd, 'add', '-A');
    if (text !== 'stashed') git(cwd, 'commit', '-qm', text);
  };
  git(app, 'init', '-q', '-b', 'main');
  write(app, 'old');
  git(app, 'branch', 'sale');
  write(app, 'new');
  const folder = place === 'a worktree' ? join(root, 'beside') : app;
  if (folder === app) git(app, 'switch', '-q', 'sale');
  else git(app, 'worktree', 'add', '-q', folder, 'sale');
  write(folder, 'stashed');
  git(folder, 'stash', '-q');
  write(folder, 'sale');
  expect(() => git(folder, ...command.split(' '), ...(command === 'stash pop' ? [] : ['main']))).toThrow();
  const point = await markRestorePoint(folder, 'Settle it');
  expect(git(folder, 'show', `${point!.ref}:page.txt`)).toContain('<<<<<<<');
  expect(git(folder, 'status', '--short')).toContain('UU page.txt');
  // What an agent made meanwhile goes all the same.
  writeFileSync(join(folder, 'notes.txt'), 'new');
  expect(await undoTo(folder, point!.ref)).toMatchObject({ ok: true, filesChanged: 1 });
  expect(readdirSync(folder)).not.toContain('notes.txt');
  expect(git(folder, 'status', '--short')).toContain('UU page.txt');
  expect(subjects(folder)).toEqual(['sale', 'old']);
});

test('a full disk is named where a folder can’t be kept', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const app = appFolder('full');
  writeFileSync(join(app, '.git'), 'gitdir: /nowhere/at/all');
  expect(await keepPresent(app, 'Add a cart')).toBe('failed');
  vi.mocked(statfs).mockResolvedValueOnce({ bavail: 1, bsize: 4_096 } as never);
  expect(await keepPresent(app, 'Add a cart')).toBe('full');
});
