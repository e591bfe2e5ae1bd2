import {
  isFailedStatus,
  isReadyStatus,
  type PublishWord,
  publishWord,
} from '@/common/apps/deploy-status.pure';
import type { DeployProgressEvent } from '@/common/channels/quarn';
import type { Deployment } from '@/common/records/deployment';

/** What each site of each app shows now, out of a list whose newest come first. */
function currentDeployments(deployments: readonly Deployment[]): Deployment[] {
  const current = new Map<string, Deployment>();
  for (const row of deployments) {
    const site = `${row.web_app_id} ${row.environment}`;
    if (row.web_app_id && isReadyStatus(row.status) && !current.has(site)) current.set(site, row);
  }
  return [...current.values()];
}

export interface HistoryRow extends Deployment {
  state: PublishWord;
  /** It can be put in front of the customers: it was ready once, and isn't what they see now. */
  canGoLive: boolean;
}

/** What the history shows. A list of previews only doesn't tell what is live: `published` does. */
export function historyRows(
  shown: readonly Deployment[],
  published: readonly Deployment[] = [],
): HistoryRow[] {
  const current = currentDeployments([...shown, ...published]);
  const isLive = ({ web_app_id, version }: Deployment) =>
    current.some(
      (row) => row.environment === 'production' && row.web_app_id === web_app_id && row.version === version,
    );
  return shown.map((row) => ({
    ...row,
    state: publishWord(
      row.status,
      row.environment,
      current.some(({ id }) => id === row.id),
    ),
    canGoLive: isReadyStatus(row.status) && Boolean(row.web_app_id) && !isLive(row),
  }));
}

/**
 * How an app's latest publish stands. What was pushed is newer than any list, until the list has a deployment that began
 * later: one of another computer, of which nobody here hears.
 */
export function latestNews(deployments: readonly Deployment[], progress: DeployProgressEvent | null) {
  const pushed = deployments.findIndex(({ id }) => id === progress?.deployId);
  if (!progress || pushed > 0) {
    const [latest] = deployments;
    return { status: latest?.status, build: latest, phase: undefined, reason: failureOf(latest) };
  }
  const { status, phase, message } = progress;
  // Nothing was built: the last build stands as it did.
  if (!progress.deployId && isFailedStatus(status)) {
    const [latest] = deployments;
    return { status: latest?.status, build: latest, phase: undefined, reason: message };
  }
  // Before there is a build, none that was is meant.
  const build = pushed === 0 ? { ...deployments[0]!, status } : undefined;
  const reason = isFailedStatus(status) ? message || failureOf(build) : undefined;
  return { status, build, phase: phase && message, reason };
}

const failureOf = (row: Deployment | undefined) =>
  row && isFailedStatus(row.status) ? (row.message ?? undefined) : undefined;
