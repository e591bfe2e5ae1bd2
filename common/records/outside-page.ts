import { record, text } from './schema';

/** A page of another company, on which the owner goes on. */
export const OutsidePage = record({ url: text() });
