/** The apps that run on this computer: what others use of them. */
export { expectedAppPort, resolveAppPort } from './app-port';
export { hasTunnelDependency, installTunnelDependency, lackedNetwork } from './dev-installs';
export {
  devServerOutput,
  endedSince,
  getBegunDevServer,
  getDevServer,
  getLiveDevServer,
  lastEnd,
  listDevServers,
  reapOrphanDevServers,
  startIdleSweep,
  stopAllDevServers,
  stopDevServer,
  urlLive,
} from './dev-server-table';
export {
  findAgentServer,
  letGoOfData,
  noteChangedCode,
  noteChangedSettings,
  serverAfterChange,
  startAnew,
  startDevServer,
  whenBegunAnew,
} from './dev-start';
