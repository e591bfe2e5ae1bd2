import type { AppRecord } from '@/common/records/app';
import { plural } from '@/common/text/title-case.pure';

/** The rules of the health watch. A monitor that cries wolf teaches its owner to ignore the real alarm. */

export interface HealthTarget {
  appId: string;
  appName: string;
  environment: 'production' | 'preview';
  url: string;
}

export interface ProbeResult {
  url: string;
  ok: boolean;
  /** Null when nothing answered. */
  status: number | null;
  ms: number;
  error: string | null;
}

/** What is remembered of a target between two looks at it. */
export interface TargetState {
  /** In a row. */
  failures: number;
  everUp: boolean;
  /** This outage has been decided to be one. */
  incidentOpen: boolean;
}

export type HealthAction = 'none' | 'open-incident' | 'recovered';

export const FAILURES_BEFORE_INCIDENT = 3;
export const FRESH_TARGET: TargetState = { failures: 0, everUp: false, incidentOpen: false };

/** By app and not by address: a new domain doesn't make it a new outage. */
export const targetKey = ({ appId, environment }: Pick<HealthTarget, 'appId' | 'environment'>): string =>
  `${appId}:${environment}`;

/**
 * Takes a result in. An outage is one of production, of something that was up before, and never of a single failure;
 * it is opened once, however long it lasts.
 */
export function recordProbe(
  before: TargetState | undefined,
  { ok }: Pick<ProbeResult, 'ok'>,
  environment: HealthTarget['environment'] = 'production',
  threshold = FAILURES_BEFORE_INCIDENT,
): { state: TargetState; action: HealthAction } {
  const { failures, everUp, incidentOpen } = before ?? FRESH_TARGET;
  if (ok) {
    const state = { failures: 0, everUp: true, incidentOpen: false };
    return { state, action: incidentOpen ? 'recovered' : 'none' };
  }
  const opens = everUp && !incidentOpen && failures + 1 >= threshold && environment === 'production';
  return {
    state: { failures: failures + 1, everUp, incidentOpen: incidentOpen || opens },
    action: opens ? 'open-incident' : 'none',
  };
}

/**
 * Where the apps of a project can be reached for good. The address of a single deployment ends with the next one:
 * looking there would report an outage after every publish.
 */
export const targetsFrom = (apps: readonly AppRecord[]): HealthTarget[] =>
  apps.flatMap(({ id: appId, name: appName, productionUrl, previewUrl }) => {
    const at = (environment: HealthTarget['environment'], url: string | undefined) =>
      url ? [{ appId, appName, environment, url }] : [];
    return [...at('production', productionUrl), ...at('preview', previewUrl)];
  });

export const incidentTitle = (appName: string): string => `${appName} is not responding`;

export function incidentSummary(outage: {
  appName: string;
  url: string;
  failures: number;
  intervalMs: number;
  error: string | null;
}): string {
  const { appName, url, failures, intervalMs, error } = outage;
  const minutes = Math.max(1, Math.round((failures * intervalMs) / 60_000));
  const lasting = plural(minutes, 'minute');
  const last = error && ` The last attempt${error.startsWith('answered') ? '' : ':'} ${error}.`;
  return (
    `${appName} has not answered for about ${lasting} — ${failures} checks in a row failed.${last ?? ''} ` +
    `Checked at ${url}. This was opened automatically by the health check; nobody has looked at it yet.`
  );
}
