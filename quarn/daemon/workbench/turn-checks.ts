import { existsSync } from 'node:fs';
import { join, relative } from 'node:path';
import type { CheckSpec, VerifyCheck, VerifyResult } from '@/common/apps/verify-result';
import { isRecord, recordOf } from '@/common/daemon/json.pure';
import { isRecent } from '@/common/time-limit';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { type UpstreamLike, upstreamUntil } from '@/quarn/daemon/cloud/upstream';
import { APP_MARKER, readMarker } from '@/quarn/daemon/server/folder-markers';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { managedFolder } from '@/quarn/daemon/shipping/undo';
import { isInside } from '@/system/safe-path';
import { hasPackages, installPackages, uncheckedFolder } from './check-packages';
import { failedBefore, notePassed } from './failed-before';
import {
  checkedFolders,
  detectChecks,
  looksLikeProject,
  mergeVerify,
  NO_CHECKS,
  NOTHING_TO_CHECK,
  nameOfCheck,
  runCheck,
} from './verify';
import { type ManifestVerifySpec, runManifestVerify } from './verify-manifest';

/** A folder in which a turn has changed something. */
export interface Touched {
  folder: string;
  /** The version that the turn began with, where that was kept. */
  begin?: string;
  /** What has changed there. */
  files: readonly string[];
}

interface TurnWork {
  /** Where the turn works. */
  folder: string;
  webAppId?: string;
  touched: readonly Touched[];
}

/** A check of an app in a folder that was touched. It can be run in a copy of the app, too. */
interface TurnCheck {
  place: Touched;
  app: string;
  run(app: string): Promise<VerifyCheck | undefined>;
}

interface Ran extends TurnCheck {
  check: VerifyCheck;
}

/**
 * Checks what a turn has changed: the apps' own checks, and those of its app's kind, as one verdict. What failed before the turn as
 * well says nothing about it, and is only mentioned.
 */
export async function verifyTurn(
  upstream: UpstreamLike,
  work: TurnWork,
  signal: AbortSignal,
): Promise<VerifyResult> {
  const { folder: cwd, touched } = work;
  const apps = touched.flatMap((place) => appsIn(place, cwd).map((app) => ({ place, app })));
  for (const { place, app } of apps) {
    const check = await installPackages(app, signal);
    if (check === 'offline') return uncheckedFolder(cwd);
    const run = async (at: string) => {
      const failed = await installPackages(at, signal);
      return failed === 'offline' ? undefined : failed;
    };
    if (check) return judge(cwd, [{ place, app, run, check }], [], signal);
  }
  const checks = apps.flatMap(({ place, app }) =>
    detectChecks(app).map((spec) => ({ place, app, run: (at: string) => runOwn(spec, at, app, signal) })),
  );
  const own = await runAll(checks, signal);
  const ofKind = await runAll(await checksOfKind(upstreamUntil(signal, upstream), work, own, signal), signal);
  return judge(
    cwd,
    own,
    ofKind,
    signal,
    apps.length > 0 || touched.some(({ folder }) => looksLikeProject(folder)),
  );
}

/** The apps of a folder in which something has changed. */
function appsIn({ folder, files }: Touched, cwd: string): string[] {
  // An agent can be at work further down.
  const apps = checkedFolders(isInside(folder, cwd) ? cwd : folder);
  return apps.filter((app) => files.some((file) => isInside(app, join(folder, file))));
}

/** A check of the app's own, there or in a copy of the app as it was before. */
async function runOwn(spec: CheckSpec, at: string, app: string, signal: AbortSignal) {
  // One that came with the change can't have failed before it.
  const isThere = at === app || detectChecks(at).some(({ command }) => command === spec.command);
  return isThere && (await hasPackages(at, app, signal)) ? runCheck(at, spec, signal) : undefined;
}

