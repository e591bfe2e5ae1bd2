import { accessSync, constants, existsSync, mkdirSync } from 'node:fs';
import type { Server } from 'node:http';
import { homedir } from 'node:os';
import { dirname, join, sep } from 'node:path';
import { BridgeHub } from './bridge-hub';
import type { Cloud } from './cloud';
import { closeInterruptedWork } from './cloud-agent';
import { Databases } from './databases';
import { Deployer } from './deployer';
import { Faults } from './faults';
import { FileStore } from './file-store';
import { listenLocally } from './listen';
import { Repositories } from './repositories';
import { RequestLog } from './request-log';
import { cloudRouter } from './router';
import { families } from './routes';
import { cloudServer } from './server';
import { Store } from './store';

export interface CloudOptions {
  /** 8000 unless named; 0 takes a free one. */
  port?: number;
  /** A second port with the same answers, for callers that reach the workflow service by its own address. */
  workflowPort?: number;
  /** Where everything is kept. `BRIMLET_CLOUD_DATA` names it otherwise. */
  dataFolder?: string;
  /** Serves the development controls below `/__dev`. */
  testing?: boolean;
  env?: Record<string, string | undefined>;
}

export interface RunningCloud {
  url: string;
  port: number;
  /** Every request it saw, oldest first. */
  requests: RequestLog;
  /** Answers put in a route's place. */
  faults: Faults;
  close: () => Promise<void>;
}

/** Where programs of this system keep a person's data. */
function dataHome(env: Record<string, string | undefined>): string {
  if (process.platform === 'win32') return env.LOCALAPPDATA || join(homedir(), 'AppData', 'Local');
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support');
  return env.XDG_DATA_HOME || join(homedir(), '.local', 'share');
}

function prepareFolder(folder: string): string {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    accessSync(folder, constants.W_OK);
    return folder;
  } catch {
    throw new Error(
      `The folder ${folder} can't be written. ${wayOut(folder)} another one in BRIMLET_CLOUD_DATA.`,
    );
  }
}

/** Who has started Brimlet with sudo once may have folders of root's at home. */
function wayOut(folder: string): string {
  let place = folder;
  while (!existsSync(place)) place = dirname(place);
  const isAtHome = place.startsWith(homedir() + sep);
  return isAtHome ? `Make it yours with sudo chown -R $(id -u) '${place}', or name` : 'Name';
}

/** Starts the cloud backend on this computer. What it was told stays in its data folder. */
export async function startCloud(options: CloudOptions = {}): Promise<RunningCloud> {
  const { port = 8000, workflowPort, env = process.env } = options;
  const named = options.dataFolder ?? env.BRIMLET_CLOUD_DATA;
  const dataFolder = prepareFolder(named || join(dataHome(env), 'brimlet-cloud'));
  const store = new Store(join(dataFolder, 'cloud.db'));
  const repositories = new Repositories(join(dataFolder, 'repositories'));
  const onlyNames = env.BRIMLET_CLOUD_STUB_DEPLOYS === '1';
  const cloud: Cloud = {
    store,
    bridge: new BridgeHub(store),
    requests: new RequestLog(),
    faults: new Faults(),
    files: new FileStore(store, join(dataFolder, 'files')),
    repositories,
    databases: new Databases(store, join(dataFolder, 'databases')),
    deployer: new Deployer(store, repositories, join(dataFolder, 'deployments'), onlyNames),
    dataFolder,
    env,
    url: '',
    testing: options.testing ?? env.BRIMLET_CLOUD_TEST === '1',
  };
  closeInterruptedWork(cloud);
  const find = cloudRouter(families(cloud));
  const servers: Server[] = [];
  const close = async () => {
    cloud.bridge.stop();
    await Promise.all(
      servers.map((server) => {
        const closed = new Promise((done) => server.close(done));
        server.closeAllConnections();
        return closed;
      }),
    );
    await Promise.all([repositories.settle(), cloud.databases.close(), cloud.deployer.close()]);
    store.close();
  };
  try {
    const main = await listenLocally(() => cloudServer(cloud, find), port);
    servers.push(...main.servers);
    cloud.url = `http://localhost:${main.port}`;
    if (workflowPort !== undefined)
      servers.push(...(await listenLocally(() => cloudServer(cloud, find), workflowPort)).servers);
    await Promise.all([cloud.databases.resume(), cloud.deployer.resume()]);
    return { url: cloud.url, port: main.port, requests: cloud.requests, faults: cloud.faults, close };
  } catch (error) {
    await close();
    throw error;
  }
}
