/** An app's own server that runs on this computer. */
export interface DevServer {
  webAppId: string;
  kind: string;
  /** The app's folder. */
  cwd: string;
  /** The package script that runs, or what runs in its place. */
  script: string;
  flavor: 'web' | 'expo';
  port: number;
  url: string;
  /** Where a phone in the same network opens it. */
  lanUrl?: string;
  startedAt: number;
  /** It can be reached from outside the network, at `tunnelUrl` once that is known. */
  tunnel?: boolean;
  tunnelUrl?: string;
  /** It ran already: an agent or the owner started it. */
  adopted?: boolean;
  /** When its code last changed, if its pages don't show that by themselves. */
  codeAt?: number;
}

/** How an app's server ended that nobody had stopped, until its next start. */
export interface DevServerEnd {
  /** Milliseconds since 1970. */
  at: number;
  /** Null when a signal ended it, or nobody could see it end. */
  exitCode: number | null;
  /** The end of what it printed. */
  said: string;
  /** The app has changed since, so it may run again. */
  changed?: true;
}

/** What one sees who looks at an app on this computer. */
export interface DevServerLook {
  server: DevServer | null;
  /** The end of what it printed. */
  output: string;
  ended: DevServerEnd | null;
  /** Whether something answers at the address that was asked about. */
  urlLive?: boolean;
  /** Where it will be found once it runs. */
  expectedPort?: number;
}
