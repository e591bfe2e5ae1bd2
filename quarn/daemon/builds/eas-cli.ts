import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord, parseJson, parseRecord, recordOf, textOf } from '@/common/daemon/json.pure';
import { agentPathEnv } from '@/quarn/cli/agent-path';
import { registerSecret } from '@/quarn/daemon/server/redact.pure';
import { withGitOnPath } from '@/quarn/daemon/shipping/git-bin';
import { notDownloaded, runNpx, wasOffline } from '@/system/npx';
import { ttlCache } from '@/system/ttl-cache';

/** Expo's own tool, which builds and updates phone apps on the owner's account: how it is called and what it says. */

export const NO_ACCOUNT = "Connect your Expo account first. This runs on your account, not Brimlet's.";
export const NO_NODE = "Couldn't run that — is Node installed and on the PATH?";

/** The tool packs the app's code with git, and an app opened from the desktop finds neither without the shell's PATH. */
export async function expoEnv(expoToken?: string): Promise<NodeJS.Dict<string>> {
  registerSecret(expoToken);
  return { ...withGitOnPath(await agentPathEnv()), ...(expoToken && { EXPO_TOKEN: expoToken }) };
}

/** `--force` links a project of the same name that is there already. */
const easInitCommand = (account?: string) => [
  'eas-cli',
  'init',
  '--non-interactive',
  '--force',
  ...(account ? ['--account', account] : []),
];

export const publishCommand = (channel: string, message: string) => [
  'eas-cli',
  'update',
  '--channel',
  channel,
  '--message',
  message,
  '--json',
  '--non-interactive',
];

export const isPackageInstall = ([program, verb]: readonly string[]) =>
  program === 'expo' && verb === 'install';

/** Each step needs what the one before it wrote. */
export function configureCommands(state: {
  missing: readonly string[];
  linked: boolean;
  account?: string;
}): string[][] {
  return [
    ...state.missing.map((name) => ['expo', 'install', name]),
    ...(state.linked ? [] : [easInitCommand(state.account)]),
    ['eas-cli', 'update:configure', '--non-interactive'],
  ];
}

const TEST_APP_PACKAGES = ['expo-updates', 'expo-dev-client'];

export function missingPackages(cwd: string): string[] {
  let manifest: Record<string, unknown> = {};
  try {
    manifest = parseRecord(readFileSync(join(cwd, 'package.json'), 'utf8')) ?? {};
  } catch {
    // Without a manifest nothing is installed.
  }
  const has = { ...recordOf(manifest.dependencies), ...recordOf(manifest.devDependencies) };
  return TEST_APP_PACKAGES.filter((name) => !Object.hasOwn(has, name));
}

const COLOUR = /\x1b\[[\d;]*m/g;
const PROGRESS = /^[✔✖⠋⠙⠹⠸⠼⠴⠦⠧⠇⠏]/;
/** Where npm keeps its own log. */
const NPM_LOG = /^npm (error|ERR!) A complete log of this run/i;
/** Names the command that failed, not why. */
const TRAILER = /^Error: [\w:-]+ command failed\.?$/i;

const saidLines = (output: string) =>
  output
    .split('\n')
    .map((line) => line.replace(COLOUR, '').trim())
    .filter((line) => line && !PROGRESS.test(line));

/** The line that tells why the tool gave up, or that it never came: `what` was to be loaded down then. */
export function lastMeaningfulLine(output: string, what = 'Expo’s build tool'): string | undefined {
  const lines = saidLines(output).filter((line) => !NPM_LOG.test(line));
  if (wasOffline(lines.join('\n'))) return notDownloaded(what);
  return (lines.findLast((line) => !TRAILER.test(line)) ?? lines.at(-1))?.slice(0, 400);
}

/** The handle of an account, whatever notices stand around it. "Not logged in" is none. */
export const parseWhoami = (output: string) =>
  saidLines(output)
    .map((line) => line.replace(' (authenticated using EXPO_TOKEN)', ''))
    .findLast((line) => /^[\w.-]+$/.test(line));

/** Whoever belongs to several accounts has to say which one owns the app. */
export function extractAccountChoices(output: string): string[] | undefined {
  const [, names] = /Accounts you can create projects in: (.+)/.exec(output.replace(COLOUR, '')) ?? [];
  const accounts = names?.split(',').flatMap((name) => name.trim() || []);
  return accounts?.length ? accounts : undefined;
}

/** The update that was sent, in any of the forms in which the tool tells it. */
export function extractUpdateGroupId(stdout: string): string | undefined {
  const answer = parseJson(stdout.trim());
  const groupOf = (entry: unknown) => textOf(recordOf(entry).group) ?? textOf(recordOf(entry).id);
  const first = (list: unknown) => (Array.isArray(list) ? groupOf(list[0]) : undefined);
  if (!isRecord(answer)) return first(answer);
  const nested = textOf(answer.updates_json);
  return textOf(answer.first_update_group_id) ?? first(nested && parseJson(nested)) ?? groupOf(answer);
}

/** Folders that were found ready: looking takes a second or two. */
const ready = new Set<string>();

/** It has just run there, which says more than a look that has to be quick. */
export const noteEasCliReady = (cwd: string) => void ready.add(cwd);

/** Whether the tool runs there without a download. */
export async function isEasCliReady(cwd: string): Promise<boolean> {
  if (ready.has(cwd)) return true;
  const { ok } = await runNpx(['eas-cli', '--version'], { cwd, env: await expoEnv(), timeoutMs: 5_000 });
  if (ok) ready.add(cwd);
  return ok;
}

const accounts = ttlCache(10 * 60_000, async (key: string) => {
  const [cwd = '', token] = JSON.parse(key) as string[];
  const options = { cwd, env: await expoEnv(token), timeoutMs: 8_000 };
  const { ok, stdout } = await runNpx(['eas-cli', 'whoami'], options);
  const account = ok ? parseWhoami(stdout) : undefined;
  if (!account) throw new Error('Nobody is signed in.');
  return account;
});

/** Whom a token belongs to. */
export const whoami = (cwd: string, token: string): Promise<string | undefined> =>
  accounts.get(JSON.stringify([cwd, token])).catch(() => undefined);

export type Linked = { ok: true } | { ok: false; error: string; needsAccountChoice?: string[] };

/** Gives an app its project at Expo, without which nothing can be built. */
export async function ensureEasProject({
  cwd,
  expoToken,
  account,
}: {
  cwd: string;
  expoToken?: string;
  account?: string;
}): Promise<Linked> {
  if (!expoToken) return { ok: false, error: NO_ACCOUNT };
  const options = { cwd, env: await expoEnv(expoToken), fetch: true };
  // Its first download can take longer than Expo takes to answer.
  if (!(await isEasCliReady(cwd))) await runNpx(['eas-cli', '--version'], { ...options, timeoutMs: 300_000 });
  const result = await runNpx(easInitCommand(account), { ...options, timeoutMs: 90_000 });
  if (result.ok) {
    noteEasCliReady(cwd);
    return { ok: true };
  }
  const said = `${result.stdout}\n${result.stderr}`;
  const error = result.error
    ? NO_NODE
    : result.timedOut
      ? "Expo didn't answer in time. Try again in a moment."
      : (lastMeaningfulLine(said) ?? "Couldn't link this app to Expo.");
  return { ok: false, error, needsAccountChoice: extractAccountChoices(said) };
}
