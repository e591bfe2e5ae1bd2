import { constants } from 'node:fs';
import { cp, link, mkdir, mkdtemp, readdir, realpath, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import { brimletFile } from '@/system/home-paths';
import { runProcess } from '@/system/run-process';
import { git, gitDo, namesIn } from './repository';

/** Not in the system's temporary folder, which is held in memory on many computers. */
const copies = () => brimletFile('earlier-versions');
/** Whoever made an older one ended with the app. */
const OLD_MS = 24 * 60 * 60_000;

/**
 * Has `work` look at a folder as it was at some version. It is a copy in another place, with all that lies around it in its
 * repository; `installed` brings along what was never committed, such as its packages.
 */
export async function withVersion<T>(
  folder: string,
  version: string,
  { installed }: { installed: boolean },
  work: (copy: string) => Promise<T>,
): Promise<T> {
  const top = await realpath(await gitDo(folder, ['rev-parse', '--show-toplevel']));
  await mkdir(copies(), { recursive: true });
  await removeOldCopies();
  const whole = await realpath(await mkdtemp(join(copies(), 'copy-')));
  try {
    const copy = await placeIn(whole, top);
    await checkOut(top, await gitDo(folder, ['rev-parse', `${version}^{tree}`]), copy);
    if (installed) await bringIgnored(top, copy);
    return await work(join(copy, relative(top, await realpath(folder))));
  } finally {
    await rm(whole, { recursive: true, force: true, maxRetries: 3 });
  }
}

/**
 * Where a repository lies in the copy. Its owner may keep it inside another one, and then its builds reach for what is shared there,
 * such as packages.
 */
async function placeIn(copy: string, top: string): Promise<string> {
  const around = await git(dirname(top), ['rev-parse', '--show-toplevel']);
  if (!around.ok) return copy;
  let [at, place] = [await realpath(around.stdout.trim()), copy];
  for (const name of relative(at, top).split(sep)) {
    const others = (await readdir(at)).filter((other) => other !== name && other !== '.git');
    await Promise.all(others.map((other) => symlink(join(at, other), join(place, other)).catch(() => {})));
    [at, place] = [join(at, name), join(place, name)];
    await mkdir(place);
  }
  return place;
}

async function removeOldCopies(): Promise<void> {
  for (const name of await readdir(copies())) {
    const path = join(copies(), name);
    const { mtimeMs } = await stat(path).catch(() => ({ mtimeMs: Date.now() }));
    if (Date.now() - mtimeMs > OLD_MS) await rm(path, { recursive: true, force: true });
  }
}

/** As a repository of its own: many builds ask git what they are made of, and nothing they do with it reaches the owner's. */
async function checkOut(top: string, files: string, copy: string): Promise<void> {
  await gitDo(copy, ['init', '-q']);
  const objects = resolve(top, await gitDo(top, ['rev-parse', '--git-path', 'objects']));
  await writeFile(join(copy, '.git/objects/info/alternates'), `${objects}\n`);
  await gitDo(copy, ['reset', '-q', '--hard', await gitDo(copy, ['commit-tree', files, '-m', 'Before'])]);
}

/** Copying more takes longer than anybody waits, and may fill the disk. */
const MOST_KB = 3_000_000;

async function bringIgnored(top: string, copy: string): Promise<void> {
  const args = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z'];
  // Next says in its own that a server runs there, and no second one would.
  const names = namesIn(await gitDo(top, args)).filter((name) => !name.endsWith('.next/'));
  const folders = names.filter((name) => name.endsWith('/'));
  if ((await sizeOf(top, folders)) > MOST_KB) throw new Error('There is too much in it that git ignores.');
  for (const name of names) {
    await mkdir(dirname(join(copy, name)), { recursive: true });
    // Resolved: with a slash at its end, some systems copy what is in a folder in place of the folder.
    if (folders.includes(name)) await copyFolder(resolve(top, name), resolve(copy, name));
    // Most of them are secrets, of which there is to be no second copy.
    else await linkFile(join(top, name), join(copy, name)).catch(() => {});
  }
}

/**
 * Windows lets few make a link to a file, and anybody give it a second name. Settings get one; under two names, a database would
 * be written to by two programs that don't know of each other.
 */
const linkFile = (from: string, to: string) =>
  symlink(from, to).catch(() => (basename(from).startsWith('.env') ? link(from, to) : undefined));

async function sizeOf(top: string, folders: readonly string[]): Promise<number> {
  if (folders.length === 0 || process.platform === 'win32') return 0;
  const { stdout } = await runProcess('du', ['-sk', ...folders], { cwd: top });
  return stdout.split('\n').reduce((sum, line) => sum + (Number.parseInt(line, 10) || 0), 0);
}

async function copyFolder(from: string, to: string): Promise<void> {
  if (process.platform === 'win32') {
    await cp(from, to, { recursive: true, verbatimSymlinks: true, mode: constants.COPYFILE_FICLONE });
    return;
  }
  // Ten times as fast as Node with the thousands of files that packages are made of.
  const { ok, stderr } = await runProcess('cp', ['-RPp', from, dirname(to)]);
  if (!ok) throw new Error(`Could not copy ${from}: ${stderr.trim()}`);
}
