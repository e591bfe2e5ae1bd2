import { outbox } from '@/quarn/daemon/cloud/lasting';
import { UpstreamClient } from '@/quarn/daemon/cloud/upstream';
import { Approvals } from './approvals';
import type { DaemonParts, DaemonPorts, QuarnHostContext } from './types';

/** Puts together what the daemon works with. In plain Node there is no desktop around it. */
export const daemonParts = (
  host: QuarnHostContext,
  desktop: DaemonPorts = { isPackaged: false },
  approvals = new Approvals(),
): DaemonParts => ({ host, upstream: new UpstreamClient(host), outbox, desktop, approvals });
