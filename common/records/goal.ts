import { ConversationArtifact } from './conversation';
import {
  count,
  dictionary,
  flagOrNull,
  id,
  listIn,
  listOf,
  maybe,
  number,
  optional,
  type Read,
  record,
  text,
  textOr,
  texts,
  wordOf,
} from './schema';

const GoalCriterion = record({
  id: id(),
  text: textOr(''),
  /** Nobody has looked while it is unset. */
  met: optional(flagOrNull()),
  note: optional(text()),
  checkedAt: optional(text()),
});

const GoalPart = record({
  name: textOr(''),
  index: count(),
  state: wordOf('waiting', 'working', 'done'),
  total: count(),
  done: count(),
  appIds: optional(texts()),
  estimates: optional(texts()),
  criteria: optional(maybe(listOf(GoalCriterion))),
});

/** Something a project wants, delivered in parts. */
export const Goal = record({
  id: id(),
  title: textOr('Untitled'),
  /** "delivered", "abandoned", or one of the words for a goal that is still worked for. */
  status: textOr(''),
  outcome: optional(text()),
  currentPhase: optional(text()),
  taskTotal: optional(number()),
  taskDone: optional(number()),
  progress: optional(maybe(listOf(GoalPart))),
  /** Where its team talks about it. */
  channel_id: optional(text()),
  project_id: optional(text()),
  projectName: optional(text()),
});

const GoalWork = record({
  tasks: listIn(record({ id: id(), title: textOr('Untitled'), status: textOr(''), role: text() })),
  artifacts: listIn(ConversationArtifact),
});

/** What was done and made for each part of a goal, by its name. */
export const EvidenceByPart = dictionary(GoalWork);

export type GoalCriterion = Read<typeof GoalCriterion>;
export type GoalPart = Read<typeof GoalPart>;
export type Goal = Read<typeof Goal>;
export type EvidenceByPart = Read<typeof EvidenceByPart>;
