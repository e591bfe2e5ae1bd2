import { Outbox } from '@/quarn/daemon/cloud/outbox';
import { UpstreamClient } from '@/quarn/daemon/cloud/upstream';
import type { DaemonParts, DaemonPorts, QuarnHostContext } from './types';

/** Puts together what the daemon works with. In plain Node there is no desktop around it. */
export function daemonParts(
  host: QuarnHostContext,
  desktop: DaemonPorts = { isPackaged: false },
  /** Hears why the cloud will never take something that was to reach it. */
  onRefused?: (reason: string) => void,
): DaemonParts {
  const upstream = new UpstreamClient(host);
  return { host, upstream, outbox: new Outbox(upstream, onRefused), desktop };
}
