/** Python scripts of an app, put in order by its owner and run on this computer with files and values of the day. */

export type AnalysisInputType = 'file' | 'text' | 'number' | 'select';

export interface AnalysisInput {
  id: string;
  label: string;
  type: AnalysisInputType;
  defaultValue?: string;
  options?: string[];
}

/** Its value can name an input or the output folder of an earlier step. */
export interface AnalysisArgument {
  id: string;
  name: string;
  value: string;
}

export interface AnalysisStep {
  id: string;
  name: string;
  /** Relative to the app's folder, with forward slashes. */
  script: string;
  args: AnalysisArgument[];
  outputName: string;
}

export interface AnalysisWorkflow {
  version: 1;
  id: string;
  name: string;
  description: string;
  createdAt: string;
  updatedAt: string;
  inputs: AnalysisInput[];
  steps: AnalysisStep[];
}

/** How a Python program ended. */
export interface PythonRunResult {
  ok: boolean;
  exitCode: number | null;
  timedOut: boolean;
  durationMs: number;
  stdout: string;
  stderr: string;
  truncated: boolean;
  /** Whether it could write nowhere but in its own folders. */
  sandboxed: boolean;
  error?: string;
}

export interface AnalysisRunStep {
  id: string;
  name: string;
  script: string;
  status: 'waiting' | 'running' | 'completed' | 'failed';
  outputPath: string;
  durationMs?: number;
  /** One sentence on how it ended. */
  summary?: string;
  stdout?: string;
  stderr?: string;
}

export interface AnalysisArtifact {
  name: string;
  localPath: string;
  /** Relative to the run's folder, with forward slashes. */
  path: string;
  size: number;
}

export interface AnalysisRunRecord {
  id: string;
  appId: string;
  runPath: string;
  /** Null for a workflow that was never saved. */
  workflowId: string | null;
  workflowName: string;
  status: 'running' | 'completed' | 'failed';
  startedAt: string;
  inputs: Record<string, string>;
  /** As it was run, whatever became of it since. */
  workflow: AnalysisWorkflow;
  steps: AnalysisRunStep[];
  artifacts: AnalysisArtifact[];
  durationMs?: number;
  error?: string;
}

/** Whether analyses can run on this computer, and what the owner should know first. */
export interface RuntimeDescription {
  python: string;
  available: boolean;
  version: string | null;
  libraries: { name: string; present: boolean }[];
  sandboxed: boolean;
  notes: string[];
}

/** What the owner composes; the daemon makes a whole workflow of it. */
export type AnalysisDraft = Pick<AnalysisWorkflow, 'name' | 'description' | 'inputs' | 'steps'> &
  Partial<AnalysisWorkflow>;

export const inputReference = (id: string) => `{{inputs.${id}}}`;
export const outputReference = (id: string) => `{{steps.${id}.output}}`;

export const ANALYSIS_MAX_TIMEOUT_MS = 900_000;
