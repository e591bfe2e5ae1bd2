import type { CommandActivityStatus } from '@/common/daemon/console';

/** The words in which the cloud says how a deployment stands. Older records use other words for the same. */

type Word = string | null | undefined;

const oneOf = (...words: string[]) => {
  const known = new Set(words);
  return (status: Word): boolean => known.has(status?.toLowerCase() ?? '');
};

/** The published code is what visitors get. */
export const isReadyStatus = oneOf('ready', 'live', 'success');
export const isFailedStatus = oneOf('error', 'failed');
const isCancelledStatus = oneOf('cancelled', 'canceled');
/** On its way: worth asking about again. */
export const isPendingStatus = oneOf(
  'pending',
  'queued',
  'building',
  'initializing',
  'deploying',
  'in_progress',
);

/** Nothing more will happen to the deployment. */
export const isFinalStatus = (status: Word): boolean =>
  isReadyStatus(status) || isFailedStatus(status) || isCancelledStatus(status);

const isDone = oneOf('succeeded', 'completed');

export function activityStatusOf(status: string): CommandActivityStatus {
  if (isFailedStatus(status)) return 'failed';
  if (isCancelledStatus(status)) return 'cancelled';
  if (isReadyStatus(status) || isDone(status)) return 'succeeded';
  return status.toLowerCase() === 'queued' ? 'queued' : 'running';
}

export type DeployStage = 'queued' | 'building' | 'ready' | 'failed' | 'cancelled';

export const DEPLOY_STAGE_LABELS = {
  queued: 'Queued…',
  building: 'Building…',
  ready: 'Live',
  failed: 'Build failed',
  cancelled: 'Cancelled',
} satisfies Record<DeployStage, string>;

const isWaitingStatus = oneOf('queued', 'pending', 'initializing');

/** Any word of a deployment, or of the steps before there is one, as one of five stages. */
export function toStage(status: Word): DeployStage | null {
  if (!status) return null;
  if (isReadyStatus(status)) return 'ready';
  if (isFailedStatus(status)) return 'failed';
  if (isCancelledStatus(status)) return 'cancelled';
  return isWaitingStatus(status) ? 'queued' : 'building';
}

export interface PublishWord {
  word: string;
  tone: 'live' | 'done' | 'failed' | 'busy';
}

/** How a deployment stands, to the owner of the app. `isCurrent`: it is what its site shows now, not what was there before. */
export function publishWord(status: Word, environment: string | undefined, isCurrent: boolean): PublishWord {
  switch (toStage(status)) {
    case 'ready':
      if (!isCurrent) return { word: 'Earlier version', tone: 'done' };
      return environment === 'production'
        ? { word: 'Live', tone: 'live' }
        : { word: 'On the test site', tone: 'done' };
    case 'failed':
    case 'cancelled':
      return { word: 'Failed', tone: 'failed' };
    case 'queued':
      return { word: 'Queued', tone: 'busy' };
    default:
      return { word: 'Building…', tone: 'busy' };
  }
}
