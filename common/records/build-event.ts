import { id, listIn, optionalText, type Read, record, textOr, wordOf } from './schema';

/** A build of a phone app, or an update of its test app, as the cloud keeps it for the app's history. */
export const BuildEvent = record({
  kind: wordOf('build', 'publish'),
  jobId: id(),
  appId: textOr(''),
  status: wordOf('running', 'succeeded', 'failed', 'cancelled'),
  startedAt: textOr(''),
  finishedAt: optionalText(),
  error: optionalText(),
  platform: optionalText(),
  profile: optionalText(),
  artifactUrl: optionalText(),
  buildUrl: optionalText(),
  channel: optionalText(),
  updateGroupId: optionalText(),
});

export const BuildEvents = record({ events: listIn(BuildEvent) });

export type BuildEvent = Read<typeof BuildEvent>;
