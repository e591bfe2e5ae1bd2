import type { CapabilityParams } from '@/common/bridge/bridge-types';

/** A text that the operation can't do without. Nothing else is turned into one: policy has judged only texts. */
export function requiredText(params: CapabilityParams, name: string): string {
  const value = params[name];
  if (typeof value !== 'string' || value === '') throw new Error(`The parameter "${name}" must be a text.`);
  return value;
}

/** Whatever was given, as text. */
export function paramTextOr<D extends string | undefined>(value: unknown, fallback: D): string | D {
  return value === undefined || value === null ? fallback : String(value);
}

/** Models fill in an empty text where they mean to say nothing. */
export const isGiven = (value: unknown): boolean => value !== undefined && value !== null && value !== '';

/** A number, also one that is written as text. A click at no place at all would hit whatever is there. */
export function requiredNumber(params: CapabilityParams, name: string): number {
  const value = numberIn(params[name]);
  if (value === undefined) throw new Error(`The parameter "${name}" must be a number.`);
  return value;
}

/** The number that was given, unless it is none or zero. */
export const numberOr = (value: unknown, fallback: number): number => numberIn(value) || fallback;

function numberIn(value: unknown): number | undefined {
  const given = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '');
  return given && Number.isFinite(Number(value)) ? Number(value) : undefined;
}
