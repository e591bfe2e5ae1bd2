import { Outbox } from '@/quarn/daemon/cloud/outbox';
import { UpstreamClient } from '@/quarn/daemon/cloud/upstream';
import { brimletFile } from '@/system/home-paths';
import { Approvals } from './approvals';
import { OpenProject } from './project-scope';
import { redactTexts } from './redact.pure';
import type { DaemonParts, QuarnHostContext } from './types';

/** Puts together what the daemon works with. What isn't given is as in plain Node, where there is no desktop around it. */
export function daemonParts(host: QuarnHostContext, given: Partial<DaemonParts> = {}): DaemonParts {
  const { upstream = new UpstreamClient(host) } = given;
  return {
    host,
    upstream,
    outbox: new Outbox(upstream, undefined, redactTexts),
    approvals: new Approvals(),
    openProject: new OpenProject(),
    dataFolder: brimletFile('quarn'),
    desktop: {},
    equipFolder() {},
    ...given,
  };
}
