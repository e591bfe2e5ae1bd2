import { flag, id, listIn, number, optionalText, type Read, record, textOr, wordOf } from './schema';

/** A chat service on which people can reach an agent app. */
export const OfferedChannel = record({
  id: id(),
  label: textOr(''),
  description: optionalText(),
  /** How much its owner has to do before it answers there. */
  requiredSteps: number(),
});

/** One on which it is reached. */
export const AttachedChannel = record({ channelId: id(), label: textOr(''), configured: flag() });

/** Something that its owner does at the chat service. */
export const ChannelSetupStep = record({
  id: id(),
  title: textOr(''),
  description: optionalText(),
  status: wordOf('todo', 'done'),
  /** Whether it can be looked up that it is done. */
  verifiable: flag(),
  /** An address to be entered there. */
  url: optionalText(),
});

const ChannelCredential = record({
  key: id(),
  label: textOr(''),
  secret: flag(),
  /** It was entered before. It is never read back. */
  set: flag(),
});

/** What a chat service wants before people reach the app on it. */
export const ChannelNeeds = record({ steps: listIn(ChannelSetupStep), env: listIn(ChannelCredential) });

export type ChannelNeeds = Read<typeof ChannelNeeds>;
export type OfferedChannel = Read<typeof OfferedChannel>;
export type AttachedChannel = Read<typeof AttachedChannel>;
export type ChannelSetupStep = Read<typeof ChannelSetupStep>;
export type ChannelCredential = Read<typeof ChannelCredential>;
