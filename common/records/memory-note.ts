import { anything, id, listIn, listOf, number, type Read, record, text, textOr } from './schema';

/** A note about a project, for whoever works there next. */
export const KeptNote = record({ id: id(), status: textOr('unknown') });

const FoundNote = record({
  id: textOr(''),
  title: text(),
  memory: text(),
  chunk: text(),
  summary: text(),
  /** How well it fits what was asked, from 0 to 1. */
  similarity: number(),
});

/** Notes, found by their words. */
export const FoundNotes = record({ results: listOf(FoundNote) });

const FoundDocument = record({ title: text(), summary: text(), chunks: listIn(anything()) });

/** The documents of a project, found the same way. */
export const FoundDocuments = record({ results: listOf(FoundDocument) });

export type FoundNote = Read<typeof FoundNote>;
export type FoundDocument = Read<typeof FoundDocument>;
export type KeptNote = Read<typeof KeptNote>;
export type FoundNotes = Read<typeof FoundNotes>;
