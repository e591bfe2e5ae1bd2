import type { BridgeConfig, BridgeResult, SecurityPolicy } from '@/common/bridge/bridge-types';
import type { BridgeRequests } from '@/common/channels/bridge';
import { refreshConsoleFeed } from '@/quarn/daemon/server/local-work';
import { announceChange } from '@/system/changes';
import { answerPages, pageChannels } from '@/system/page-channels';
import { BridgeClient, type BridgeServices } from './bridge-client';
import { fitsNoFile } from './bridge-security';

let client: BridgeClient | null = null;
let stopAnswering = () => {};

const done: BridgeResult = { success: true };
const notInitialized: BridgeResult = { success: false, error: 'Bridge not initialized' };

/** Creates the process's one bridge client and opens it to the pages. The caller decides when to connect. */
export function setupBridgeIPC(config: BridgeConfig, services: BridgeServices): BridgeClient {
  registerChannels();
  const bridge = new BridgeClient(config, services);
  const pages = pageChannels();
  bridge.on('stateChange', (state) => pages.broadcast('bridge:stateChanged', state));
  bridge.on('activity', (entry) => pages.broadcast('bridge:activity', entry));
  bridge.on('tokenExpired', () => pages.broadcast('bridge:tokenExpired', undefined));
  bridge.on('deviceNotRegistered', () => pages.broadcast('bridge:deviceNotRegistered', undefined));
  bridge.on('bridgeError', (error) => console.warn('[Bridge] connection error:', error.message));
  client = bridge;
  return bridge;
}

/** The process's bridge client, or null before the bridge is set up. */
export function getBridgeClient(): BridgeClient | null {
  return client;
}

/** Stops answering the pages. The client stays, and is ended by its own `destroy`. */
export function cleanupBridgeIPC(): void {
  stopAnswering();
}

/** Pages get an answer also when the bridge could not be set up. */
function registerChannels(): void {
  stopAnswering = answerPages<BridgeRequests>({
    'bridge:getStatus': () => client?.getStatus() ?? null,
    'bridge:connect': () => {
      client?.connect();
      return done;
    },
    'bridge:forceReconnect': () => client?.forceReconnect() ?? notInitialized,
    'bridge:disconnect': () => {
      client?.disconnect();
      return done;
    },
    'bridge:login': async (_page, userId, projectId, accessToken) => {
      const outcome = await client?.login(userId, projectId, accessToken);
      // What goes on is asked for in the name of whoever is signed in.
      if (outcome?.success) refreshConsoleFeed();
      return outcome ?? notInitialized;
    },
    'bridge:logout': () => whenDone(client?.logout()),
    'bridge:getActivityLog': (_page, limit) => client?.getActivityLog(limit) ?? [],
    'bridge:clearActivityLog': () => {
      client?.clearActivityLog();
      return done;
    },
    'bridge:updateSecurity': async (_page, policy) => {
      // What an older list holds comes along with every other change.
      const known = pathsIn(client?.getSecurity());
      const idle = pathsIn(policy).find((entry) => fitsNoFile(entry) && !known.includes(entry));
      if (idle !== undefined) return { success: false, error: wholePathMissing(idle) };
      const outcome = await whenDone(client?.updateSecurity(policy));
      announceChange({ kind: 'bridge' });
      return outcome;
    },
    'bridge:getSecurity': () => client?.getSecurity() ?? null,
    'bridge:setEnabled': (_page, enabled) => whenDone(client?.setEnabled(enabled)),
  });
}

const pathsIn = ({ allowedPaths = [], blockedPaths = [] }: Partial<SecurityPolicy> = {}) => [
  ...allowedPaths,
  ...blockedPaths,
];

const wholePathMissing = (entry: string) =>
  `No file fits “${entry}”. Write its whole path, such as ~/Documents/Letters; a * counts only at the end.`;

async function whenDone(work: Promise<void> | undefined): Promise<BridgeResult> {
  if (!work) return notInitialized;
  await work;
  return done;
}
