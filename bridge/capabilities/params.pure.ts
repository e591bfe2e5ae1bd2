import type { CapabilityParams } from '@/common/bridge/bridge-types';

/** A text that the operation can't do without. Nothing else is turned into one: policy has judged only texts. */
export function requiredText(params: CapabilityParams, name: string): string {
  const value = params[name];
  if (typeof value !== 'string' || value === '') throw new Error(`The parameter "${name}" must be a text.`);
  return value;
}

/** Whatever was given, as text. */
export function textOr<D extends string | undefined>(value: unknown, fallback: D): string | D {
  return value === undefined || value === null ? fallback : String(value);
}

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));
