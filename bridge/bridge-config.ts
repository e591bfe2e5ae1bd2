import { randomUUID } from 'node:crypto';
import { homedir, hostname } from 'node:os';
import { sep } from 'node:path';
import type { BridgeConfig } from '@/common/bridge/bridge-types';
import { defaultSecurityPolicy } from '@/common/bridge/security-defaults.pure';
import { coreApiBaseUrl, webSocketUrlOf } from '@/common/service-urls.pure';

/**
 * The bridge record of a computer that has never signed in. Each is that of another computer: whoever needs one keeps it.
 * Both addresses lead to one backend: the token of one must never be shown to another.
 */
export function getDefaultBridgeConfig(ownFolders?: string[]): BridgeConfig {
  const coreApiUrl = process.env.BRIMLET_CORE_API_SERVICE_BASE_URL || coreApiBaseUrl();
  return {
    enabled: false,
    serverUrl: webSocketUrlOf(coreApiUrl),
    coreApiUrl,
    autoConnect: false,
    // Names don't tell computers apart: two new ones are often called the same, and so are their users.
    deviceId: randomUUID(),
    deviceName: hostname(),
    security: defaultSecurityPolicy(homedir(), sep, ownFolders),
  };
}
