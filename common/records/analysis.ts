import {
  count,
  dictionary,
  id,
  listIn,
  listOf,
  optional,
  optionalText,
  type Read,
  record,
  text,
  textOr,
  texts,
  withDefault,
  wordOf,
} from './schema';

/** Python scripts of an app, put in order by its owner and run on this computer with files and values of the day. */

const AnalysisInput = record({
  id: id(),
  label: textOr(''),
  type: wordOf('text', 'file', 'number', 'select'),
  defaultValue: optionalText(),
  options: optional(texts()),
});

const AnalysisArgument = record({
  id: textOr(''),
  name: textOr(''),
  /** It can name an input or the output folder of an earlier step. */
  value: textOr(''),
});

const AnalysisStep = record({
  id: id(),
  name: textOr(''),
  /** Relative to the app's folder, with forward slashes. */
  script: textOr(''),
  args: listIn(AnalysisArgument),
  outputName: textOr(''),
});

const DRAFT = {
  name: textOr(''),
  description: textOr(''),
  inputs: listIn(AnalysisInput),
  steps: listIn(AnalysisStep),
};

/** What the owner composes; the daemon makes a whole workflow of it. */
export const AnalysisDraft = record(DRAFT);

const AnalysisWorkflow = record({
  ...DRAFT,
  version: count(1),
  id: id(),
  createdAt: textOr(''),
  updatedAt: textOr(''),
});

const AnalysisRunStep = record({
  id: id(),
  name: textOr(''),
  script: textOr(''),
  status: wordOf('waiting', 'running', 'completed', 'failed'),
  outputPath: textOr(''),
  durationMs: optional(count()),
  /** One sentence on how it ended. */
  summary: optionalText(),
  stdout: optionalText(),
  stderr: optionalText(),
});

const AnalysisArtifact = record({
  name: textOr(''),
  localPath: textOr(''),
  /** Relative to the run's folder, with forward slashes. */
  path: textOr(''),
  size: count(),
});

export const AnalysisRunRecord = record({
  id: id(),
  appId: textOr(''),
  runPath: textOr(''),
  /** Null for a workflow that was never saved. */
  workflowId: text(),
  workflowName: textOr(''),
  status: wordOf('failed', 'running', 'completed'),
  startedAt: textOr(''),
  inputs: withDefault(dictionary(textOr('')), {}),
  /** As it was run, whatever became of it since. */
  workflow: AnalysisWorkflow,
  steps: listOf(AnalysisRunStep),
  artifacts: listOf(AnalysisArtifact),
  durationMs: optional(count()),
  error: optionalText(),
});

export type AnalysisInput = Read<typeof AnalysisInput>;
export type AnalysisArgument = Read<typeof AnalysisArgument>;
export type AnalysisStep = Read<typeof AnalysisStep>;
export type AnalysisDraft = Read<typeof AnalysisDraft>;
export type AnalysisWorkflow = Read<typeof AnalysisWorkflow>;
export type AnalysisRunStep = Read<typeof AnalysisRunStep>;
export type AnalysisArtifact = Read<typeof AnalysisArtifact>;
export type AnalysisRunRecord = Read<typeof AnalysisRunRecord>;
