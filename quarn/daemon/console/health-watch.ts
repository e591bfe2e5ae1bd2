import type { DaemonDiagnostics } from '@/common/channels/quarn';
import { AppList } from '@/common/records/app';
import type { UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import type { CloudParts, DaemonParts } from '@/quarn/daemon/server/types';
import { closeIncident, openIncident } from '@/quarn/daemon/shipping/incidents';
import {
  FRESH_TARGET,
  type HealthTarget,
  incidentSummary,
  incidentTitle,
  type ProbeResult,
  recordProbe,
  type TargetState,
  targetKey,
  targetsFrom,
} from './health-watch.pure';

/**
 * Publishing tells whether an app went live; this tells whether it still is an hour later. Every few minutes the
 * public addresses of the project's apps are looked at, and an app that has stopped answering is put on the board.
 */

const PROBE_TIMEOUT_MS = 10_000;
const DEFAULT_INTERVAL_MS = 5 * 60_000;

export interface HealthCheck extends HealthTarget {
  result: ProbeResult;
  /** In a row, this one included. */
  failures: number;
  incidentOpened: boolean;
}

/** Of this run of the app: after a start, an app must be seen up once more before it can go down. */
const states = new Map<string, TargetState>();
let watch = { running: false, intervalMs: 0 };

export const getHealthWatchStatus = (): DaemonDiagnostics['healthWatch'] => ({
  ...watch,
  trackedTargets: states.size,
});

export const healthStateFor = (appId: string, environment: HealthTarget['environment']): TargetState =>
  states.get(targetKey({ appId, environment })) ?? FRESH_TARGET;

export const resetHealthState = (): void => states.clear();

/** Looks at an address once. A site that leads on to its sign-in page is up. */
async function probe(url: string, limitMs = PROBE_TIMEOUT_MS): Promise<ProbeResult> {
  const startedAt = performance.now();
  const result = (ok: boolean, status: number | null, error: string | null): ProbeResult => {
    return { url, ok, status, ms: Math.round(performance.now() - startedAt), error };
  };
  try {
    // Never HEAD: many servers refuse it where they answer GET.
    const { status, body } = await fetch(url, {
      headers: { 'user-agent': 'Brimlet-Health/1', 'cache-control': 'no-cache' },
      signal: AbortSignal.timeout(limitMs),
    });
    void body?.cancel().catch(() => {});
    const ok = status >= 200 && status <= 399;
    return result(ok, status, ok ? null : `answered ${status}`);
  } catch (error) {
    const isLate = error instanceof Error && error.name === 'TimeoutError';
    return result(false, null, isLate ? `no answer within ${Math.round(limitMs / 1000)}s` : reasonOf(error));
  }
}

/** What went wrong lies inside the error that says only that something did. */
function reasonOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const inner: unknown = error instanceof AggregateError ? error.errors[0] : error.cause;
  return inner ? reasonOf(inner) : error.message;
}

/**
 * Looks at every address of the project, or of one app, and files what has turned out to be an outage. The cloud's refusal
 * to list them is handed on: nothing found would read as good health.
 */
export async function sweepHealth(
  { upstream, outbox }: CloudParts,
  projectId: string,
  appId?: string,
  intervalMs = DEFAULT_INTERVAL_MS,
): Promise<UpstreamResult<HealthCheck[]>> {
  const apps = await upstream.call({ path: '/apps', query: { project: projectId }, reads: AppList });
  if (!apps.ok) return apps;
  const targets = targetsFrom(apps.data);
  const checks = await Promise.all(
    targets.filter((target) => !appId || target.appId === appId).map(checkTarget),
  );
  for (const { appName, url, failures, result, incidentOpened, ...target } of checks) {
    if (!incidentOpened) continue;
    await openIncident(outbox, {
      source: 'health',
      key: targetKey(target),
      projectId,
      title: incidentTitle(appName),
      summary: incidentSummary({ appName, url, failures, intervalMs, error: result.error }),
      appId: target.appId,
    });
  }
  return { ok: true, status: 200, data: checks };
}

async function checkTarget(target: HealthTarget): Promise<HealthCheck> {
  const result = await probe(target.url);
  const key = targetKey(target);
  const { state, action } = recordProbe(states.get(key), result, target.environment);
  states.set(key, state);
  if (action === 'recovered') closeIncident('health', key);
  return { ...target, result, failures: state.failures, incidentOpened: action === 'open-incident' };
}

/**
 * Looks at the project's apps from time to time, first after one interval: right after a start the network may not be
 * up yet. Returns the function that ends it.
 */
export function startHealthWatch(daemon: DaemonParts, intervalMs = DEFAULT_INTERVAL_MS): () => void {
  let isSweeping = false;
  const timer = setInterval(async () => {
    const projectId = daemon.host.getDefaultProjectId();
    // Two at once would count a failure twice.
    if (isSweeping || !projectId) return;
    isSweeping = true;
    await sweepHealth(daemon, projectId, undefined, intervalMs).catch(() => {});
    isSweeping = false;
  }, intervalMs);
  timer.unref();
  watch = { running: true, intervalMs };
  return () => {
    clearInterval(timer);
    watch = { ...watch, running: false };
  };
}
