import {
  dictionary,
  either,
  flag,
  flagOrNull,
  id,
  listOf,
  optional,
  optionalText,
  type Read,
  record,
  shaped,
  text,
  textOr,
  withDefault,
} from './schema';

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

/** The same as the cloud keeps it, with its values in the clear: no page or shell is given this. */
export const StoredVariable = record({
  key: id(),
  value: optionalText(),
  previewValue: optionalText(),
  /** None where the cloud names the variable alone, which isn't the same as an empty one. */
  valuesByTarget: withDefault(dictionary(optionalText()), {}),
  description: text(),
  isSecret: flag(),
  hasPreviewOverride: optional(flagOrNull()),
});

/** The list came in two shapes over time. */
export const StoredVariables = either(
  listOf(StoredVariable),
  shaped(record({ envs: listOf(StoredVariable) }), ({ envs }) => envs),
);

/** One value in the clear. An empty one isn't the same as none. */
export const AppVariableValue = record({
  value: optionalText(),
  previewValue: optionalText(),
  hasPreviewOverride: optional(flagOrNull()),
  isSecret: optional(flagOrNull()),
  description: optionalText(),
});

export type AppVariableValue = Read<typeof AppVariableValue>;
export type StoredVariable = Read<typeof StoredVariable>;
export type AppVariable = Read<typeof AppVariable>;

/** A value to keep, and for which sites; without any, for all of them. */
export interface SentVariable {
  key: string;
  value: string;
  target?: readonly string[];
  isSecret?: boolean;
  description?: string;
}
