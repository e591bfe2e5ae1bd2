import { constants } from 'node:fs';
import { cp, mkdir, mkdtemp, realpath, rm, symlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join, relative, sep } from 'node:path';
import { runProcess } from '@/system/run-process';
import { gitDo, namesIn, withOwnIndex } from './repository';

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
  const copy = await realpath(await mkdtemp(join(tmpdir(), 'brimlet-before-')));
  try {
    await withOwnIndex(async (env) => {
      await gitDo(top, ['read-tree', `${version}^{tree}`], { env });
      await gitDo(top, ['checkout-index', '--all', '--force', `--prefix=${copy}${sep}`], { env });
    });
    if (installed) await bringIgnored(top, copy);
    return await work(join(copy, relative(top, await realpath(folder))));
  } finally {
    await rm(copy, { recursive: true, force: true, maxRetries: 3 });
  }
}

async function bringIgnored(top: string, copy: string): Promise<void> {
  const args = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z'];
  for (const name of namesIn(await gitDo(top, args))) {
    // It says that a server runs there, and no second one would.
    if (name.endsWith('.next/')) continue;
    await mkdir(dirname(join(copy, name)), { recursive: true });
    if (name.endsWith('/')) await copyFolder(join(top, name), join(copy, name));
    // Most of them are secrets, of which there is to be no second copy.
    else await symlink(join(top, name), join(copy, name)).catch(() => {});
  }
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
