import {
  accessSync,
  constants,
  lstatSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
} from 'node:fs';
import { dirname, resolve } from 'node:path';
import { writeWholeFileSync } from '@/system/whole-file';

/**
 * Changes a text file that belongs to the user and says whether it did. Bytes we don't understand come
 * back as they were, a link stays a link to the same file, and the file keeps its mode. A file the user
 * has write-protected is left alone: that throws.
 */
export function changeUserFile(path: string, change: (text: string) => string): boolean {
  const target = linkTarget(path);
  const bytes = readOptional(target);
  const encoding = encodingOf(bytes);
  const changed = encoding.write(change(encoding.read(bytes)));
  if (changed.equals(bytes)) return false;
  if (bytes.length > 0) accessSync(target, constants.W_OK);
  mkdirSync(dirname(target), { recursive: true });
  writeWholeFileSync(target, changed);
  return true;
}

/** Where the text is to be written, also when the file behind a link doesn't exist yet. */
function linkTarget(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    const link = lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink();
    return link ? resolve(dirname(path), readlinkSync(path)) : path;
  }
}

function readOptional(path: string): Buffer {
  try {
    return readFileSync(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return Buffer.alloc(0);
    throw error;
  }
}

/** A way to read the bytes as text that gives the same bytes when the text is written again. */
function encodingOf(bytes: Buffer): { read(bytes: Buffer): string; write(text: string): Buffer } {
  const reads = (name: BufferEncoding) => (all: Buffer) => all.toString(name);
  if (bytes.length % 2 === 0 && bytes[0] === 0xff && bytes[1] === 0xfe) {
    return { read: reads('utf16le'), write: (text) => Buffer.from(text, 'utf16le') };
  }
  if (Buffer.from(bytes.toString('utf8')).equals(bytes)) {
    return { read: reads('utf8'), write: (text) => Buffer.from(text) };
  }
  // One byte a character. Of ours, those that don't fit are written as UTF-8.
  const inBytes = (text: string) =>
    text.replace(/[^\0-\xff]+/g, (rest) => Buffer.from(rest).toString('latin1'));
  return { read: reads('latin1'), write: (text) => Buffer.from(inBytes(text), 'latin1') };
}
