import { constants } from 'node:fs';
import { copyFile, mkdir, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { ScaffoldResult } from '@/common/apps/scaffold-result';
import { recordOf, textOf } from '@/common/daemon/json.pure';
import { ensureLoginShellPath } from '@/quarn/cli/agent-path';
import { pathKey, pathSeparator, pathText } from '@/quarn/cli/path-variable.pure';
import { appRuntimeEnv } from '@/quarn/daemon/apps/project-runtime';
import { Refusal } from '@/quarn/daemon/server/respond';
import { execCommandLine } from '@/system/login-shell';
import { type RunOptions, runProcess } from '@/system/run-process';
import { exists, isNew, needPath, safeJoin } from './scaffold-util';

/** How a channel's file comes into an app, as the cloud's registry of channels says. */
export interface ChannelPlan {
  /** The file, relative to the app's folder. */
  produces: string;
  /** An adapter that the app's template brings, to be copied. */
  copyFrom?: string;
  /** Else the framework's own generator. */
  command?: string;
}

/** Nothing for a channel that needs no file. */
export function channelPlanOf(channel: unknown): ChannelPlan | undefined {
  const { produces, copyFrom, command } = recordOf(recordOf(channel).scaffold);
  const path = textOf(produces);
  return path === undefined
    ? undefined
    : { produces: path, copyFrom: textOf(copyFrom), command: textOf(command) };
}

const MAX_DETAIL = 2_000;

/** Puts the channel's file into the app, unless it is there: then its owner may have changed it. */
export async function scaffoldChannel(folder: string, plan: ChannelPlan): Promise<ScaffoldResult> {
  const { produces: path, copyFrom, command } = plan;
  const target = await needPath(folder, path, "That channel's file path is not valid.");
  const present: ScaffoldResult = { path, written: false, skipped: 'already-exists' };
  if (await exists(target)) return present;

  if (copyFrom) {
    const source = await safeJoin(folder, copyFrom);
    if (!source || !(await exists(source)))
      throw new Refusal(
        `This app is missing ${copyFrom}, so the channel adapter can't be created. It may have been generated from an older template.`,
      );
    await mkdir(dirname(target), { recursive: true });
    if (!(await isNew(copyFile(source, target, constants.COPYFILE_EXCL)))) return present;
  } else if (command) {
    const { ok, output } = await runCommand(command, folder);
    if (!ok) return { path, written: false, detail: output.slice(-MAX_DETAIL) };
  }
  // A generator can end well and have written somewhere else.
  const isThere = await stat(target).then(
    (entry) => entry.isFile(),
    () => false,
  );
  return isThere
    ? { path, written: true }
    : { path, written: false, detail: `Nothing was created at ${path}.` };
}

const COMMAND_TIMEOUT_MS = 90_000;
const MAX_OUTPUT = 100_000;

/**
 * Runs a command line in an app's folder, where the programs of its packages are at hand. One that asks something fails at
 * once, since nobody could answer.
 */
export async function runCommand(
  command: string,
  cwd: string,
  timeoutMs = COMMAND_TIMEOUT_MS,
): Promise<{ ok: boolean; output: string }> {
  await ensureLoginShellPath();
  const env = appRuntimeEnv(cwd);
  env[pathKey(env)] = [join(cwd, 'node_modules', '.bin'), pathText(env)].join(pathSeparator());
  let output = '';
  const options: RunOptions = {
    cwd,
    env,
    timeoutMs,
    onOutput: (text) => {
      output = (output + text).slice(-MAX_OUTPUT);
    },
  };
  const { ok, timedOut, error } =
    process.platform === 'win32'
      ? await execCommandLine(command, options)
      : await runProcess('/bin/sh', ['-c', command], options);
  const problem = timedOut ? 'Timed out.' : error?.message;
  return { ok, output: problem ? [output, problem].filter(Boolean).join('\n') : output };
}
