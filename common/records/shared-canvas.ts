import { anything, listIn, type Read, record, text, textOr } from './schema';

/** The design board as people without Brimlet see it; without a date nothing is shared. */
export const SharedCanvas = record({ publishedAt: textOr(''), url: text(), pages: listIn(anything()) });

export type SharedCanvas = Read<typeof SharedCanvas>;
