import { flagOrNull, id, listIn, type Read, record, text, textOr } from './schema';

/** One thing that somebody of the team has done. */
const ActivityEntry = record({
  id: id(),
  role: text(),
  agentType: text(),
  agentModel: text(),
  agentEffort: text(),
  taskId: text(),
  taskRef: text(),
  title: text(),
  source: text(),
  at: textOr(''),
});

/** Some of them, the newest first. */
export const ActivityPage = record({ rows: listIn(ActivityEntry), hasMore: flagOrNull() });

export type ActivityPage = Read<typeof ActivityPage>;
export type ActivityEntry = Read<typeof ActivityEntry>;
