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
 * installation. In our own folder nobody else can have put one.
 */
const trust = (cwd: string) => (isInside(appsRoot(), cwd) ? ['-c', 'safe.directory=*'] : []);

/** Runs git in a folder. Never rejects; writers of a repository also hold its folder lock. */
export function runGit(cwd: string, args: readonly string[], options: GitOptions = {}): Promise<RunResult> {
  const { env, ...run } = options;
  return runProcess(gitPath(), [...trust(cwd), ...args], {
    timeoutMs: GIT_TIMEOUT_MS,
    ...run,
    cwd,
    env: { ...MEMORY, ...gitEnv(), ...env },
  });
}
