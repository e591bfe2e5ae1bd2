import { dirname, join, win32 } from 'node:path';

/** The git that this process uses. */
export interface ResolvedGit {
  path: string;
  source: 'override' | 'bundled' | 'system';
  version: string;
  /** Empty for the system's git, which is found through PATH. */
  binDir: string;
}

/** The Bash that came with a git of the user's own on Windows, wherever that was installed. */
export function gitBashIn(path: readonly string[], isFile: (path: string) => boolean): string | undefined {
  return path
    .filter((folder) => isFile(win32.join(folder, 'git.exe')))
    .flatMap((folder) => ['.', '../bin', '../../bin'].map((way) => win32.join(folder, way, 'bash.exe')))
    .find(isFile);
}

// The layout of the portable git that ships with the app

const win32GitSubfolder = (arch: string) => ({ x64: 'mingw64', arm64: 'clangarm64' })[arch] ?? 'mingw32';

const inside = (root: string, platform: string, arch: string) =>
  platform === 'win32' ? join(root, win32GitSubfolder(arch)) : root;

export const gitBinaryIn = (root: string, platform: string = process.platform) =>
  platform === 'win32' ? join(root, 'cmd', 'git.exe') : join(root, 'bin', 'git');

export const gitExecDirIn = (
  root: string,
  platform: string = process.platform,
  arch: string = process.arch,
) => join(inside(root, platform, arch), 'libexec', 'git-core');

export const gitTemplateDirIn = (
  root: string,
  platform: string = process.platform,
  arch: string = process.arch,
) => join(inside(root, platform, arch), 'share', 'git-core', 'templates');

/** The launcher sits one folder below the root in both layouts. */
export const gitRootFrom = (launcher: string) => dirname(dirname(launcher));

// The environment of a git call

/** Below a file there is nothing, and nobody can put anything there: neither another user nor an agent. */
const NOWHERE = join(process.execPath, 'none');

/** So that nothing of the user's own configuration acts on our commits. */
const CONFIG_OVERRIDES: readonly [key: string, value: string][] = [
  ['commit.gpgsign', 'false'],
  ['merge.verifySignatures', 'false'],
  ['core.hooksPath', NOWHERE],
  ['core.excludesFile', NOWHERE],
  ['core.attributesFile', NOWHERE],
  ['core.autocrlf', 'false'],
  ['core.safecrlf', 'false'],
  // On Windows it would fail at a file that lies deep, as those of many apps do.
  ['core.longpaths', 'true'],
  // New files count as changes, also for somebody who doesn't want to see theirs.
  ['status.showUntrackedFiles', 'normal'],
  // What it says of one would stand between the commits that are listed.
  ['log.showSignature', 'false'],
  // What is committed and written back are the bytes on disk, also where large-file storage is set up globally.
  ['filter.lfs.clean', 'cat'],
  ['filter.lfs.smudge', 'cat'],
  ['filter.lfs.process', ''],
  ['filter.lfs.required', 'false'],
  ['credential.helper', ''],
  ['core.fsmonitor', 'false'],
  // Else a power cut within half a minute leaves empty files in place of the newest commits, and git refuses all that was before.
  ['core.fsync', 'added'],
];

/** They would have git work in one certain repository, wherever it is called. */
const OTHER_REPOSITORY: ReadonlySet<string> = new Set([
  'GIT_DIR',
  'GIT_WORK_TREE',
  'GIT_INDEX_FILE',
  'GIT_COMMON_DIR',
  'GIT_OBJECT_DIRECTORY',
  'GIT_ALTERNATE_OBJECT_DIRECTORIES',
  'GIT_PREFIX',
  'GIT_NAMESPACE',
]);

/**
 * The environment for one git call: it never waits for input, commits under the product's name and
 * is deaf to the user's global settings. Settings that `env` already carries for git stay in force.
 */
export function composeGitEnv(
  env: NodeJS.Dict<string>,
  given: {
    identity: { name: string; email: string };
    /** Where the shipped git keeps its sub-programs; its own notion of that place is out of date. */
    shipped?: { execDir: string; templateDir?: string; certificates?: string };
  },
): NodeJS.Dict<string> {
  const result: NodeJS.Dict<string> = {
    ...Object.fromEntries(Object.entries(env).filter(([name]) => !OTHER_REPOSITORY.has(name))),
    GIT_TERMINAL_PROMPT: '0',
    GIT_ASKPASS: 'echo',
    GIT_AUTHOR_NAME: given.identity.name,
    GIT_AUTHOR_EMAIL: given.identity.email,
    GIT_COMMITTER_NAME: given.identity.name,
    GIT_COMMITTER_EMAIL: given.identity.email,
  };
  let slot = Number.parseInt(env.GIT_CONFIG_COUNT ?? '', 10) || 0;
  for (const [key, value] of CONFIG_OVERRIDES) {
    result[`GIT_CONFIG_KEY_${slot}`] = key;
    result[`GIT_CONFIG_VALUE_${slot}`] = value;
    slot++;
  }
  result.GIT_CONFIG_COUNT = String(slot);
  if (given.shipped) {
    result.GIT_EXEC_PATH = env.GIT_EXEC_PATH ?? given.shipped.execDir;
    const templates = env.GIT_TEMPLATE_DIR ?? given.shipped.templateDir;
    if (templates) result.GIT_TEMPLATE_DIR = templates;
    const certificates = env.GIT_SSL_CAINFO ?? given.shipped.certificates;
    if (certificates) result.GIT_SSL_CAINFO = certificates;
  }
  return result;
}

// PATH of a child process

export const pathKeyOf = (env: NodeJS.Dict<string>) =>
  Object.keys(env).find((key) => key.toLowerCase() === 'path') ?? 'PATH';

export const splitPath = (path: string | undefined, platform: string = process.platform) =>
  (path ?? '').split(platform === 'win32' ? ';' : ':').filter(Boolean);

export const joinSearchPath = (entries: string[], platform: string = process.platform) =>
  entries.join(platform === 'win32' ? ';' : ':');
