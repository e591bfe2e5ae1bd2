import { isReadyStatus } from '@/common/apps/deploy-status.pure';
import type { PublishRecord } from './publish-record';

/** What git says of an app's folder. */
export interface LocalRef {
  /** The folder is a repository of its own. */
  linked: boolean;
  branch?: string;
  head?: string;
  dirty?: boolean;
}

/** The newest deployment of an environment that is ready. */
export interface DeployedRef {
  /** A commit of the cloud's. */
  sha?: string;
  version?: number | string;
  url?: string;
  at?: string;
  /** The commit is known in this checkout too. */
  inLocalHistory?: boolean;
}

/**
 * - `unknown`: there is nothing to say, or it can't be told. Surfaces stay silent: a wrong reminder is the last one read.
 * - `not_previewed`: the test site lacks work of this computer.
 * - `not_published`: the test site is up to date, the live site is behind it.
 * - `live`: nothing is left to publish. An app that was never live is not told to go there.
 */
export type ShipState = 'unknown' | 'not_previewed' | 'not_published' | 'live';

export interface ShipInputs {
  local: LocalRef;
  preview: DeployedRef | null;
  production: DeployedRef | null;
  published: Record<'preview' | 'production', PublishRecord | null>;
}

export function resolveShipState({ local, preview, production, published }: ShipInputs): ShipState {
  if (!local.linked || !local.head) return 'unknown';
  const previewed = isReadyStatus(published.preview?.status) ? published.preview : null;
  if (!preview?.sha && !previewed) return 'not_previewed';
  // Changes that aren't committed count: publishing commits them.
  if (local.dirty) return 'not_previewed';

  if (previewed) {
    if (previewed.localRef !== local.head) return 'not_previewed';
  } else if (published.preview) {
    return 'not_previewed';
  } else if (preview?.inLocalHistory) {
    if (preview.sha !== local.head) return 'not_previewed';
  } else {
    return 'unknown';
  }

  const wentLive = isReadyStatus(published.production?.status) ? published.production : null;
  if (wentLive && previewed) return wentLive.localRef === previewed.localRef ? 'live' : 'not_published';
  if (!production?.sha) return 'live';
  // Going live commits once more, so the same code has two commits but one version.
  const versions = [preview?.version, production.version];
  if (!versions.includes(undefined)) {
    return String(versions[0]) === String(versions[1]) ? 'live' : 'not_published';
  }
  return preview?.sha && preview.sha !== production.sha ? 'not_published' : 'live';
}
