import { ANALYSIS_MAX_TIMEOUT_MS, type PythonRunResult } from '@/common/apps/analysis';
import { ensureLoginShellPath } from '@/quarn/cli/agent-path';
import { appRuntimeEnv, ownPython, systemPython } from '@/quarn/daemon/apps/project-runtime';
import { runProcess } from '@/system/run-process';
import { canConfine, confine } from './sandbox/landlock';
import * as seatbelt from './sandbox/seatbelt';

/** Runs Python of an app on this computer, for a limited time, and says how it ended to somebody who didn't write it. */

const DEFAULT_TIMEOUT_MS = 300_000;
export const MAX_TIMEOUT_MS = ANALYSIS_MAX_TIMEOUT_MS;
/** Kept of each output, in characters, from its beginning. */
const MAX_OUTPUT = 131_072;

function resolveTimeout(requested: unknown): number {
  const wanted = Number(requested ?? Number.NaN);
  if (!Number.isFinite(wanted) || wanted <= 0) return DEFAULT_TIMEOUT_MS;
  return Math.min(MAX_TIMEOUT_MS, Math.max(1_000, Math.round(wanted)));
}

/** As for an app itself. What an analysis needs may also lie in a `venv` that somebody made by hand. */
export const resolvePython = (appDir: string): string =>
  ownPython(appDir) ?? ownPython(appDir, 'venv') ?? systemPython();

/** Whether what runs in the app's folder is kept from writing elsewhere. */
export async function isConfined(appDir: string): Promise<boolean> {
  if (process.platform !== 'linux') return seatbelt.isSandboxAvailable();
  return canConfine(resolvePython(appDir), appRuntimeEnv(appDir));
}

interface PythonRun {
  /** The app's folder. */
  cwd: string;
  timeoutMs?: unknown;
  env?: Record<string, string>;
}

/** The code is handed over by standard input: no file of it is left behind. */
export const runAnalysis = ({ code, ...run }: PythonRun & { code: string }): Promise<PythonRunResult> =>
  runPython(['-'], run, code);

export const runAnalysisScript = ({
  script,
  args = [],
  ...run
}: PythonRun & { script: string; args?: string[] }): Promise<PythonRunResult> =>
  runPython([script, ...args], run);

async function runPython(
  program: string[],
  { cwd, timeoutMs, env }: PythonRun,
  input?: string,
): Promise<PythonRunResult> {
  const started = Date.now();
  await ensureLoginShellPath();
  const python = resolvePython(cwd);
  const args = ['-u', ...program];
  const sandboxed = await isConfined(cwd);
  const linux = sandboxed && process.platform === 'linux';
  const spawn = linux ? confine(python, args, cwd) : seatbelt.wrapSpawn(python, args, cwd);
  const result = await runProcess(spawn.command, spawn.args, {
    cwd,
    // The app's own settings, such as the way to its database; none of Brimlet's.
    env: { ...appRuntimeEnv(cwd), ...env, PYTHONDONTWRITEBYTECODE: '1', PYTHONIOENCODING: 'utf-8' },
    timeoutMs: resolveTimeout(timeoutMs),
    maxChars: MAX_OUTPUT,
    input,
  });
  return {
    ok: result.ok,
    exitCode: result.code,
    timedOut: result.timedOut,
    durationMs: Date.now() - started,
    stdout: result.stdout,
    stderr: result.stderr,
    truncated: result.truncated,
    sandboxed,
    ...(result.error && { error: result.error.message }),
  };
}

/** One sentence for the owner. */
export function summariseRun(run: PythonRunResult): string {
  if (run.error) return run.error;
  if (run.timedOut)
    return `It was still running after ${Math.round(run.durationMs / 1000)} seconds, so we stopped it.`;
  if (run.ok) return 'It finished.';
  const reason = run.stderr.trim().split('\n').at(-1)?.trim();
  return reason
    ? `It stopped with an error: ${reason}`
    : `It stopped with exit code ${run.exitCode ?? 'unknown'}.`;
}
