import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { PageCheckResult, VerifyResult } from '@/common/apps/verify-result';
import { isRecord, recordOf } from '@/common/daemon/json.pure';
import { isRecent } from '@/common/time-limit';
import { ensureDependencies, lackedNetwork } from '@/quarn/daemon/apps/dev-installs';
import { needsPackages } from '@/quarn/daemon/apps/project-runtime';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { type UpstreamLike, upstreamUntil } from '@/quarn/daemon/cloud/upstream';
import { APP_MARKER, readMarker } from '@/quarn/daemon/server/folder-markers';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import { checkPage } from './page-check';
import { detectAppFolders, detectChecks, mergeVerify, runVerify } from './verify';
import { type ManifestVerifySpec, runManifestVerify } from './verify-manifest';

/** Checks what a turn has changed: the project's own checks, and those of its app's kind, as one verdict. */
export async function verifyTurn(
  upstream: UpstreamLike,
  folder: string,
  webAppId: string | undefined,
  signal: AbortSignal,
): Promise<VerifyResult> {
  const cloud = upstreamUntil(signal, upstream);
  const broken = await installMissing(folder, signal);
  if (broken) return broken;
  const project = await runVerify(folder, undefined, signal);
  // What is deployed is still the app from before the turn: to ask it would tell nothing about the change.
  const specs = (await fetchAppVerifySpecs(cloud, webAppId)).filter(isAboutCode);
  if (specs.length === 0 || !webAppId) return project;
  const appFolder =
    readMarker(folder, APP_MARKER)?.appId === webAppId
      ? folder
      : await resolveAppFolder({ upstream: cloud }, webAppId);
  if (!appFolder) return project;
  const hasRun = (spec: ManifestVerifySpec) =>
    appFolder === folder &&
    project.checks.some(({ command }) => 'command' in spec && command === spec.command);
  const others = specs.filter((spec) => !hasRun(spec));
  if (others.length === 0) return project;
  const app = await runManifestVerify(appFolder, others, { signal });
  // A project without checks of its own says that nothing proves the change. Now something does.
  return mergeVerify(app.ran ? { ...project, note: undefined } : project, app);
}

/**
 * Where an app's packages were never installed every check fails, whatever is in its code. Gives the install that
 * failed as the verdict: what follows from it says nothing about why.
 */
export async function installMissing(folder: string, signal: AbortSignal): Promise<VerifyResult | undefined> {
  const apps = detectChecks(folder).length > 0 ? [''] : detectAppFolders(folder);
  for (const app of apps) {
    if (!needsPackages(join(folder, app)) || signal.aborted) continue;
    const startedAt = Date.now();
    const installed = await ensureDependencies(join(folder, app), { signal });
    const { ran, ok, tool, log = '' } = installed;
    if (!ran || ok) continue;
    // That is no fault of the change, and no agent can put it right.
    if (lackedNetwork(installed)) {
      const note = 'The packages of this app couldn’t be downloaded, so nothing was checked.';
      return { ok: true, cwd: folder, checks: [], ran: false, unverifiable: true, note };
    }
    const name = [app, 'install'].filter(Boolean).join(': ');
    const durationMs = Date.now() - startedAt;
    const check = { name, command: `${tool} install`, ok, exitCode: 1, durationMs, output: log.trim() };
    return { ok, cwd: folder, checks: [check], ran };
  }
  return undefined;
}

const isAboutCode = (spec: ManifestVerifySpec) =>
  spec.kind === 'static' ? isRecord(spec.check) : spec.kind === 'command' && Boolean(spec.command);

const PICTURES_KEPT_MS = 30 * 24 * 60 * 60_000;

/** Looks at the page of a running app after a turn. */
export async function checkTurnPage(
  { dataFolder, desktop }: Pick<DaemonParts, 'dataFolder' | 'desktop'>,
  url: string,
  signal: AbortSignal,
): Promise<PageCheckResult> {
  // What lies in a temporary folder can't be shown for long.
  const screenshotDir = join(dataFolder, 'page-checks');
  await removeOldFiles(screenshotDir, PICTURES_KEPT_MS).catch(() => {});
  return checkPage(desktop, url, { screenshotDir, signal });
}

async function removeOldFiles(folder: string, olderThanMs: number): Promise<void> {
  for (const name of await readdir(folder)) {
    const path = join(folder, name);
    if (Date.now() - (await stat(path)).mtimeMs > olderThanMs) await rm(path);
  }
}

const TTL_MS = 10 * 60_000;
const known = new Map<string, { at: number; specs: ManifestVerifySpec[] }>();

/** The checks that an app's manifest declares. Most apps have none, and that is remembered too. */
async function fetchAppVerifySpecs(
  upstream: UpstreamLike,
  appId: string | undefined,
): Promise<ManifestVerifySpec[]> {
  if (!appId) return [];
  const kept = known.get(appId);
  if (kept && isRecent(kept.at, TTL_MS)) return kept.specs;
  const answer = await upstream
    .call({ path: upstreamPath('apps', appId, 'manifest') })
    .catch(() => undefined);
  // A cloud that can't be reached has said nothing about the app.
  if (!answer || (!answer.ok && !isRefusal(answer.status))) return kept?.specs ?? [];
  const specs = specsOf(answer.data);
  known.set(appId, { at: Date.now(), specs });
  return specs;
}

const isRefusal = (status: number) => status >= 400 && status < 500;

/** The checks in the answer to a question for an app's manifest. */
export function specsOf(answer: unknown): ManifestVerifySpec[] {
  const { verify } = recordOf(recordOf(answer).manifest);
  return Array.isArray(verify)
    ? verify.filter(isRecord as (spec: unknown) => spec is ManifestVerifySpec)
    : [];
}
