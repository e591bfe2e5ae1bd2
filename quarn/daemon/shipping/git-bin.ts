import { spawnSync } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { devOnlyEnv } from '@/system/dev-only-env';
import { type Installation, installation } from '@/system/installation';
import {
  composeGitEnv,
  gitBashIn,
  gitBinaryIn,
  gitExecDirIn,
  gitRootFrom,
  gitTemplateDirIn,
  joinSearchPath,
  pathKeyOf,
  type ResolvedGit,
  splitPath,
} from './git-env.pure';

/**
 * One answer to "which git" for the whole process. The app ships its own and prefers it: most users never
 * installed one, and a git that differs from machine to machine is the source of every odd failure.
 */

export const NO_GIT_MESSAGE =
  "Brimlet can't find the tools it uses to save and move your code. Reinstalling Brimlet should fix it.";

const PACKAGED_DIR = 'git';
const PROBE_TIMEOUT_MS = 5_000;

let resolved: ResolvedGit | null | undefined;
const workingOnPath = new Map<string, string | null>();

/** Resolved at the first call, then remembered: a git installed meanwhile is seen at the next start. */
export function gitBin(): ResolvedGit | null {
  if (resolved === undefined) resolved = resolveGit();
  return resolved;
}

/** The program to run. Without any git this fails as an ordinary "not found". */
export const gitPath = () => gitBin()?.path ?? 'git';

export function resetGitBinCache(): void {
  resolved = undefined;
  workingOnPath.clear();
}

function resolveGit(): ResolvedGit | null {
  const at = (path: string | null | undefined, source: 'override' | 'bundled'): ResolvedGit | null => {
    const version = path && probe(path);
    return path && version ? { path, source, version, binDir: dirname(path) } : null;
  };
  const own = at(devOnlyEnv('BRIMLET_GIT'), 'override') ?? at(bundledGitPath(), 'bundled');
  if (own) return own;
  const version = probe('git');
  return version ? { path: 'git', source: 'system', version, binDir: '' } : null;
}

/** Existing is never enough: the stub of a system without developer tools exists and fails. */
function probe(command: string): string | undefined {
  const { status, stdout } = spawnSync(command, ['--version'], {
    timeout: PROBE_TIMEOUT_MS,
    windowsHide: true,
    stdio: ['ignore', 'pipe', 'ignore'],
    encoding: 'utf8',
  });
  return status === 0 ? stdout.trim() || undefined : undefined;
}

/** The git that ships with the app: in its resources, or in a checkout's `resources/` during development. */
export function bundledGitPath(
  { isPackaged, resourcesPath = '', cwd = process.cwd() }: Installation & { cwd?: string } = installation(),
): string | null {
  const path = gitBinaryIn(join(isPackaged ? resourcesPath : join(cwd, 'resources'), PACKAGED_DIR));
  return isFile(path) ? path : null;
}

const isFile = (path: string) => statSync(path, { throwIfNoEntry: false })?.isFile() ?? false;

// Environments

/** Who commits. The hosting service refuses commits of people it doesn't know, so a deployment sets its own. */
const identity = () => ({
  name: process.env.BRIMLET_COMMIT_NAME || 'Brimlet',
  email: process.env.BRIMLET_COMMIT_EMAIL || 'brimlet@localhost',
});

/** The environment for one git call of the daemon. */
export function gitEnv(env: NodeJS.Dict<string> = process.env): NodeJS.Dict<string> {
  const git = gitBin();
  const root = git?.source === 'bundled' ? gitRootFrom(git.path) : undefined;
  const templateDir = root && gitTemplateDirIn(root);
  // On Linux it doesn't look where the system keeps them.
  const certificates = root && join(root, 'ssl', 'cacert.pem');
  return composeGitEnv(env, {
    identity: identity(),
    ...(root
      ? {
          shipped: {
            execDir: gitExecDirIn(root),
            ...(templateDir && existsSync(templateDir) ? { templateDir } : {}),
            ...(certificates && existsSync(certificates) ? { certificates } : {}),
          },
        }
      : {}),
  });
}

/**
 * The environment of a child that may run git. The user's own working git keeps answering, unless
 * `first` puts ours in front; a machine without one gets ours either way.
 */
export function withGitOnPath(
  env: NodeJS.Dict<string> = process.env,
  { first = false }: { first?: boolean } = {},
): NodeJS.Dict<string> {
  const binDir = gitBin()?.binDir;
  if (!binDir) return env;
  const { GIT_EXEC_PATH, GIT_TEMPLATE_DIR, GIT_SSL_CAINFO } = gitEnv(env);
  const result: NodeJS.Dict<string> = {
    ...env,
    ...(GIT_EXEC_PATH ? { GIT_EXEC_PATH } : {}),
    ...(GIT_TEMPLATE_DIR ? { GIT_TEMPLATE_DIR } : {}),
    ...(GIT_SSL_CAINFO ? { GIT_SSL_CAINFO } : {}),
  };
  const key = pathKeyOf(env);
  const entries = splitPath(env[key]);
  const others = entries.filter((entry) => entry !== binDir);
  const keepTheirs = !first && workingGitOnPath(joinSearchPath(others)) !== null;
  if (!keepTheirs) result[key] = joinSearchPath([binDir, ...others]);
  else if (!entries.includes(binDir)) result[key] = joinSearchPath([...entries, binDir]);
  return result;
}

/** The environment of an agent: the product's git first, under the product's name, never asking anything. */
export const agentGitEnv = (env: NodeJS.Dict<string> = process.env) => {
  const own = withGitOnPath(gitEnv(env), { first: true });
  if (process.platform !== 'win32' || env[GIT_BASH]) return own;
  const bash = gitBashIn(splitPath(env[pathKeyOf(env)]), isFile);
  return bash ? { ...own, [GIT_BASH]: bash } : own;
};

/** The same for a turn. In folders of the owner's own, commits are theirs: made by their name and their settings. */
export const turnGitEnv = (env: NodeJS.Dict<string>, ownFolders: readonly string[] = []) =>
  ownFolders.length > 0 ? withGitOnPath(env) : agentGitEnv(env);

/** Claude Code works in the Bash that comes with git, and looks for it beside the first one on the PATH. Ours has none. */
const GIT_BASH = 'CLAUDE_CODE_GIT_BASH_PATH';

/** The first git on a PATH that really runs. */
export function workingGitOnPath(path: string): string | null {
  const known = workingOnPath.get(path);
  if (known !== undefined) return known;
  const names = process.platform === 'win32' ? ['git.exe', 'git.cmd'] : ['git'];
  const found =
    splitPath(path)
      .flatMap((folder) => names.map((name) => join(folder, name)))
      .find((candidate) => isFile(candidate) && !isOffer(candidate) && probe(candidate)) ?? null;
  workingOnPath.set(path, found);
  return found;
}

/** Whatever it is asked, the git of a Mac without developer tools opens a box that offers them. */
const isOffer = (path: string): boolean =>
  process.platform === 'darwin' &&
  path === '/usr/bin/git' &&
  spawnSync('xcode-select', ['-p'], { timeout: PROBE_TIMEOUT_MS, stdio: 'ignore' }).status !== 0;
