import type { PublishRecord } from '@/common/records/deployment';

/** How far an app's work has come: from the folder on this computer to the test site, and on to the customers. */

export type ShipEnvironment = 'preview' | 'production';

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

export interface ShipStatus {
  local: LocalRef;
  preview: DeployedRef | null;
  production: DeployedRef | null;
  published: Record<ShipEnvironment, PublishRecord | null>;
  state: ShipState;
  /** Commits that the test site lacks; null, never 0, when that can't be told. */
  localAhead: number | null;
  /** Commits of the test site that the live site lacks. */
  previewAhead: number | null;
  /** Why the newest work of an agent here couldn't be sent to the cloud; absent when nothing waits. */
  unsent?: string;
}
