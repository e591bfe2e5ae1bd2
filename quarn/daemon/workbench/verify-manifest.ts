import { existsSync } from 'node:fs';
import type { VerifyCheck, VerifyResult } from '@/common/apps/verify-result';
import { Refusal } from '@/quarn/daemon/server/respond';
import { joinUrl } from './page-check';
import { noFolder, runCheck } from './verify';
import { runStaticCheck, type StaticCheck } from './verify-static';

/** A check that an app's manifest declares: whether this kind of app still does its job. */
export type ManifestVerifySpec = { id: string; name: string } & (
  | { kind: 'static'; check: StaticCheck }
  | { kind: 'command'; command: string }
  | { kind: 'live'; probe: LiveProbe }
);
type LiveSpec = Extract<ManifestVerifySpec, { kind: 'live' }>;

type LiveProbe =
  { probe: 'http'; path: string; expectStatus: number[] } | { probe: 'webhook-ping'; path: string };

export interface ManifestVerifyOptions {
  /** The ids of the checks to run; all when absent or empty. */
  only?: readonly string[];
  /** Where the app is reached; without it live probes are left out. */
  deployUrl?: string;
  signal?: AbortSignal;
}

/** What takes an instant and fails most often comes first; what needs a deployed app comes last. */
const ORDER = ['static', 'command', 'live'];

/** Runs the checks in the app's own folder, one after another. */
export async function runManifestVerify(
  folder: string,
  specs: readonly ManifestVerifySpec[],
  { only, deployUrl, signal }: ManifestVerifyOptions = {},
): Promise<VerifyResult> {
  if (!folder || !existsSync(folder)) return noFolder(folder);
  const chosen = only?.length ? specs.filter(({ id }) => only.includes(id)) : specs;
  const sorted = [...chosen].sort((a, b) => ORDER.indexOf(a.kind) - ORDER.indexOf(b.kind));
  const checks: VerifyCheck[] = [];
  const untold: string[] = [];
  let skipped = 0;
  for (const spec of sorted) {
    if (signal?.aborted) break;
    const { id, kind } = spec;
    const lack = lackOf(spec);
    if (lack) {
      const message = `The check "${id}" of this app's manifest has no ${lack}. Add it, then try again.`;
      throw new Refusal(message, 500, 'internal');
    }
    if (kind === 'static') {
      const startedAt = Date.now();
      const { ok, output, unknown } = runStaticCheck(folder, spec.check);
      // It has neither passed nor failed.
      if (unknown) untold.push(output);
      else {
        const durationMs = Date.now() - startedAt;
        const command = `static:${spec.check.rule}`;
        checks.push({ id, kind, name: spec.name, command, ok, exitCode: ok ? 0 : 1, durationMs, output });
      }
    } else if (kind === 'command') checks.push({ id, kind, ...(await runCheck(folder, spec, signal)) });
    else if (deployUrl) checks.push(await runLiveProbe(deployUrl, spec, signal));
    else skipped++;
  }
  // An app that isn't deployed has not failed this; it hasn't been asked.
  if (skipped > 0) untold.push(`${skipped} live probe(s) skipped — the app isn't deployed yet.`);
  return {
    ok: checks.every(({ ok }) => ok),
    cwd: folder,
    checks,
    ran: checks.length > 0,
    ...(untold.length > 0 && { note: untold.join(' ') }),
  };
}

/** A manifest can be written by hand. */
function lackOf(spec: ManifestVerifySpec): string | undefined {
  const given: Record<string, unknown> = { ...spec };
  const wanted = { static: 'check', command: 'command', live: 'probe' }[spec.kind];
  return !wanted || given[wanted] ? undefined : `"${wanted}"`;
}

/** A deployment that was asleep takes a while. */
const PROBE_TIMEOUT_MS = 15_000;

/** Asks a deployed app whether it answers as it should. */
async function runLiveProbe(
  deployUrl: string,
  { id, name, probe }: LiveSpec,
  signal?: AbortSignal,
): Promise<VerifyCheck> {
  const url = joinUrl(deployUrl, probe.path);
  const expected = probe.probe === 'http' ? probe.expectStatus : [200, 204];
  const startedAt = Date.now();
  const timeout = AbortSignal.timeout(PROBE_TIMEOUT_MS);
  const ended = (ok: boolean, output: string): VerifyCheck => ({
    id,
    kind: 'live',
    name,
    command: `live:${probe.probe} ${url}`,
    ok,
    exitCode: ok ? 0 : 1,
    durationMs: Date.now() - startedAt,
    output,
  });
  try {
    const { status, body } = await fetch(url, {
      method: probe.probe === 'webhook-ping' ? 'POST' : 'GET',
      // The answer of an earlier deployment says nothing about this one.
      headers: { 'cache-control': 'no-cache' },
      signal: signal ? AbortSignal.any([timeout, signal]) : timeout,
    });
    await body?.cancel();
    return expected.includes(status)
      ? ended(true, `${status} from ${url}`)
      : ended(false, `expected ${expected.join(' or ')}, got ${status} from ${url}`);
  } catch (error) {
    if (timeout.aborted) return ended(false, `no response within ${PROBE_TIMEOUT_MS / 1000}s from ${url}`);
    return ended(false, `could not reach ${url}: ${reasonOf(error as Error)}`);
  }
}

/** What `fetch` throws only says that it failed; why stands below. */
const reasonOf = ({ message, cause }: Error) => (cause instanceof Error && cause.message) || message;
