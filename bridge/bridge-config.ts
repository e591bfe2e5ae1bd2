import { createHash } from 'node:crypto';
import { homedir, hostname, userInfo } from 'node:os';
import { sep } from 'node:path';
import type { BridgeConfig } from '@/common/bridge/bridge-types';
import { defaultSecurityPolicy } from '@/common/bridge/security-defaults.pure';
import { coreApiBaseUrl, resolveEnv, webSocketUrlOf } from '@/common/service-urls.pure';

/** Fixed for good: another text would make every computer a new device towards the cloud. */
const DEVICE_SUFFIX = { local: ':development', dev: ':dev', prod: '' } as const;

/**
 * The bridge record of a computer that has never signed in. A fresh copy each time.
 * Both addresses lead to one backend: the token of one must never be shown to another.
 */
export function getDefaultBridgeConfig(): BridgeConfig {
  const coreApiUrl = process.env.BRIMLET_CORE_API_SERVICE_BASE_URL || coreApiBaseUrl();
  return {
    enabled: false,
    serverUrl: webSocketUrlOf(coreApiUrl),
    coreApiUrl,
    autoConnect: false,
    deviceId: deviceIdOf(hostname(), loginName(), DEVICE_SUFFIX[resolveEnv()]),
    deviceName: hostname(),
    security: defaultSecurityPolicy(homedir(), sep),
  };
}

/** One computer and user, one id; UUID-shaped because the cloud expects that form. */
function deviceIdOf(host: string, user: string, suffix: string): string {
  const digest = createHash('sha256').update(`${host}${user}${suffix}`).digest('hex');
  return [
    digest.slice(0, 8),
    digest.slice(8, 12),
    digest.slice(12, 16),
    digest.slice(16, 20),
    digest.slice(20, 32),
  ].join('-');
}

/** An account without an entry in the user list (a container, say) has no name to ask for. */
function loginName(): string {
  try {
    return userInfo().username;
  } catch {
    return process.env.USER ?? process.env.USERNAME ?? '';
  }
}
