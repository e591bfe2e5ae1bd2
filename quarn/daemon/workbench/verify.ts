import { existsSync, readdirSync } from 'node:fs';
import { createRequire } from 'node:module';
import { basename, join } from 'node:path';
import type { CheckSpec, VerifyCheck, VerifyResult } from '@/common/apps/verify-result';
import { isRecord, recordOf } from '@/common/daemon/json.pure';
import { agentPathEnv } from '@/quarn/cli/agent-path';
import { packageIn, scriptsIn, WITHOUT_NPM_NEWS } from '@/quarn/daemon/apps/project-runtime';
import { withGitOnPath } from '@/quarn/daemon/shipping/git-bin';
import { endLeftovers, MARK, newMark } from '@/system/leftovers';
import { execCommandLine } from '@/system/login-shell';
import { detectPythonChecks, isPythonProject } from './verify-python';

/**
 * Whether a piece of work is done, by what a machine can check and never by what an agent says. A folder with nothing to
 * check is fine; a project without a single check isn't: nothing proves that a change to it works.
 */

/** Enough for a whole build. */
const CHECK_TIMEOUT_MS = 8 * 60_000;
const MAX_OUTPUT = 12 * 1024;

export const NOTHING_TO_CHECK = 'Nothing here needs verifying — no build, tests or checks to run.';
export const NO_CHECKS =
  "This project has no checks I can run, so I can't prove the change works. Add a test, lint or build script and I'll run it every time.";

export const noFolder = (cwd: string): VerifyResult => ({
  ok: false,
  cwd,
  checks: [],
  ran: false,
  note: 'Working directory not found.',
});

/** What a folder can be checked with, in the order it is run: the slowest, which also say least, come last. */
export function detectChecks(folder: string, only?: readonly string[]): CheckSpec[] {
  const checks = declaredChecks(folder) ?? foundChecks(folder);
  return only?.length ? checks.filter(({ name }) => only.includes(name)) : checks;
}

/** The owner's own word on what proves the project sound: nothing is added to it. */
function declaredChecks(folder: string): CheckSpec[] | undefined {
  const { verify } = recordOf(packageIn(folder)?.brimlet);
  if (!Array.isArray(verify) || verify.length === 0) return undefined;
  return verify.flatMap((entry: unknown) => {
    const { name, command } = isRecord(entry) ? entry : { name: entry, command: entry };
    return typeof name === 'string' && typeof command === 'string' && name && command
      ? [{ name, command }]
      : [];
  });
}

const TYPECHECK = 'npx tsc --noEmit';

/**
 * Some frameworks have settings for it that only they and editors read. A check would then fail whatever is changed. Where nothing is
 * installed yet, nobody can tell.
 */
function lacksCompiler(folder: string): boolean {
  if (!existsSync(join(folder, 'node_modules'))) return false;
  const { dependencies, devDependencies } = packageIn(folder) ?? {};
  if (Object.hasOwn({ ...recordOf(dependencies), ...recordOf(devDependencies) }, 'typescript')) return false;
  const places = createRequire(join(folder, 'package.json')).resolve.paths('typescript') ?? [];
  return !places.some((place) => existsSync(join(place, 'typescript')));
}

function foundChecks(folder: string): CheckSpec[] {
  const { typecheck, lint, build, test } = scriptsIn(folder);
  const has = (name: string) => existsSync(join(folder, name));
  const checks: CheckSpec[] = [];
  if (typecheck) checks.push({ name: 'typecheck', command: 'npm run typecheck' });
  else if (has('tsconfig.json') && has('package.json') && !lacksCompiler(folder))
    checks.push({ name: 'typecheck', command: TYPECHECK });
  if (lint) checks.push({ name: 'lint', command: 'npm run lint' });
  if (build) checks.push({ name: 'build', command: 'npm run build' });
  // A new package comes with a script that says so and fails.
  if (test?.trim() && !/no test specified/i.test(test))
    checks.push({ name: 'tests', command: 'npm test --silent' });

  const taken = new Set(checks.map(({ name }) => name));
  const python = detectPythonChecks(folder).map(({ name, command }) => ({
    name: taken.has(name) ? `python: ${name}` : name,
    command,
  }));
  return [...checks, ...python];
}

