import { isFailedStatus, isFinalStatus, isPendingStatus } from '@/common/apps/deploy-status.pure';
import type { ShipEnvironment } from '@/common/apps/ship-status';
import type { LogProgressEvent } from '@/common/channels/quarn';
import { AppRecord } from '@/common/records/app';
import { AppLog, DeploymentList } from '@/common/records/deployment';
import { numberOrText, readAs, withMore } from '@/common/records/schema';
import { type UpstreamLike, upstreamUntil } from '@/quarn/daemon/cloud/upstream';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import type { CloudParts } from '@/quarn/daemon/server/types';
import { pageChannels } from '@/system/page-channels';
import { closeIncident, deployIncident, openIncident } from './incidents';
import { emitDeployProgress } from './progress';
import { markPublishStatus } from './publish-record';
import { type DeploymentNow, readDeployment } from './ship-status';

/** Follows deployments until they are through, and what their apps print meanwhile. */

const DEPLOY_POLL_INTERVAL_MS = 2_500;
const LOG_POLL_INTERVAL_MS = 3_000;
/** Ten minutes of looking. Hours in which the computer slept don't count. */
const MAX_LOOKS = 600_000 / DEPLOY_POLL_INTERVAL_MS;
/** An answer that takes longer is lost: the computer has slept or changed its network. */
const ANSWER_MS = 30_000;

export interface FollowedDeployment {
  deployId: string;
  projectId: string;
  webAppId: string;
  environment: ShipEnvironment;
  /** The folder whose code it is. */
  cwd?: string;
}

/** One site of one app. Each has a log of its own: what the live site prints doesn't belong to the build of a preview. */
type LogSource = Pick<FollowedDeployment, 'projectId' | 'webAppId' | 'environment'>;
const nameOf = ({ webAppId, environment }: LogSource) => `${webAppId}:${environment}`;

/** By id. */
const followed = new Map<string, FollowedDeployment>();
type TellFailure = (reason: string | undefined) => void;
/** Who asked for each of them. Somebody may ask again while it is built. */
const askers = new Map<string, TellFailure[]>();
const tails = new Set<string>();
/** How far each log was read, so that no line is shown twice. */
const cursors = new Map<string, LogProgressEvent['cursor']>();

export const getProgressStatus = () => ({ deployPollers: followed.size, logTails: tails.size });

/** Tells all windows how the deployment goes on, and settles what hangs on its end. */
export function startDeployPoller(cloud: CloudParts, deployment: FollowedDeployment): void {
  const { deployId } = deployment;
  if (!deployId) return;
  const known = followed.get(deployId);
  // A list may have shown it before whoever began it could say whose code it is.
  if (known) return void Object.assign(known, deployment);
  followed.set(deployId, deployment);
  noticed.add(deployId);
  follow(cloud, deployment)
    .catch((error) => console.error('[Brimlet Code] deploy poll error:', error))
    .finally(() => {
      followed.delete(deployId);
      askers.delete(deployId);
    });
  const log = nameOf(deployment);
  if (tails.has(log)) return;
  tails.add(log);
  tailLog(cloud.upstream, deployment)
    .catch((error) => console.error('[Brimlet Code] log tail error:', error))
    .finally(() => tails.delete(log));
}

/** Has somebody hear why a deployment that is followed came to nothing, if it does. */
export function whenDeployFails(deployId: string, tell: TellFailure): void {
  if (followed.has(deployId)) askers.set(deployId, [...(askers.get(deployId) ?? []), tell]);
}

/** Followed before. A list that was read a moment ago may still call it unfinished, and some stay so for ever. */
const noticed = new Set<string>();
/** The deployment that ended last, by site. */
const latest = new Map<string, string>();

/**
 * Follows whatever of a list of deployments is on its way. Another computer may have begun it, or the cloud itself after a
 * setting was changed.
 */
export function followUnfinished(cloud: CloudParts, projectId: string, list: unknown): void {
  for (const { id, web_app_id: webAppId, environment, status } of readAs(DeploymentList, list)?.deployments ??
    []) {
    if (!webAppId || !isPendingStatus(status) || noticed.has(id)) continue;
    startDeployPoller(cloud, { deployId: id, projectId, webAppId, environment });
  }
}

