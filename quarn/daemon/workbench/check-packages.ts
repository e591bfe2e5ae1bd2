import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { VerifyCheck, VerifyResult } from '@/common/apps/verify-result';
import { ensureDependencies, lackedNetwork } from '@/quarn/daemon/apps/dev-installs';
import { needsPackages, packageIn } from '@/quarn/daemon/apps/project-runtime';
import { checkedFolders, nameOfCheck } from './verify';

/** Where an app's packages were never installed every check fails, whatever is in its code. */

/**
 * Gives the install that failed as the verdict on a folder and the apps right below it: what follows from it says nothing about
 * why.
 */
export async function installMissing(cwd: string, signal: AbortSignal): Promise<VerifyResult | undefined> {
  for (const folder of checkedFolders(cwd)) {
    const failed = await installPackages(folder, signal);
    if (failed === 'offline') return uncheckedFolder(cwd);
    if (!failed) continue;
    const check = { ...failed, name: nameOfCheck(cwd, folder, failed.name) };
    return { ok: false, cwd, checks: [check], ran: true };
  }
  return undefined;
}

/** Installs what an app needs. Gives the check that has failed, if it did. */
export async function installPackages(
  folder: string,
  signal: AbortSignal,
): Promise<VerifyCheck | 'offline' | undefined> {
  if (!needsPackages(folder) || signal.aborted) return undefined;
  const startedAt = Date.now();
  const installed = await ensureDependencies(folder, { signal });
  const { ran, ok, tool, log = '' } = installed;
  if (!ran || ok) return undefined;
  if (lackedNetwork(installed)) return 'offline';
  const durationMs = Date.now() - startedAt;
  return { name: 'install', command: `${tool} install`, ok, exitCode: 1, durationMs, output: log.trim() };
}

/** Gets a copy of an app, as it was at some time, ready for its checks: what it needed then may be gone by now. */
export async function hasPackages(copy: string, app: string, signal: AbortSignal): Promise<boolean> {
  if (copy === app) return true;
  if (needsOf(copy) !== needsOf(app)) await rm(join(copy, 'node_modules'), { recursive: true, force: true });
  return (await installPackages(copy, signal)) === undefined;
}

function needsOf(app: string): string {
  const { dependencies, devDependencies } = packageIn(app) ?? {};
  return JSON.stringify([dependencies, devDependencies]);
}

/** That is no fault of the change, and no agent can put it right. */
export const uncheckedFolder = (cwd: string): VerifyResult => ({
  ok: true,
  cwd,
  checks: [],
  ran: false,
  unverifiable: true,
  note: 'The packages of this app couldn’t be downloaded, so nothing was checked.',
});
