import { optional, optionalText, type Read, record, textOr, texts } from './schema';

/** What a message mentions, beside its text. */
export const MessageMention = record({
  /** A mention type, or `agent_cloud_identity`. */
  type: textOr(''),
  label: textOr(''),
  value: textOr(''),
  note: optionalText(),
  role: optionalText(),
  handle: optionalText(),
  imageUrl: optionalText(),
  description: optionalText(),
  provider: optionalText(),
  model: optionalText(),
  /** Which questions the message answers, by id. */
  asks: optional(texts()),
});

export type MessageMention = Read<typeof MessageMention>;
