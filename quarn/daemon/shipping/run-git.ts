import { dirname } from 'node:path';
import { appsRoot } from '@/system/home-paths';
import { type RunOptions, type RunResult, runProcess } from '@/system/run-process';
import { isInside } from '@/system/safe-path';
import { gitEnv, gitPath } from './git-bin';

const GIT_TIMEOUT_MS = 60_000;

export interface GitOptions extends Omit<RunOptions, 'cwd' | 'env'> {
  /** Variables on top of those every git call gets, such as `GIT_INDEX_FILE`. */
  env?: NodeJS.Dict<string>;
}

/**
 * Git takes memory for each file and gives it back. On Linux that can cost more than all it does with the file, unless what
 * was given back is kept for the next one.
 */
const MEMORY = { MALLOC_TRIM_THRESHOLD_: '100000000' };

/**
 * Git refuses a repository whose files belong to another user of the computer, as all do that came over from an earlier
 * installation. In our own folder nobody else can have put one; further up, where git would look next, they can.
 */
const TRUST = ['-c', 'safe.directory=*'];
const nothingAbove = () => ({ GIT_CEILING_DIRECTORIES: dirname(appsRoot()) });

/** Runs git in a folder. Never rejects; writers of a repository also hold its folder lock. */
export function runGit(cwd: string, args: readonly string[], options: GitOptions = {}): Promise<RunResult> {
  const { env, ...run } = options;
  const isOurs = isInside(appsRoot(), cwd);
  return runProcess(gitPath(), [...(isOurs ? TRUST : []), ...args], {
    timeoutMs: GIT_TIMEOUT_MS,
    ...run,
    cwd,
    env: { ...MEMORY, ...gitEnv(), ...(isOurs && nothingAbove()), ...env },
  });
}
