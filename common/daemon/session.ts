/**
 * How a program on this computer finds the daemon: the content of `~/.brimlet/session.json`.
 * A POSIX socket needs no token (reaching it is the authorization); a Windows pipe and the
 * loopback fallback do.
 */
export interface SessionHandshake {
  workspaceId?: string;
  defaultProjectId?: string;
  socketPath?: string;
  endpoint?: string;
  token?: string;
}

/** The project the user has open, as every window sees it. */
export interface ActiveScope {
  projectId: string | null;
  orgId: string | null;
  projectName: string | null;
}

export interface DaemonStatus {
  running: boolean;
  endpoint?: string;
  port?: number;
}
