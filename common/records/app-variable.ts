import { flag, flagOrNull, id, optional, optionalText, type Read, record, text, textOr } from './schema';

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

/** One value in the clear. An empty one isn't the same as none. */
export const AppVariableValue = record({
  value: optionalText(),
  previewValue: optionalText(),
  hasPreviewOverride: optional(flagOrNull()),
  isSecret: optional(flagOrNull()),
  description: optionalText(),
});

export type AppVariableValue = Read<typeof AppVariableValue>;
export type AppVariable = Read<typeof AppVariable>;
