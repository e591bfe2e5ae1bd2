import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { NOT_RUN, type RunOptions, type RunResult, runProcess, startProcess } from '@/system/run-process';
import { execTargetFor } from './exec-target.pure';

export type ToolRunOptions = Omit<RunOptions, 'windowsVerbatimArguments'>;

/** Runs an outside tool by its bare name to its end, on every platform. Never rejects. */
export function runAgentTool(
  name: string,
  args: readonly string[],
  options: ToolRunOptions = {},
): Promise<RunResult> {
  const { command, args: actual, start, problem } = prepare(name, args, options.env);
  if (problem) return Promise.resolve({ ...NOT_RUN, stderr: problem, error: new Error(problem) });
  return runProcess(command, actual, { ...options, ...start });
}

/** Starts an outside tool that is talked to while it runs. Throws when it can't take these arguments. */
export function startAgentTool(
  name: string,
  args: readonly string[],
  options: { cwd?: string; env?: NodeJS.Dict<string> } = {},
): ChildProcessWithoutNullStreams {
  const { command, args: actual, start, problem } = prepare(name, args, options.env);
  if (problem) throw new Error(problem);
  return startProcess(command, actual, { ...options, ...start });
}

function prepare(name: string, args: readonly string[], env: NodeJS.Dict<string> = process.env) {
  const target = execTargetFor(name, args, { env });
  return {
    command: target.command,
    args: target.args,
    problem: target.problem,
    start: {
      env: { ...env, ...target.env },
      windowsVerbatimArguments: target.windowsVerbatimArguments,
    },
  };
}
