import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { anyText, parseRecord } from '@/common/daemon/json.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { brimletFile } from '@/system/home-paths';
import type { RunResult } from '@/system/run-process';
import { serialQueue } from '@/system/serial-queue';
import { runAgentTool } from './run-agent-tool';

/**
 * A copy of the `brimlet` tool from a package registry, for builds that ship without one. Off unless the
 * build names both the package and the registry: nobody else's code is ever fetched under our name.
 */
export interface NpmCliSource {
  packageName: string;
  registry: string;
}

/** The build replaces both expressions by its own values. */
export function npmCliSource(): NpmCliSource | undefined {
  const packageName = process.env.BRIMLET_CLI_PACKAGE;
  const registry = process.env.BRIMLET_CLI_REGISTRY;
  return packageName && registry ? { packageName, registry } : undefined;
}

export interface NpmCliResult {
  /** A working copy is there, this one or an older one. */
  installed: boolean;
  root: string;
  version?: string;
  /** Why the install or update failed. */
  error?: string;
}

const NPM_CLI_CHECK_INTERVAL_MS = 6 * 60 * 60_000;

const npmCliRoot = () => brimletFile('cli-npm');
export const npmPackageDir = (source: NpmCliSource) =>
  join(npmCliRoot(), 'node_modules', ...source.packageName.split('/'));
const stampPath = () => join(npmCliRoot(), 'last-check');

const queue = serialQueue();

/** Installs or updates the copy. Never rejects; a failed update leaves the working copy in place. */
export function ensureNpmCli({
  timeoutMs = 120_000,
  env = process.env,
}: {
  timeoutMs?: number;
  env?: NodeJS.Dict<string>;
} = {}): Promise<NpmCliResult> {
  return queue('install', async () => {
    const root = npmCliRoot();
    const source = npmCliSource();
    if (!source) return { installed: false, root, error: 'This build has no registry for the brimlet tool.' };
    try {
      writeManifest(root);
    } catch (error) {
      return { installed: false, root, error: messageOf(error) };
    }
    const install = await runAgentTool(
      'npm',
      [
        'install',
        `${source.packageName}@latest`,
        '--registry',
        source.registry,
        '--ignore-scripts',
        '--no-audit',
        '--no-fund',
        '--loglevel',
        'error',
      ],
      { cwd: root, env, timeoutMs },
    );
    const installed = existsSync(join(npmPackageDir(source), 'dist', 'index.js'));
    const missing = installed ? undefined : 'npm install completed but the CLI was not found.';
    const error = install.ok ? missing : failureOf(install);
    return { installed, root, version: installed ? installedNpmCliVersion() : undefined, error };
  });
}

function failureOf({ error, timedOut, code, stderr }: RunResult): string {
  const reason = error?.message ?? (timedOut ? 'npm did not finish in time' : `npm ended with code ${code}`);
  return stderr.trim() ? `${reason}: ${stderr.trim()}` : reason;
}

export function installedNpmCliVersion(): string | undefined {
  const source = npmCliSource();
  if (!source) return undefined;
  try {
    return anyText(parseRecord(readFileSync(join(npmPackageDir(source), 'package.json'), 'utf8'))?.version);
  } catch {
    return undefined;
  }
}

/** Whether the registry may be asked again. A clock that was set back must not stop the checks. */
export function npmCliCheckDue(
  stamp: number | undefined,
  now: number,
  interval = NPM_CLI_CHECK_INTERVAL_MS,
): boolean {
  return stamp === undefined || stamp > now || now - stamp >= interval;
}

/** When the registry was last asked. */
export function readNpmCliStamp(): number | undefined {
  try {
    const text = readFileSync(stampPath(), 'utf8').trim();
    return /^\d+$/.test(text) ? Number(text) : undefined;
  } catch {
    return undefined;
  }
}

export function writeNpmCliStamp(now: number): void {
  try {
    mkdirSync(npmCliRoot(), { recursive: true });
    writeFileSync(stampPath(), String(now));
  } catch {
    // The next start asks again.
  }
}

/** Keeps npm from looking for a project in the folders above. */
function writeManifest(root: string): void {
  mkdirSync(root, { recursive: true });
  const manifest = join(root, 'package.json');
  if (existsSync(manifest)) return;
  writeFileSync(manifest, JSON.stringify({ name: 'brimlet-cli-host', private: true }, null, 2));
}
