import type { Stamped } from './row';

/** A stored file. Its bytes lie on disk under the record's id, so no name ever becomes a path there. */
export interface StoredFile extends Stamped {
  /** Where it is served, below `/files/`. */
  path: string;
  file_name: string;
  content_type: string;
  size: number;
}

export interface FileRows {
  file: StoredFile;
}
