import { flag, id, listOf, optionalText, type Read, record, text, textOr, withDefault } from './schema';

const Credential = record({ key: id(), label: textOr(''), secret: flag() });

/** A chat service on which the project can answer. */
export const ChatProvider = record({
  id: id(),
  name: textOr(''),
  /** "provider"; the same list also has the project's own rooms. */
  kind: text(),
  connected: flag(),
  account: text(),
  /** What it wants to be given. */
  credentials: withDefault(listOf(Credential), [{ key: 'token', label: 'Access token', secret: true }]),
});

/** Whether a service takes the keys that it was given. */
export const ChatCheck = record({ ok: flag(), message: optionalText() });

export type ChatProvider = Read<typeof ChatProvider>;
export type ChatCheck = Read<typeof ChatCheck>;
