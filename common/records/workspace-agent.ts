import {
  count,
  flag,
  id,
  listIn,
  oneOf,
  optional,
  optionalText,
  type Read,
  record,
  text,
  textOr,
  wordOf,
} from './schema';

/** What a project's own agents on this computer are, and what they do by themselves. Each is a file that people may edit. */

export const WorkspaceSubAgent = record({
  id: id(),
  name: textOr(''),
  domain: textOr(''),
  description: textOr(''),
  enabled: flag(true),
  icon: textOr(''),
  color: textOr(''),
  category: wordOf('general', 'computer'),
  projectId: textOr(''),
  coreApiAgentId: text(),
  createdAt: textOr(''),
  updatedAt: textOr(''),
  syncedAt: text(),
  systemPrompt: textOr(''),
  model: textOr(''),
  provider: textOr('openrouter'),
  localDirectory: textOr(''),
  imageUrl: text(),
});

const CronJobRun = record({
  id: id(),
  startedAt: textOr(''),
  completedAt: text(),
  status: wordOf('failed', 'running', 'success'),
  taskId: text(),
  error: text(),
});

export const WorkspaceCronJob = record({
  id: id(),
  projectId: textOr(''),
  /** Whose it is: it rests while somebody else is signed in. One that was written by hand is its first user's. */
  account: optionalText(),
  name: textOr(''),
  agentMessage: textOr(''),
  enabled: flag(),
  intervalValue: count(),
  /** Null where somebody wrote another one by hand: such a job never runs. */
  intervalUnit: oneOf('minutes', 'hours', 'days'),
  /** At which one of its days a job of days begins. */
  hour: count(),
  /** What its tasks run on; without one, the cloud decides. */
  model: optionalText(),
  createdAt: textOr(''),
  updatedAt: textOr(''),
  lastRunAt: optional(text()),
  runHistory: listIn(CronJobRun),
});

const GoalHeartbeat = record({
  id: id(),
  timestamp: textOr(''),
  taskId: text(),
  status: wordOf('failed', 'success'),
  summary: text(),
});

export const WorkspaceGoal = record({
  id: id(),
  projectId: textOr(''),
  /** As for jobs. */
  account: optionalText(),
  name: textOr(''),
  description: textOr(''),
  successCriteria: textOr(''),
  agentMessage: textOr(''),
  /** As for jobs. */
  model: optionalText(),
  heartbeatIntervalMinutes: count(),
  status: wordOf('paused', 'active', 'completed'),
  primaryTaskId: textOr(''),
  deviceId: text(),
  createdAt: textOr(''),
  updatedAt: textOr(''),
  history: listIn(GoalHeartbeat),
});

export type WorkspaceSubAgent = Read<typeof WorkspaceSubAgent>;
export type CronJobRun = Read<typeof CronJobRun>;
export type WorkspaceCronJob = Read<typeof WorkspaceCronJob>;
export type GoalHeartbeat = Read<typeof GoalHeartbeat>;
export type WorkspaceGoal = Read<typeof WorkspaceGoal>;
export type GoalStatus = WorkspaceGoal['status'];
