import type { Stamped } from './row';

/** How what was built is served. */
export type Site =
  /** `isCode`: nothing was built, and the app's own folder is what visitors see. */
  | { kind: 'files'; folder: string; isCode?: boolean }
  /** The word "$PORT" among its arguments stands for the port that it gets. */
  | { kind: 'program'; folder: string; command: string; args: string[] }
  | { kind: 'page'; html: string }
  /** Something without an address, such as a mobile app. */
  | { kind: 'none' };

type DeployStatus = 'queued' | 'building' | 'ready' | 'error' | 'cancelled';

export interface DeploymentRow extends Stamped {
  project_id: string;
  web_app_id: string;
  version: number;
  environment: 'preview' | 'production';
  status: DeployStatus;
  url: string | null;
  commit_sha: string;
  trigger_type: 'manual' | 'promote' | 'env' | 'database';
  triggered_by: string;
  error_message: string | null;
  site: Site | null;
  port: number | null;
}

export interface DomainRow extends Stamped {
  domain: string;
  status: 'active' | 'misconfigured' | 'pending';
  is_primary: boolean;
  verified: boolean;
  last_checked_at: string | null;
}

export interface DeployRows {
  deployment: DeploymentRow;
  domain: DomainRow;
  /** A name of our own that an environment of an app answers to. */
  hostname: Stamped & { environment: 'preview' | 'production'; hostname: string };
  /** The stable address of one environment of an app. */
  address: Stamped & { environment: 'preview' | 'production'; port: number };
  log_line: Stamped & {
    deployment_id: string;
    environment: 'preview' | 'production';
    level: 'stdout' | 'stderr' | 'info' | 'error';
    message: string;
  };
}
