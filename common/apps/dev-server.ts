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
}