/** Runs a command line of the project in the user's own shell. A stop ends it with all it started. */
export async function runCheck(
  folder: string,
  { name, command }: CheckSpec,
  signal?: AbortSignal,
): Promise<VerifyCheck> {
  const mark = newMark();
  const env = withGitOnPath({
    ...(await agentPathEnv()),
    ...WITHOUT_NPM_NEWS,
    [MARK]: mark,
    // Where the compiler isn't installed, a package that only shares its name isn't fetched and run in its place.
    ...(command === TYPECHECK && { npm_config_yes: 'false' }),
  });
  const startedAt = Date.now();
  let printed = '';
  const { ok, code, timedOut, error } = await execCommandLine(command, {
    cwd: folder,
    env,
    signal,
    timeoutMs: CHECK_TIMEOUT_MS,
    maxChars: MAX_OUTPUT,
    keep: 'tail',
    onOutput: (text) => {
      printed = (printed + text).slice(-MAX_OUTPUT);
    },
  });
  const durationMs = Date.now() - startedAt;
  // Such as a server that its tests have started.
  await endLeftovers(mark);
  return {
    name,
    command,
    ok,
    exitCode: timedOut ? 124 : (code ?? -1),
    durationMs,
    output: error ? error.message : timedOut ? `${printed}\n[verify] timed out` : printed.trim(),
  };
}

/** One after another, each to its end, so that the first failure is the earliest cause. */
async function runAll(
  folder: string,
  checks: readonly CheckSpec[],
  signal: AbortSignal | undefined,
): Promise<VerifyCheck[]> {
  const rows: VerifyCheck[] = [];
  for (const check of checks) {
    if (signal?.aborted) break;
    rows.push(await runCheck(folder, check, signal));
  }
  return rows;
}

/** Checks a folder; for one that only holds apps, each of them. After a stop the result is worth nothing. */
export async function runVerify(
  cwd: string,
  only?: readonly string[],
  signal?: AbortSignal,
): Promise<VerifyResult> {
  if (!cwd || !existsSync(cwd)) return noFolder(cwd);
  const checks: VerifyCheck[] = [];
  const folders = checkedFolders(cwd, only);
  for (const folder of folders) {
    const rows = await runAll(folder, detectChecks(folder, only), signal);
    checks.push(...rows.map((row) => ({ ...row, name: nameOfCheck(cwd, folder, row.name) })));
  }
  if (checks.length > 0) return { ok: checks.every(({ ok }) => ok), cwd, checks, ran: true };
  const unverifiable = folders.length > 0 || looksLikeProject(cwd);
  const note = unverifiable ? NO_CHECKS : NOTHING_TO_CHECK;
  return { ok: true, cwd, checks, ran: false, unverifiable, note };
}

/** Whose checks tell how a folder stands: its own or, where it has none, those of the apps right below it. */
export const checkedFolders = (folder: string, only?: readonly string[]): string[] =>
  detectChecks(folder, only).length > 0 ? [folder] : detectAppFolders(folder).map((app) => join(folder, app));

/** Rows that only say that a build has failed don't tell which. */
export const nameOfCheck = (cwd: string, folder: string, name: string) =>
  folder === cwd ? name : `${basename(folder)}: ${name}`;

/** The apps right below a project's folder. What lies deeper is somebody's dependency, or covered by a script above. */
function detectAppFolders(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
      .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.') && entry.name !== 'node_modules')
      .map(({ name }) => name)
      .filter((name) => looksLikeProject(join(folder, name)))
      .sort();
  } catch {
    return [];
  }
}

export const looksLikeProject = (folder: string): boolean =>
  existsSync(join(folder, 'package.json')) || isPythonProject(folder);

/** The checks of a project and those of an app's kind as one verdict. Where nothing ran on either side, nothing passed. */
export function mergeVerify(project: VerifyResult, app: VerifyResult): VerifyResult {
  const checks = [...project.checks, ...app.checks];
  const ran = project.ran || app.ran;
  const note = [project.note, app.note].filter(Boolean).join(' ');
  return {
    ok: ran && checks.every(({ ok }) => ok),
    cwd: project.cwd || app.cwd,
    checks,
    ran,
    ...(!ran && { unverifiable: Boolean(project.unverifiable || app.unverifiable) }),
    ...(note && { note }),
  };
}

/** "2/3 checks passed (build failed)" */
export function summarizeVerify({ checks, note }: VerifyResult): string {
  if (checks.length === 0) return note ?? 'No checks run.';
  const failed = checks.filter(({ ok }) => !ok).map(({ name }) => name);
  const counted = `${checks.length - failed.length}/${checks.length} checks passed`;
  return failed.length > 0 ? `${counted} (${failed.join(', ')} failed)` : counted;
}
