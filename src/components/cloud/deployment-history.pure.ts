import {
  isFailedStatus,
  isReadyStatus,
  type PublishWord,
  publishWord,
} from '@/common/apps/deploy-status.pure';
import type { DeployProgressEvent } from '@/common/channels/quarn';
import type { DeploymentRow } from '@/src/quarn-client/use-publishing';

const ofApp = ({ web_app_id, version }: DeploymentRow) => `${web_app_id} ${version}`;

/** The deployments that customers see, one of each app, out of a list whose newest come first. */
export function liveDeployments(deployments: readonly DeploymentRow[]): ReadonlySet<string> {
  const live = new Map<string, string>();
  for (const row of deployments) {
    if (row.environment !== 'production' || !isReadyStatus(row.status) || !row.web_app_id) continue;
    if (!live.has(row.web_app_id)) live.set(row.web_app_id, row.id);
  }
  return new Set(live.values());
}

export interface HistoryRow extends DeploymentRow {
  state: PublishWord;
  /** It can be put in front of the customers: it was ready once, and isn't what they see now. */
  canGoLive: boolean;
}

/** What the history shows, given everything that was published lately. */
export function historyRows(
  shown: readonly DeploymentRow[],
  published: readonly DeploymentRow[] = shown,
): HistoryRow[] {
  const live = liveDeployments(published);
  const liveVersions = new Set(published.filter(({ id }) => live.has(id)).map(ofApp));
  return shown.map((row) => ({
    ...row,
    state: publishWord(row.status, row.environment, live.has(row.id)),
    canGoLive: isReadyStatus(row.status) && Boolean(row.web_app_id) && !liveVersions.has(ofApp(row)),
  }));
}

/**
 * How an app's latest publish stands. What was pushed is newer than any list, until the list has a deployment that began
 * later: one of another computer, of which nobody here hears.
 */
export function latestNews(deployments: readonly DeploymentRow[], progress: DeployProgressEvent | null) {
  const pushed = deployments.findIndex(({ id }) => id === progress?.deployId);
  if (!progress || pushed > 0) {
    const [latest] = deployments;
    return { status: latest?.status, build: latest, phase: undefined, reason: failureOf(latest) };
  }
  const { status, phase, message } = progress;
  // Before there is a build, none that was is meant.
  const build = pushed === 0 ? { ...deployments[0]!, status } : undefined;
  const reason = isFailedStatus(status) ? message || failureOf(build) : undefined;
  return { status, build, phase: phase && message, reason };
}

const failureOf = (row: DeploymentRow | undefined) =>
  row && isFailedStatus(row.status) ? (row.message ?? undefined) : undefined;
