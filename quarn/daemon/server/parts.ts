import { outbox } from '@/quarn/daemon/cloud/lasting';
import { UpstreamClient } from '@/quarn/daemon/cloud/upstream';
import { brimletFile } from '@/system/home-paths';
import type { DaemonParts, QuarnHostContext } from './types';

/** Puts together what the daemon works with. What isn't given is as in plain Node, where there is no desktop around it. */
export const daemonParts = (host: QuarnHostContext, given: Partial<DaemonParts> = {}): DaemonParts => ({
  host,
  upstream: new UpstreamClient(host),
  outbox,
  dataFolder: brimletFile('quarn'),
  desktop: {},
  equipFolder() {},
  ...given,
});
