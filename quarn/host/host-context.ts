import type { BridgeConfig } from '@/common/bridge/bridge-types';
import { coreApiBaseUrl } from '@/common/service-urls.pure';
import { registerSecret } from '@/quarn/daemon/server/redact.pure';
import type { QuarnHostContext } from '@/quarn/daemon/server/types';

/**
 * How the daemon learns who is signed in and where the cloud is. It keeps nothing: signing in or out or
 * choosing another project counts at the next call.
 */
export function buildHostContext(bridge: () => BridgeConfig | undefined): QuarnHostContext {
  const project = () => bridge()?.projectId || undefined;
  return {
    getBridgeJwt() {
      const token = bridge()?.authToken || undefined;
      // It lies in a file that agents can read, and opens the account.
      registerSecret(token);
      return token;
    },
    getUserId: () => bridge()?.userId || undefined,
    getCoreApiUrl: () =>
      bridge()?.coreApiUrl || process.env.BRIMLET_CORE_API_SERVICE_BASE_URL || coreApiBaseUrl(),
    getWorkspaceId: project,
    getDefaultProjectId: project,
  };
}
