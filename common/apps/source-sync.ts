export type SyncState = 'synced' | 'empty' | 'diverged' | 'error' | 'unlinked';

/** How bringing a folder and the server's copy of its code together ended. */
export interface SyncResult {
  /** Nothing went wrong. */
  ok: boolean;
  state: SyncState;
  message?: string;
}

/** The same for one of a project's apps. */
export interface SyncedApp {
  webAppId: string;
  cwd: string;
  ok: boolean;
  error?: string;
}

/** How bringing an app's first code into its new folder ended. */
export interface SeedResult {
  /** Nothing went wrong; that alone doesn't mean that there is code. */
  ok: boolean;
  /** This call brought code in. */
  seeded: boolean;
  /** There is code in the folder now. */
  ready: boolean;
  state: SyncState;
  /** Trying again later may help. */
  retryable?: boolean;
  message?: string;
}

/** How the message begins of every version that a computer sends. It is looked for in old ones, so it never changes. */
export const SENT_VERSION = 'Brimlet Quarn deploy';
