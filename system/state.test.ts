import { mkdir, mkdtemp, readdir, readFile, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, expect, it } from 'vitest';
import { readJsonFile, updateJsonFile, writeJsonFile } from './json-file';
import { runProcess } from './run-process';
import { resolveInside } from './safe-path';
import { ttlCache } from './ttl-cache';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'brimlet-system-'));
});

describe('state files', () => {
  it('keeps a file it cannot read under another name', async () => {
    const path = join(folder, 'ports.json');
    await writeFile(path, '{"a": 1,');
    expect(await readJsonFile(path)).toBeUndefined();
    await writeJsonFile(path, { b: 2 });
    const aside = (await readdir(folder)).find((name) => name.includes('unreadable'));
    expect(await readFile(join(folder, aside ?? ''), 'utf8')).toBe('{"a": 1,');
    expect(await readJsonFile(path)).toEqual({ b: 2 });
  });

  it('applies concurrent updates one after another', async () => {
    const path = join(folder, 'count.json');
    await Promise.all(Array.from({ length: 20 }, () => updateJsonFile(path, (n) => Number(n ?? 0) + 1)));
    expect(await readJsonFile(path)).toBe(20);
  });
});

describe('resolveInside', () => {
  it('follows neither dots nor links out of the root', async () => {
    const root = join(folder, 'root');
    await mkdir(root);
    await symlink(folder, join(root, 'out'));
    await symlink(join(folder, 'nowhere'), join(root, 'dangling'));
    expect(await resolveInside(root, 'new/file.txt')).toBe(join(root, 'new/file.txt'));
    for (const path of ['../other', 'out/file.txt', 'dangling', '/etc/passwd', 'a\0b']) {
      expect(await resolveInside(root, path), path).toBeUndefined();
    }
  });
});

describe('runProcess', () => {
  it('ends the whole tree at its time limit and answers what was printed by then', async () => {
    const result = await runProcess('sh', ['-c', 'sleep 30 & echo started $!; wait'], { timeoutMs: 300 });
    expect(result).toMatchObject({ ok: false, timedOut: true });
    const grandchild = Number(result.stdout.split(' ')[1]);
    expect(() => process.kill(grandchild, 0)).toThrow();
  });

  it('goes on when a program has ended that leaves another one running', async () => {
    const result = await runProcess('sh', ['-c', 'sleep 60 & echo $!'], { timeoutMs: 30_000 });
    expect(result).toMatchObject({ ok: true, timedOut: false });
    process.kill(Number(result.stdout));
  });

  it('tells the program the folder it works in', async () => {
    const print = ['-p', 'process.env.PWD === process.cwd()'];
    expect((await runProcess(process.execPath, print, { cwd: folder })).stdout).toBe('true\n');
  });

  it('keeps the wanted end of a long output and reports a missing program', async () => {
    const long = await runProcess('sh', ['-c', 'echo first; echo last'], { maxChars: 5, keep: 'tail' });
    expect(long).toMatchObject({ ok: true, stdout: 'last\n', truncated: true });
    expect((await runProcess('/no/such/program', [])).error?.code).toBe('ENOENT');
  });
});

describe('ttlCache', () => {
  it('loads once for concurrent readers and again after being told to forget', async () => {
    let loads = 0;
    const cache = ttlCache(1000, async (key: string) => `${key}${++loads}`);
    expect(await Promise.all([cache.get('a'), cache.get('a')])).toEqual(['a1', 'a1']);
    cache.forget();
    expect(await cache.get('a')).toBe('a2');
  });
});
