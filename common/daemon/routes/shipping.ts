import type { Restored, RestorePoint } from '@/common/apps/restore-point';
import type { LocalRef, ShipStatus } from '@/common/apps/ship-status';
import type { SyncedApp, SyncResult, SyncState } from '@/common/apps/source-sync';
import type { BuildLog, Deployment, DeploymentList, SentDeployment } from '@/common/records/deployment';
import { changes, looks, shows } from './line';

/** A shell may leave the app to be found by its folder. */
interface Shipped {
  webAppId?: string;
  cwd?: string;
}

interface Synced extends Shipped {
  cwd?: string;
  branch?: string;
  /** Its workspace is meant, in place of an app. */
  agentId?: string;
}

/** Of the app that was meant; from a project's folder, of each of its apps. */
export type SyncAnswer = SyncResult | { ref: string } | SyncedApp[];

const publishes = changes('apps', 'deployments', 'domains', 'versions');
const bringsCode = changes('app-files', 'app-folders')
  .takes<Synced>({ agentId: 'hosted-agent', webAppId: 'app' })
  .gives<SyncAnswer>();

interface Restorable {
  points: RestorePoint[];
  /** The one before the last change made here. Versions of other computers can be newer. */
  last?: RestorePoint;
}

export const shippingLines = {
  // deploy
  'POST /projects/:projectId/deploy': publishes
    .takes<Shipped & { prod?: boolean }>({ webAppId: 'app' })
    .relays<SentDeployment>(),
  'POST /projects/:projectId/deployments/promote': publishes
    .takes<Shipped & { version?: string }>({ webAppId: 'app' })
    .relays<Deployment>(),
  'GET /projects/:projectId/deployments': shows('deployments')
    .asks<'webAppId' | 'environment' | 'limit'>({ webAppId: 'app' })
    .relays<DeploymentList>(),
  'GET /projects/:projectId/deployments/latest': shows('deployments')
    .asks<'webAppId'>({ webAppId: 'app' })
    .relays<Deployment | null>(),
  'GET /projects/:projectId/deployments/:deploymentId/logs': looks().relays<BuildLog>(),

  // git
  'POST /projects/:projectId/git/push': changes('versions')
    .takes<Synced>({ agentId: 'hosted-agent', webAppId: 'app' })
    .gives<SyncAnswer>(),
  'POST /projects/:projectId/git/pull': bringsCode,
  'POST /projects/:projectId/git/sync': bringsCode,
  'POST /projects/:projectId/git/switch': bringsCode,
  'GET /projects/:projectId/git/status': shows('versions')
    .asks<'cwd'>()
    .gives<LocalRef & { state: SyncState }>(),
  'GET /projects/:projectId/git/ship-status': shows('versions')
    .asks<'webAppId' | 'cwd'>({ webAppId: 'app' })
    .gives<ShipStatus>(),

  // undo
  'GET /undo': shows('versions').asks<'cwd' | 'limit'>().gives<Restorable>(),
  'GET /checkpoints': shows('versions').asks<'cwd' | 'limit'>().gives<Restorable>(),
  'POST /undo': changes('app-files').takes<{ cwd?: string; ref?: string }>().gives<Restored>(),
  'POST /checkpoints': changes('versions')
    .takes<{ cwd?: string; label?: string }>()
    .gives<{ point: RestorePoint }>(),
};
