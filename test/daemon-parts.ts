import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { daemonParts } from '@/quarn/daemon/server/parts';
import type { DaemonParts } from '@/quarn/daemon/server/types';

/** What a part of the daemon works with in a test: this cloud, and whatever else is given. Nobody is signed in. */
export function partsWith(upstream: UpstreamLike, given: Partial<DaemonParts> = {}): DaemonParts {
  const nobody = () => undefined;
  const host = {
    getBridgeJwt: nobody,
    getCoreApiUrl: () => 'http://localhost:1',
    getWorkspaceId: nobody,
    getDefaultProjectId: nobody,
  };
  return daemonParts(host, { upstream: upstream as DaemonParts['upstream'], ...given });
}