/** The checks that the app's kind promises, if the turn has changed the app. */
async function checksOfKind(
  cloud: UpstreamLike,
  { webAppId, touched }: TurnWork,
  own: readonly Ran[],
  signal: AbortSignal,
): Promise<TurnCheck[]> {
  // What is deployed is still the app from before the turn: to ask it would tell nothing about the change.
  const specs = (await fetchAppVerifySpecs(cloud, webAppId)).filter(isAboutCode);
  if (specs.length === 0 || !webAppId) return [];
  const isMarked = ({ folder }: Touched) => readMarker(folder, APP_MARKER)?.appId === webAppId;
  const linked = touched.some(isMarked) ? undefined : await resolveAppFolder({ upstream: cloud }, webAppId);
  const place = touched.find((each) => isMarked(each) || each.folder === linked);
  if (!place) return [];
  const hasRun = (spec: ManifestVerifySpec) => {
    // An app's own checks run a script only where there is one.
    const command = 'command' in spec && spec.command?.replace(/ --if-present$/, '');
    return own.some(({ app, check }) => app === place.folder && check.command === command);
  };
  return specs
    .filter((spec) => !hasRun(spec))
    .map((spec) => ({
      place,
      app: place.folder,
      run: async (at) => {
        const isReady = spec.kind === 'static' || (await hasPackages(at, place.folder, signal));
        return isReady ? (await runManifestVerify(at, [spec], { signal })).checks[0] : undefined;
      },
    }));
}

async function runAll(checks: readonly TurnCheck[], signal: AbortSignal): Promise<Ran[]> {
  const ran: Ran[] = [];
  for (const each of checks) {
    const check = signal.aborted ? undefined : await each.run(each.app);
    if (check) ran.push({ ...each, check });
  }
  await notePassed(ran);
  return ran;
}

/** The verdict on what has run, without what no agent has brought about. `isCode`: there is something to be checked. */
async function judge(
  cwd: string,
  own: readonly Ran[],
  ofKind: readonly Ran[],
  signal: AbortSignal,
  isCode = true,
): Promise<VerifyResult> {
  const nameOf = ({ app, check }: Ran) => nameOfCheck(cwd, app, check.name);
  const inherited = await inheritedOf([...own, ...ofKind], signal);
  const resultOf = (ran: readonly Ran[]): VerifyResult => {
    const counts = ran.filter((each) => !inherited.includes(each));
    const checks = counts.map((each) => ({ ...each.check, name: nameOf(each) }));
    return { ok: checks.every(({ ok }) => ok), cwd, checks, ran: checks.length > 0 };
  };
  const verdict = mergeVerify(resultOf(own), resultOf(ofKind));
  // What its kind promises was never said of code that somebody has brought along.
  const older = own.filter((each) => inherited.includes(each)).map(nameOf);
  const since = own.every(({ place }) => place.begin) ? STILL : PERHAPS_STILL;
  const note = older.length > 0 ? `${since}: ${older.join(', ')}.` : undefined;
  if (verdict.ran) return { ...verdict, ...(note && { note }) };
  // Where nothing counts nothing is proven, and no fault found.
  return {
    ...verdict,
    ok: true,
    unverifiable: isCode,
    note: note ?? (isCode ? NO_CHECKS : NOTHING_TO_CHECK),
  };
}

const STILL = 'Still not passing, as before this change';
const PERHAPS_STILL = 'Not passing, perhaps since before this change';

async function inheritedOf(ran: readonly Ran[], signal: AbortSignal): Promise<Ran[]> {
  const failed = ran.filter(({ check }) => !check.ok);
  const apps = new Map(failed.map(({ app, place }) => [app, place]));
  const found = [...apps].map(async ([app, { folder, begin: version }]) => {
    const there = failed.filter((each) => each.app === app);
    // What wasn't kept can't be compared, and nobody wants a folder of their own repaired unasked.
    if (!version) return managedFolder(folder) ? [] : there;
    if (signal.aborted) return [];
    return failedBefore({ folder, version, app }, there, isFailingIn, signal).catch((error) => {
      if (!signal.aborted)
        console.warn(`[Brimlet Code] Could not check how ${app} was before a turn:`, error);
      return [];
    });
  });
  return (await Promise.all(found)).flat();
}

/** Whether a check fails in a copy of the folder that its app is in. */
async function isFailingIn(copy: string, { place, app, run }: Ran): Promise<boolean> {
  const at = join(copy, relative(place.folder, app));
  // What wasn't there yet can't have failed.
  return existsSync(at) && (await run(at))?.ok === false;
}

const isAboutCode = (spec: ManifestVerifySpec) =>
  spec.kind === 'static' ? isRecord(spec.check) : spec.kind === 'command' && Boolean(spec.command);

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
