import { activityStatusOf } from '@/common/apps/deploy-status.pure';
import type { DeployProgressEvent } from '@/common/channels/quarn';
import type { CommandActivityStatus } from '@/common/daemon/console';
import { recordCommandActivity } from '@/quarn/daemon/server/command-center-activity';
import { pageChannels } from '@/system/page-channels';
import type { PublishPhase } from './git-bundle';

/**
 * A publish takes minutes, and half of that before the cloud knows of it. Every step is told to all windows as it begins,
 * and shown as one row of the command center from the first to the last.
 */

const PHASE_MESSAGE = {
  committing: 'Saving a snapshot of your folder…',
  packaging: 'Packaging your files…',
  uploading: 'Uploading to Brimlet…',
  starting: 'Starting the build…',
} satisfies Record<PublishPhase | 'starting', string>;

/** Whose publish it is, and the task that asked for it. */
export interface PublishSubject {
  projectId: string;
  webAppId: string;
  taskId?: string;
  taskTitle?: string;
}

const DETAIL: Record<CommandActivityStatus, string> = {
  succeeded: 'The published app is ready.',
  failed: 'Publishing stopped and needs review.',
  cancelled: 'Publishing was cancelled.',
  queued: 'Building and publishing the app. You can wait.',
  running: 'Building and publishing the app. You can wait.',
};

/**
 * The row of each publish under way: by its app until the cloud has a deployment of it, then by that deployment. An app can
 * be published again, or go live, while an earlier build of it still runs.
 */
const rows = new Map<string, string>();

function rowOf(deployId: string, app: string): string {
  let row = rows.get(deployId || app);
  if (!row) {
    row = rows.get(app) ?? `deploy:${deployId || `${app}:${Date.now()}`}`;
    rows.delete(app);
    rows.set(deployId || app, row);
  }
  return row;
}

export function emitDeployProgress(event: DeployProgressEvent): void {
  const { deployId, projectId, webAppId, message } = event;
  const app = `${projectId}:${webAppId}`;
  const status = activityStatusOf(event.status);
  recordCommandActivity({
    id: rowOf(deployId, app),
    kind: 'deploy',
    title: 'Publish app',
    status,
    detail: message || DETAIL[status],
    projectId,
    appId: webAppId,
    taskId: event.taskId,
    taskTitle: event.taskTitle,
    externalUrl: event.url,
    error: status === 'failed' ? message : undefined,
  });
  if (event.terminal) rows.delete(deployId || app);
  pageChannels().broadcast('quarn:deploy:progress', event);
}

export function emitDeployPhase({
  phase,
  detail,
  ...subject
}: PublishSubject & { phase: keyof typeof PHASE_MESSAGE; detail?: string }): void {
  const message = PHASE_MESSAGE[phase] + (detail ? ` (${detail})` : '');
  emitDeployProgress({ deployId: '', ...subject, status: phase, phase, message });
}

/** A publish that ended before the cloud had a deployment of it. */
export function emitDeployFailed({ message, ...subject }: PublishSubject & { message: string }): void {
  emitDeployProgress({ deployId: '', ...subject, status: 'error', message, terminal: true });
}
