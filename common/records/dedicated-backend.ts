/*
 * Describes a project's own backend as schemas: its switches, its functions, its buckets and the
 * objects in one. Each schema is a runtime value, and the type of the same name at the end is
 * derived from it with Read, so a changed field changes both.
 */
import { flag, id, listIn, type Read, record, text, textOr } from './schema';
import { StoredObject } from './stored-object';

/** What only projects with an infrastructure of their own have. */
export const DedicatedBackend = record({
  dedicated: flag(),
  neonBackendFunctionsEnabled: flag(),
  neonBackendStorageEnabled: flag(),
});

export const CloudFunction = record({
  id: id(),
  name: text(),
  slug: textOr(''),
  /** None while it is built. */
  invocation_url: text(),
});

export const ObjectBucket = record({ id: id(), bucket_name: textOr(''), access_level: text() });

export const BucketObjects = record({ objects: listIn(StoredObject) });

export type ObjectBucket = Read<typeof ObjectBucket>;
export type DedicatedBackend = Read<typeof DedicatedBackend>;
export type CloudFunction = Read<typeof CloudFunction>;
export type BucketObjects = Read<typeof BucketObjects>;
