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

/** Whether analyses can run on this computer, and what the owner should know first. */
export interface RuntimeDescription {
  python: string;
  available: boolean;
  version: string | null;
  libraries: { name: string; present: boolean }[];
  sandboxed: boolean;
  notes: string[];
}

export const inputReference = (id: string) => `{{inputs.${id}}}`;
export const outputReference = (id: string) => `{{steps.${id}.output}}`;

export const ANALYSIS_MAX_TIMEOUT_MS = 900_000;
