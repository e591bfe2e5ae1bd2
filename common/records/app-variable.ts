import { flag, id, type Read, record, text, textOr } from './schema';

/** An app's variable in the cloud, as lists show it: no value in the clear. */
export const AppVariable = record({
  key: id(),
  isSecret: flag(),
  description: text(),
  masked: textOr(''),
  previewMasked: textOr(''),
  /** Preview and development have a value of their own. */
  hasPreviewOverride: flag(),
});

export type AppVariable = Read<typeof AppVariable>;
