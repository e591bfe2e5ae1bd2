import type { Stats } from 'node:fs';
import { lstat, mkdir, readdir, readFile, rename, rm, stat, unlink } from 'node:fs/promises';
import { basename, dirname, extname, join, parse } from 'node:path';
import { resolvePath } from '@/bridge/bridge-security';
import type { CapabilityParams } from '@/common/bridge/bridge-types';
import { decodeText, encodingOf } from '@/common/text/decode-text.pure';
import { searchText } from '@/common/text/search-text.pure';
import { assertPossible } from '@/system/safe-path';
import { walkFolder } from '@/system/walk-folder';
import { writeWholeFile } from '@/system/whole-file';
import { paramTextOr, requiredText } from './params.pure';
import type { CapabilityModule, ProjectConfiguration } from './types';

const MAX_RESULTS = 100;

/** Plain work on files and folders. The paths named in a call have been judged before it gets here. */
export const filesystem = {
  async readFile(params) {
    const path = pathIn(params, 'path');
    const file = await stat(path);
    if (file.isDirectory()) {
      throw new Error(
        `"${path}" is a directory, not a file. Use filesystem.listDirectory to see its contents.`,
      );
    }
    // A device or pipe may never end.
    if (!file.isFile()) throw new Error(`"${path}" is not a file that can be read whole.`);
    const encoding = paramTextOr(params.encoding, '').replace(/^latin-1$/i, 'latin1') as BufferEncoding;
    return { content: encoding ? await readFile(path, encoding) : textOf(await readFile(path)), path };
  },

  async writeFile(params) {
    const path = pathIn(params, 'path');
    const { content } = params;
    if (typeof content !== 'string') throw new Error('The parameter "content" must be a text.');
    const before = await stat(path).catch(() => undefined);
    if (before && !before.isFile()) throw new Error(`"${path}" is not a file that can be replaced.`);
    await mkdir(dirname(path), { recursive: true });
    await writeWholeFile(path, content);
    return { success: true, path, bytesWritten: Buffer.byteLength(content) };
  },

  async listDirectory(params) {
    const path = pathIn(params, 'path');
    const items = (await readdir(path, { withFileTypes: true })).map((entry) => ({
      name: entry.name,
      type: entry.isDirectory() ? 'directory' : 'file',
      path: join(path, entry.name),
    }));
    return { path, items };
  },

  async createDirectory(params) {
    const path = pathIn(params, 'path');
    await mkdir(path, { recursive: true });
    return { success: true, path };
  },

  async deleteFile(params) {
    const path = pathIn(params, 'path');
    // A link goes as a link; what it leads to stays.
    if ((await lstat(path)).isDirectory()) await rm(path, { recursive: true });
    else await unlink(path);
    return { success: true, path };
  },

  async moveFile(params) {
    const source = pathIn(params, 'source');
    const destination = pathIn(params, 'destination');
    const moved = await lstat(source); // Nothing is made for a file that isn't there.
    const there = await lstat(destination).catch(() => undefined);
    // Where case doesn't count, a file is found under its new name already.
    if (there && !(there.dev === moved.dev && there.ino === moved.ino))
      throw new Error(`There is already something at "${destination}", and it stays. Choose another name.`);
    await mkdir(dirname(destination), { recursive: true });
    await rename(source, destination);
    return { success: true, source, destination };
  },

  async fileInfo(params) {
    const path = pathIn(params, 'path');
    const entry = await stat(path);
    return {
      path,
      name: basename(path),
      size: entry.size,
      isDirectory: entry.isDirectory(),
      isFile: entry.isFile(),
      created: entry.birthtime.toISOString(),
      modified: entry.mtime.toISOString(),
      accessed: entry.atime.toISOString(),
    };
  },

  async searchFiles(params, { isProtected }: ProjectConfiguration = {}) {
    const path = pathIn(params, 'path');
    const pattern = searchText(paramTextOr(params.pattern, ''));
    const maxResults = Number(params.maxResults) || MAX_RESULTS;
    const results: string[] = [];
    const skips = (_name: string, below: string) => isProtected?.(join(path, below)) ?? false;
    for await (const found of walkFolder(path, { skips, unreadable: ignoreGoneBelow(path) })) {
      if (results.length >= maxResults) break;
      if (searchText(found.entry.name).includes(pattern)) results.push(join(path, found.path));
    }
    return { results, count: results.length };
  },

  async organizeFiles(params) {
    const path = pathIn(params, 'path');
    const strategy = paramTextOr(params.strategy, 'type');
    const moved: { from: string; to: string }[] = [];
    for (const entry of await readdir(path, { withFileTypes: true })) {
      if (!entry.isFile()) continue;
      const from = join(path, entry.name);
      const folder = join(path, groupOf(entry.name, strategy, await lstat(from)));
      await mkdir(folder, { recursive: true });
      const to = await freePath(join(folder, entry.name));
      await rename(from, to);
      moved.push({ from, to });
    }
    return { organized: moved.length, strategy, moved };
  },
} satisfies CapabilityModule;

/**
 * The path that a parameter names, without `..` and a slash at its end: so policy has judged it, and with the slash a
 * link would stand for the folder behind it.
 */
function pathIn(params: CapabilityParams, name: string): string {
  const path = resolvePath(requiredText(params, name));
  assertPossible(path);
  return path;
}

/**
 * As its owner reads it: what an older program wrote would lose its accents, and for good once an agent writes it back.
 * UTF-8 stays whole, with its mark, which spreadsheets look for.
 */
const textOf = (bytes: Buffer) => (encodingOf(bytes) === 'utf-8' ? bytes.toString() : decodeText(bytes));

/** A folder deleted while the search was under way holds nothing; one that can't be read ends it. */
const ignoreGoneBelow = (folder: string) => (error: NodeJS.ErrnoException) => {
  if (error.code !== 'ENOENT' || error.path === folder) throw error;
};

/** The name of the folder that a file is sorted into. */
function groupOf(name: string, strategy: string, { mtime }: Stats): string {
  if (strategy === 'type') return extname(name).slice(1).toLowerCase() || 'other';
  if (strategy === 'date') {
    return `${mtime.getFullYear()}-${String(mtime.getMonth() + 1).padStart(2, '0')}`;
  }
  const [first = ''] = name;
  // "." would be the folder itself.
  return first === '.' ? 'Other' : first.toUpperCase();
}

/** The path itself, or the next like "report (2).pdf" when something is there already. */
async function freePath(path: string): Promise<string> {
  const { dir, name, ext } = parse(path);
  for (let count = 1; ; count++) {
    const candidate = count === 1 ? path : join(dir, `${name} (${count})${ext}`);
    const taken = await lstat(candidate).catch(() => undefined);
    if (!taken) return candidate;
  }
}
