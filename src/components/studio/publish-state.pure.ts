import { statusBadge } from '@/common/apps/app-types.pure';
import { isFailedStatus, isFinalStatus, isReadyStatus, toStage } from '@/common/apps/deploy-status.pure';
import type { ShipEnvironment, ShipStatus } from '@/common/apps/ship-status';
import type { AppRecord } from '@/common/records/app';
import type { Deployment } from '@/common/records/deployment';
import type { Status } from '@/src/components/kit';
import type { Publishing } from '@/src/quarn-client/use-publishing';

/** What to do about an app's way online, one thing at a time. */
export type PublishStep = 'publish' | 'release' | 'repair';

interface PublishFailure {
  environment: ShipEnvironment;
  reason: string;
  /** Absent when the cloud never had a build of it. */
  deployment?: Deployment;
}

export interface PublishState {
  dot: Status;
  label: string;
  detail?: string;
  /** Where something is being sent right now. */
  moving: ShipEnvironment | null;
  /** The build that is on its way, once there is one. */
  build: Deployment | null;
  failure: PublishFailure | null;
  next: PublishStep | null;
  /** The test site may lack work of this computer. */
  canPublish: boolean;
  /** The test site shows something that customers don't have, whatever else comes first. */
  canRelease: boolean;
}

type Facts = Pick<Publishing, 'ship' | 'deployments' | 'sending' | 'error'> & {
  app: Pick<AppRecord, 'status'>;
  /** The app's code lies on this computer. */
  hasCode: boolean;
};

const DOT: Readonly<Record<string, Status>> = {
  error: 'failed',
  building: 'working',
  live: 'success',
  running: 'success',
};

export function readPublishState({ app, hasCode, ...online }: Facts): PublishState {
  const { ship, deployments, sending, error } = online;
  const newest = (environment: ShipEnvironment) =>
    // One that was replaced or called off says nothing of how the app stands.
    deployments?.find((row) => row.environment === environment && toStage(row.status) !== 'cancelled');
  const [preview, production] = [newest('preview'), newest('production')];
  // The app's own record is a little older.
  const isLive = deployments?.some((row) => row.environment === 'production' && isReadyStatus(row.status));
  const status = isLive && app.status !== 'published' ? 'live' : app.status;
  const build = [production, preview].find((row) => row && !isFinalStatus(row.status)) ?? null;
  const moving = sending && !sending.error ? sending.environment : (build?.environment ?? null);
  const failure = moving ? null : failureOf(sending, preview, production);
  const shown = (environment: ShipEnvironment) =>
    String(deployments?.find((row) => row.environment === environment && isReadyStatus(row.status))?.version);
  // While the cloud can't be asked, nothing can be sent there either; until it has told, what comes next may change.
  const isFree = !moving && !error && deployments !== null;
  const canRelease = isFree && shown('preview') !== 'undefined' && shown('preview') !== shown('production');
  const canPublish = isFree && hasCode && (ship?.state === 'unknown' || ship?.state === 'not_previewed');
  const next = isFree ? nextStep({ ship, failure, canPublish, canRelease }) : null;

  const rest = { moving, build, failure, next, canPublish, canRelease };
  if (moving) {
    const deed = moving === 'production' ? 'Going live' : 'Publishing';
    return { dot: 'working', label: `${deed}${sending?.waitsUntil ? ' in a moment' : '…'}`, ...rest };
  }
  if (failure && status === 'error') return { dot: 'failed', label: 'Publishing failed', ...rest };
  return {
    dot: DOT[status] ?? 'idle',
    label: statusBadge(status).label,
    detail: error ? 'can’t be checked now' : detailOf(status, ship, failure),
    ...rest,
  };
}

function failureOf(
  sending: Facts['sending'],
  preview?: Deployment,
  production?: Deployment,
): PublishFailure | null {
  if (sending?.error) return { environment: sending.environment, reason: sending.error.message };
  const deployment = [preview, production].find((row) => isFailedStatus(row?.status));
  if (!deployment) return null;
  const reason = deployment.message || 'The build failed before it went online.';
  return { environment: deployment.environment, reason, deployment };
}

function nextStep({
  ship,
  failure,
  canPublish,
  canRelease,
}: Pick<Facts, 'ship'> & Pick<PublishState, 'failure' | 'canPublish' | 'canRelease'>): PublishStep | null {
  if (!ship) return null;
  const isBroken = failure?.deployment && failure.environment === 'preview';
  if (isBroken && canPublish && !hasChangedSince(ship, failure.deployment)) return 'repair';
  if (ship.state === 'not_previewed') return canPublish ? 'publish' : null;
  if (ship.state === 'not_published' || canRelease) return 'release';
  // Who can't tell whether there is anything new doesn't press for it.
  return canPublish && !ship.preview ? 'publish' : null;
}

/** The code that failed to build isn't what lies in the folder now. */
function hasChangedSince(ship: ShipStatus, failed?: Deployment): boolean {
  const record = ship.published.preview;
  return (
    ship.local.dirty === true || record?.deploymentId !== failed?.id || record?.localRef !== ship.local.head
  );
}

function detailOf(
  status: string,
  ship: ShipStatus | null,
  failure: PublishFailure | null,
): string | undefined {
  if (failure) return failure.environment === 'preview' ? 'publishing failed' : 'going live failed';
  if (!ship || status === 'not_deployed') return undefined;
  if (ship.state === 'not_previewed') return 'has changed since';
  return ship.state === 'not_published' ? 'test site is newer' : undefined;
}
