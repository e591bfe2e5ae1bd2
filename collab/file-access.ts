import { isUtf8 } from 'node:buffer';
import { lstat, mkdir, open, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { BINARY_FILE, type FileOutcome } from '@/common/channels/files';
import { mimeTypeOf } from '@/common/files/mime-types.pure';
import { MOST_WRITTEN_BYTES } from '@/common/files/upload-limit';
import { decodeText, encodeText, encodingOf } from '@/common/text/decode-text.pure';
import { assertNameable, isInside } from '@/system/safe-path';
import { createWholeFile, writeWholeFile } from '@/system/whole-file';
import { validateEntry, validatePath, validateReadPath } from './access-roots';

const MB = 1024 * 1024;
const MAX_READ_SIZE = 10 * MB;
const CANNOT_REPLACE: ReadonlySet<string | undefined> = new Set(['EACCES', 'EPERM', 'EBUSY']);

/** Reading and writing for the pages. A refused or failed access throws; each is checked before anything happens. */

export async function readFileText(target: string): Promise<string> {
  const bytes = await readUpTo(await validatePath(target), MAX_READ_SIZE);
  if (isBinaryContent(bytes) && !encodingOf(bytes).startsWith('utf-16')) {
    throw new Error(BINARY_FILE);
  }
  return textIn(bytes);
}

/** What a file says, in whatever encoding, without the mark that can stand at its beginning. */
export const textIn = (bytes: Buffer): string =>
  isUtf8(bytes) ? new TextDecoder().decode(bytes) : decodeText(bytes);

/** With `most`, only so many bytes from its beginning: enough to show what a file of any size is about. */
export async function readAsDataUrl(target: string, most?: number): Promise<string> {
  const path = await validateReadPath(target);
  const bytes = await (most === undefined
    ? readUpTo(path, MOST_WRITTEN_BYTES)
    : readBeginning(path, Math.min(most, MOST_WRITTEN_BYTES)));
  return `data:${mimeTypeOf(path)};base64,${bytes.toString('base64')}`;
}

export async function writeFileText(target: string, text: string): Promise<FileOutcome> {
  const path = await validatePath(target);
  const there = await readUpTo(path, Number.POSITIVE_INFINITY).catch(() => null);
  const bytes = there ? encodedLike(there, text) : Buffer.from(text);
  if (!bytes) {
    const error = `${basename(path)} isn’t written in UTF-8, and some of its letters can’t be kept here. Convert it with another program first.`;
    return { success: false, error };
  }
  return write(path, bytes, 'Content');
}

/** As the text that is there: programs that write an old encoding read no other. Nothing where letters would be lost. */
function encodedLike(there: Buffer, text: string): Uint8Array | null {
  const encoding = isUtf8(there) ? 'utf-8' : encodingOf(there);
  // Broken letters are read as marks.
  if (!isUtf8(there) && text.includes('\uFFFD')) return null;
  if (encoding.startsWith('utf-16')) {
    const bytes = Buffer.from(`\uFEFF${text}`, 'utf16le');
    return encoding === 'utf-16be' ? bytes.swap16() : bytes;
  }
  // What has bytes below a tab, such as a PDF or an installer behind its first lines, is no text; an editor would spoil it.
  if (encoding !== 'utf-8') return there.some((byte) => byte < 9) ? null : encodeText(text, encoding);
  // Without its mark some programs take UTF-8 for something else.
  const mark = there.toString('utf8', 0, 3) === '\uFEFF' ? '\uFEFF' : '';
  return Buffer.from(mark + text);
}

/** For pictures, fonts and all else that turning into text would spoil. */
export async function writeBase64(target: string, base64: string): Promise<FileOutcome> {
  return write(await validatePath(target), Buffer.from(base64, 'base64'), 'File');
}

export async function createFile(target: string, text = ''): Promise<FileOutcome> {
  assertNameable(target);
  const path = await validatePath(target);
  await mkdir(dirname(path), { recursive: true });
  const isNew = await createWholeFile(path, text);
  return isNew ? { success: true } : { success: false, error: 'File already exists' };
}

export async function createDirectory(target: string): Promise<FileOutcome> {
  assertNameable(target);
  await mkdir(await validatePath(target), { recursive: true });
  return { success: true };
}

export async function renameEntry(from: string, to: string): Promise<FileOutcome> {
  if (basename(from) !== basename(to)) assertNameable(to);
  const [path, wanted] = await Promise.all([validateEntry(from), validateEntry(to)]);
  if (path !== wanted && isInside(path, wanted)) {
    return { success: false, error: `${basename(path)} can’t be put into itself. Choose another place.` };
  }
  if (await isAnother(path, wanted)) return { success: false, error: 'File already exists' };
  await mkdir(dirname(wanted), { recursive: true });
  await rename(path, wanted);
  return { success: true };
}

/** Whether something else stands at the wanted path. Where case doesn't count, a file is found under both spellings. */
async function isAnother(path: string, wanted: string): Promise<boolean> {
  const there = await lstat(wanted).catch(() => undefined);
  if (!there) return false;
  const { dev, ino } = await lstat(path);
  const isSame = there.dev === dev && there.ino === ino && path.toLowerCase() === wanted.toLowerCase();
  return !isSame;
}

export async function deleteEntry(target: string): Promise<FileOutcome> {
  await rm(await validateEntry(target), { recursive: true });
  return { success: true };
}

/** A PDF can do without a zero, and is none the more a text for it. */
export const isBinaryContent = (bytes: Uint8Array): boolean =>
  bytes.subarray(0, 8192).includes(0) || Buffer.from(bytes.subarray(0, 5)).toString('latin1') === '%PDF-';

async function readUpTo(path: string, most: number): Promise<Buffer> {
  const size = await sizeOf(path);
  if (size > most) throw new Error(tooLarge('File', size, most));
  return readFile(path);
}

async function readBeginning(path: string, most: number): Promise<Buffer> {
  const bytes = Buffer.alloc(Math.min(await sizeOf(path), most));
  const file = await open(path);
  try {
    const { bytesRead } = await file.read(bytes, 0, bytes.length, 0);
    return bytes.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}

async function sizeOf(path: string): Promise<number> {
  const found = await stat(path).catch((error: NodeJS.ErrnoException) => {
    throw error.code === 'ENOENT' ? new Error(`There is no file ${path} on this computer any more.`) : error;
  });
  // Reading a pipe waits for whoever writes to it, and a few of those keep the whole app from its files.
  if (!found.isFile()) throw new Error(`${path} is not a file that can be read.`);
  return found.size;
}

async function write(path: string, bytes: Uint8Array, what: string): Promise<FileOutcome> {
  if (bytes.length > MOST_WRITTEN_BYTES) {
    return { success: false, error: tooLarge(what, bytes.length, MOST_WRITTEN_BYTES) };
  }
  await mkdir(dirname(path), { recursive: true });
  try {
    await writeWholeFile(path, bytes);
  } catch (error) {
    // Some files can be written but not replaced: in a folder of somebody else's, or while another program has them open.
    if (!CANNOT_REPLACE.has((error as NodeJS.ErrnoException).code)) throw error;
    await writeFile(path, bytes);
  }
  return { success: true };
}

const tooLarge = (what: string, size: number, most: number) =>
  `${what} too large (${(size / MB).toFixed(1)}MB). Maximum is ${most / MB}MB.`;
