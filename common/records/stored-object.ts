import { id, listIn, numeric, type Read, record, text, textOr } from './schema';

/** A file that a project's apps keep. Its key reads like a path. */
export const StoredObject = record({
  key: id(),
  url: textOr(''),
  size: numeric(),
  lastModified: text(),
});

export const StoredObjects = record({ files: listIn(StoredObject) });

/** All of them together. */
export const StorageTotals = record({ totalFiles: numeric(), totalSize: numeric() });

/** A file that was just sent there, or for the account itself. */
export const SentFile = record({ url: id() });

/** Where a project's files lie. */
export const ProjectStorage = record({ bucket: id() });

export type SentFile = Read<typeof SentFile>;
export type StoredObject = Read<typeof StoredObject>;
export type StoredObjects = Read<typeof StoredObjects>;
export type StorageTotals = Read<typeof StorageTotals>;
export type ProjectStorage = Read<typeof ProjectStorage>;
