import { id, listIn, optionalText, type Read, record } from './schema';

/** One of the files that tell an app of its project's brand. */
const BrandFile = record({ path: id(), contents: id() });

export const BrandFiles = record({
  files: listIn(BrandFile),
  /** "no-settings" when the project has no business details yet. */
  reason: optionalText(),
});

export type BrandFile = Read<typeof BrandFile>;
export type BrandFiles = Read<typeof BrandFiles>;
