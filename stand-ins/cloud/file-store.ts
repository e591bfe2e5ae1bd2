import { randomUUID } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { mkdir, rename, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { badRequest } from './failure';
import type { StoredFile } from './rows';
import type { Store } from './store';

export interface NewFile {
  /** The record that owns it. */
  owner: string;
  path: string;
  contentType?: string;
}

const TYPES: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  svg: 'image/svg+xml',
  pdf: 'application/pdf',
  json: 'application/json',
  zip: 'application/zip',
  txt: 'text/plain; charset=utf-8',
  md: 'text/markdown; charset=utf-8',
  csv: 'text/csv; charset=utf-8',
  html: 'text/html; charset=utf-8',
  css: 'text/css; charset=utf-8',
  js: 'text/javascript; charset=utf-8',
  mp4: 'video/mp4',
  webm: 'video/webm',
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
  yml: 'text/yaml',
};

export const typeOf = (name: string) =>
  TYPES[name.split('.').at(-1)?.toLowerCase() ?? ''] ?? 'application/octet-stream';

/** A name as one segment of a path. Two names stay two: what an address can't hold is encoded there. */
export const safeName = (name: string) =>
  name
    .split(/[\\/]/)
    .at(-1)!
    .replace(/\p{Cc}/gu, '')
    .replace(/^\s*\.{0,2}\s*$/, 'file');

/** A prefix as the caller means it, without steps that lead out of it. */
export function safePrefix(prefix: string): string {
  const parts = prefix.split('/').filter(Boolean);
  if (parts.some((part) => part === '.' || part === '..')) throw badRequest('This is no place for a file.');
  return parts.join('/');
}

export class FileStore {
  constructor(
    private readonly store: Store,
    private readonly folder: string,
  ) {}

  /** Keeps the bytes as they come. The same path replaces what was there. */
  async save({ owner, path, contentType }: NewFile, bytes: Buffer | Readable): Promise<StoredFile> {
    await mkdir(this.folder, { recursive: true });
    const draft = join(this.folder, `.${randomUUID()}`);
    try {
      await pipeline(Buffer.isBuffer(bytes) ? Readable.from([bytes]) : bytes, createWriteStream(draft));
      const { size } = await stat(draft);
      const file_name = path.split('/').at(-1)!;
      const fields = { path, file_name, content_type: contentType || typeOf(file_name), size };
      const old = this.find(path);
      const file = old ? this.store.change('file', old.id, fields) : this.store.insert('file', owner, fields);
      await rename(draft, this.place(file));
      return file;
    } catch (error) {
      await rm(draft, { force: true });
      throw error;
    }
  }

  find(path: string): StoredFile | undefined {
    return this.store.first('file', { where: { path } });
  }

  /** The bytes, or the part between two offsets, both included. */
  read(file: StoredFile, range?: { start: number; end: number }): Readable {
    return createReadStream(this.place(file), range);
  }

  async remove(file: StoredFile): Promise<void> {
    this.store.remove(file.id);
    await rm(this.place(file), { force: true });
  }

  private place(file: StoredFile): string {
    return join(this.folder, file.id);
  }
}
