import type { AppVariable, AppVariableValue } from '@/common/records/app-variable';
import { anyPattern } from '@/common/text/any-pattern.pure';
import { NAMES_A_SECRET } from '@/common/text/masked.pure';
/** All of one variable. A save writes all of it, so that no value is lost that wasn't touched. */
export interface EnvVariable {
  key: string;
  /** Null where it has none, which isn't the same as an empty one. */
  value: string | null;
  previewValue: string | null;
  hasPreviewOverride: boolean;
  isSecret: boolean;
  description: string;
}

export function revealedVariable(summary: AppVariable, reply: AppVariableValue): EnvVariable {
  const value = reply.value ?? null;
  return {
    key: summary.key,
    value,
    previewValue: reply.previewValue ?? value,
    hasPreviewOverride: reply.hasPreviewOverride ?? summary.hasPreviewOverride,
    isSecret: reply.isSecret ?? summary.isSecret,
    description: reply.description ?? summary.description ?? '',
  };
}

/** What the cloud is told of a variable: one value for everything, or one for customers and one for everybody else. */
export function envEntries({
  key,
  value,
  previewValue,
  hasPreviewOverride,
  isSecret,
  description,
}: EnvVariable) {
  const entry = (text: string | null, target: string[]) =>
    text === null ? [] : [{ key, value: text, isSecret, description, target }];
  return hasPreviewOverride
    ? [...entry(value, ['production']), ...entry(previewValue, ['preview', 'development'])]
    : entry(value, ['production', 'preview', 'development']);
}

const SECRET_NAME = anyPattern('i', [NAMES_A_SECRET, /key$|private/i]);
/** An address that carries its password, as those of databases do. */
const SIGNED_IN = /:\/\/[^/\s@]*:[^/\s@]+@/;

/** Whether a setting is only shown when somebody asks for it. */
export const isSecretSetting = (name: string, value = ''): boolean =>
  SECRET_NAME.test(name) || SIGNED_IN.test(value);

/** Blanks and line breaks around a value came along as it was copied. A text of several lines is kept as it is: some end so. */
export const withoutEdges = (value: string): string => {
  const line = value.trim();
  return line.includes('\n') ? value : line;
};
