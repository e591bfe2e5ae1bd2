import type { BridgeHub } from './bridge-hub';
import type { Databases } from './databases';
import type { Deployer } from './deployer';
import type { Faults } from './faults';
import type { FileStore } from './file-store';
import type { Repositories } from './repositories';
import type { RequestLog } from './request-log';
import type { Store } from './store';

/** What every route may use. */
export interface Cloud {
  store: Store;
  bridge: BridgeHub;
  requests: RequestLog;
  faults: Faults;
  repositories: Repositories;
  files: FileStore;
  databases: Databases;
  deployer: Deployer;
  /** Holds the database, stored files and repositories. */
  dataFolder: string;
  /** Keys of outside services and other settings, from the environment. */
  env: Record<string, string | undefined>;
  /** This server's own address, as callers spell it. */
  url: string;
  /** Whether the development controls are served. */
  testing: boolean;
}
