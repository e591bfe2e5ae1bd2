import { brimletFile } from '@/system/home-paths';
import type { DaemonParts } from './types';

type Ports = Pick<DaemonParts, 'dataFolder' | 'desktop'>;

const noDesktop = (): Ports => ({ dataFolder: brimletFile('quarn'), desktop: {} });
let current: Ports | undefined;

/** For those that aren't handed the daemon's parts yet. */
export function setDaemonPorts(ports: Ports | undefined): void {
  current = ports;
}

export const daemonPorts = (): Ports => current ?? noDesktop();