/** With changed settings the cloud puts online anew what uses them, and no page may list that before it is over. */
export async function followRedeployed(cloud: CloudParts, projectId: string): Promise<void> {
  const { data } = await cloud.upstream.call({ path: upstreamPath('projects', projectId, 'deployments') });
  followUnfinished(cloud, projectId, data);
}

async function follow(cloud: CloudParts, deployment: FollowedDeployment): Promise<void> {
  const { deployId, projectId, webAppId } = deployment;
  let shown: string | undefined;
  for (let looks = 0; looks < MAX_LOOKS; looks++) {
    const seen = await readDeployment(patient(cloud.upstream), deployId);
    const terminal = isFinalStatus(seen?.status);
    if (seen && terminal) await settle(cloud, deployment, seen);
    if (seen && seen.status !== shown) {
      emitDeployProgress({ deployId, projectId, webAppId, ...seen, terminal });
      shown = seen.status;
    }
    if (terminal) return;
    await pause(DEPLOY_POLL_INTERVAL_MS);
  }
}

async function settle(
  cloud: CloudParts,
  { deployId, projectId, webAppId, environment, cwd }: FollowedDeployment,
  seen: DeploymentNow,
): Promise<void> {
  if (isFailedStatus(seen.status)) for (const tell of askers.get(deployId) ?? []) tell(seen.message);
  await markPublishStatus(cwd, webAppId, environment, deployId, seen);
  // A failed preview keeps nobody from anything, and a board full of them is one that nobody opens.
  if (environment !== 'production') return;
  // Of one app, not of one deployment: three tries of the same broken code are one broken build.
  const key = `${webAppId}:${environment}`;
  latest.set(key, deployId);
  const isLatest = () => latest.get(key) === deployId;
  if (isFailedStatus(seen.status))
    void fileIncident(cloud, { key, projectId, webAppId }, seen.message, isLatest);
  else closeIncident('deploy', key);
}

async function fileIncident(
  { upstream, outbox }: CloudParts,
  { key, projectId, webAppId }: { key: string; projectId: string; webAppId: string },
  reason: string | undefined,
  isLatest: () => boolean,
): Promise<void> {
  const { data: app } = await upstream.call({ path: upstreamPath('apps', webAppId), reads: AppRecord });
  const words = deployIncident(app?.name ?? 'Your app', 'production', reason);
  // The next one may have mended it by now.
  if (!isLatest()) return;
  await openIncident(outbox, { source: 'deploy', key, projectId, appId: webAppId, ...words });
}

async function tailLog(upstream: UpstreamLike, source: LogSource): Promise<void> {
  const isWanted = () => [...followed.values()].some((deployment) => nameOf(deployment) === nameOf(source));
  let wanted = true;
  while (wanted || isWanted()) {
    // Asked before reading: the last words of the last build are read too.
    wanted = isWanted();
    await readNewLines(patient(upstream), source);
    if (wanted) await pause(LOG_POLL_INTERVAL_MS);
  }
}

/** The cursor stands behind the last of them. */
const NewLines = withMore(AppLog, { cursor: numberOrText() });

async function readNewLines(upstream: UpstreamLike, source: LogSource): Promise<void> {
  const { projectId, webAppId, environment } = source;
  const after = cursors.get(nameOf(source)) ?? undefined;
  const path = `${upstreamPath('projects', projectId)}/logs`;
  const { data } = await upstream.call({ path, query: { after, webAppId, environment }, reads: NewLines });
  const { entries = [], cursor = after } = data ?? {};
  if (cursor) cursors.set(nameOf(source), cursor);
  if (entries.length === 0) return;
  pageChannels().broadcast('quarn:logs:progress', { projectId, webAppId, environment, entries, cursor });
}

const patient = (upstream: UpstreamLike) => upstreamUntil(AbortSignal.timeout(ANSWER_MS), upstream);

const pause = (ms: number) => new Promise<void>((done) => setTimeout(done, ms).unref());
