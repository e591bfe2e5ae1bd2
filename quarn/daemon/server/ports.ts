import type { DaemonPorts } from './types';

const noDesktop: DaemonPorts = { isPackaged: false };
let current = noDesktop;

/** The shell hands over once what the daemon may use of the desktop. */
export function setDaemonPorts(ports: DaemonPorts | undefined): void {
  current = ports ?? noDesktop;
}

/** What there is of the desktop around the daemon; in plain Node and in tests nothing. */
export function daemonPorts(): DaemonPorts {
  return current;
}
