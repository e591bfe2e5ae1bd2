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
