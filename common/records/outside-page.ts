import { type Read, record, text } from './schema';

/** A page of another company, on which the owner goes on. */
export const OutsidePage = record({ url: text() });
export type OutsidePage = Read<typeof OutsidePage>;
