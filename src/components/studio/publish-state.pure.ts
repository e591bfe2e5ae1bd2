import type { AppRecord } from '@/common/apps/app-record';
import { statusBadge } from '@/common/apps/app-types.pure';
import { isFailedStatus, isFinalStatus, isReadyStatus, toStage } from '@/common/apps/deploy-status.pure';
import type { Environment, ShipStatus } from '@/common/apps/ship-status';
import type { Status } from '@/src/components/kit';
import type { DeploymentRow, Publishing } from '@/src/quarn-client/use-publishing';

/** What to do about an app's way online, one thing at a time. */
export type PublishStep = 'publish' | 'release' | 'repair';

export interface PublishFailure {
  environment: Environment;
  reason: string;
  /** Absent when the cloud never had a build of it. */
  deployment?: DeploymentRow;
}

export interface PublishState {
  dot: Status;
  label: string;
  detail?: string;
  /** Where something is being sent right now. */
  moving: Environment | null;
  /** The build that is on its way, once there is one. */
  build: DeploymentRow | null;
  failure: PublishFailure | null;
  next: PublishStep | null;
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
  const newest = (environment: Environment) =>
    // One that was replaced or called off says nothing of how the app stands.
    deployments?.find((row) => row.environment === environment && toStage(row.status) !== 'cancelled');
  const [preview, production] = [newest('preview'), newest('production')];
  // The app's own record is a little older.
  const isLive = deployments?.some((row) => row.environment === 'production' && isReadyStatus(row.status));
  const status = isLive ? 'live' : app.status;
  const build = [production, preview].find((row) => row && !isFinalStatus(row.status)) ?? null;
  const moving = sending && !sending.error ? sending.environment : (build?.environment ?? null);
  const failure = moving ? null : failureOf(sending, preview, production);
  // While the cloud can't be asked, nothing can be sent there either.
  const next = moving || error ? null : nextStep({ hasCode, ship, preview, production, failure });

  const rest = { moving, build, failure, next };
  if (moving) {
    return { dot: 'working', label: moving === 'production' ? 'Going live…' : 'Publishing…', ...rest };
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
  preview?: DeploymentRow,
  production?: DeploymentRow,
): PublishFailure | null {
  if (sending?.error) return { environment: sending.environment, reason: sending.error.message };
  const deployment = [preview, production].find((row) => isFailedStatus(row?.status));
  if (!deployment) return null;
  const reason = deployment.message || 'The build failed before it went online.';
  return { environment: deployment.environment, reason, deployment };
}

function nextStep({
  hasCode,
  ship,
  preview,
  production,
  failure,
}: Pick<Facts, 'hasCode' | 'ship'> & {
  preview?: DeploymentRow;
  production?: DeploymentRow;
  failure: PublishFailure | null;
}): PublishStep | null {
  if (!ship) return null;
  const isBroken = failure?.deployment && failure.environment === 'preview';
  if (isBroken && hasCode && !hasChangedSince(ship, failure.deployment)) return 'repair';
  const canRelease =
    isReadyStatus(preview?.status) && String(preview?.version) !== String(production?.version);
  if (ship.state === 'not_previewed') return hasCode ? 'publish' : null;
  if (ship.state === 'not_published') return 'release';
  if (canRelease || (failure?.environment === 'production' && preview)) return 'release';
  // What can't be compared can still be sent.
  return ship.state === 'unknown' && hasCode && !preview ? 'publish' : null;
}

/** The code that failed to build isn't what lies in the folder now. */
function hasChangedSince(ship: ShipStatus, failed?: DeploymentRow): boolean {
  const record = ship?.published.preview;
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
  if (ship.state === 'not_previewed') return 'changes not published';
  return ship.state === 'not_published' ? 'test site is newer' : undefined;
}
