/** Reading of JSON that others wrote: every field is checked before it is believed. */

/** Whether a parsed JSON value is an object with fields: no list, no null. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The object, or an empty one for anything else. */
export const recordOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {});

/** What a text spells out, or nothing. Editors on Windows put a mark in front of it. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text.startsWith('\uFEFF') ? text.slice(1) : text);
  } catch {
    return undefined;
  }
}

/** All that could be a number in a JSON text. Texts are matched, too, so that none is found inside them. */
export const TEXT_OR_NUMBER = /"[^"\\]*(?:\\.[^"\\]*)*"|-?\d[\d.eE+-]*/g;

const isTooLong = (part: string) => /^-?\d+$/.test(part) && !Number.isSafeInteger(Number(part));

/**
 * The same for what people and other services write. A number holds some 16 digits here, so an id that has more of them would
 * become another one: it is read as a text.
 */
export function parseExactly(text: string): unknown {
  const value = parseJson(text);
  // In what is no JSON, such as a text that somebody still types, each quote would be followed to the end.
  if (value === undefined || !/\d{16}/.test(text)) return value;
  return parseJson(text.replace(TEXT_OR_NUMBER, (part) => (isTooLong(part) ? `"${part}"` : part)));
}

/** The body of an answer: what its text spells out, or the text itself where that is no JSON. */
export function jsonOrText(text: string): unknown {
  const value = parseJson(text);
  return value === undefined ? text || undefined : value;
}

/** The object that a text spells out, or nothing. */
export function parseRecord(text: string): Record<string, unknown> | undefined {
  const body = text.trim();
  // Long output is asked line by line, and a failed reading costs more than a look.
  const value = body.startsWith('{') ? parseJson(body) : undefined;
  return isRecord(value) ? value : undefined;
}

/** A text as it stands, also an empty one. */
export const anyText = (value: unknown) => (typeof value === 'string' ? value : undefined);

/** A text that isn't empty, as it stands. */
export const textOf = (value: unknown) => (typeof value === 'string' && value !== '' ? value : undefined);

/** A text as it stands, when it says something. */
export const proseIn = (value: unknown) => (firstText(value) ? anyText(value) : undefined);

/** The first of the values that is a text and says something, trimmed. */
export function firstText(...values: unknown[]): string | undefined {
  for (const value of values) if (typeof value === 'string' && value.trim() !== '') return value.trim();
  return undefined;
}

/** A record without the members that are undefined, so that nobody takes them for a choice. */
export const given = <T extends object>(record: { [Name in keyof T]: T[Name] | undefined }) =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T;
