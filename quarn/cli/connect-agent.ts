import { existsSync } from 'node:fs';
import type { AgentConnection, AgentInstallStatus } from '@/common/agents/detection';
import type { SessionHandshake } from '@/common/daemon/session';
import { brimletFile } from '@/system/home-paths';
import { brimletBinPath } from './brimlet-path';
import { installCli, isOnProcessPath } from './cli-installer';
import { writeSession } from './session-file';
import { isShellRcPatched, shellRcFiles } from './shell-rc';
import { installTeachingLayer, mainTeachingFile, notTaught } from './teaching-layer';

/** All that one agent needs to work with the app: the command, the text that teaches it, the way to the daemon. */
export async function connectAgent(
  agent: string,
  session: SessionHandshake,
  projectDir?: string,
): Promise<AgentConnection> {
  const cli = await installCli();
  const teaching = cli.installed
    ? installTeachingLayer(agent, projectDir)
    : notTaught(agent, 'Teaching layer skipped because CLI installation failed');
  return { agent, sessionFile: await writeSession(session), cli, teaching };
}

/** What the app has put on this computer, read from the disk each time. */
export function agentInstallStatus(): AgentInstallStatus {
  return {
    cliInstalled: existsSync(brimletBinPath()),
    binPath: brimletBinPath(),
    inAppPathReady: isOnProcessPath(),
    shellRcPatched: isShellRcPatched(),
    shellRcFiles: shellRcFiles().map(({ file }) => file),
    sessionPresent: existsSync(brimletFile('session.json')),
    teaching: { claude: existsSync(mainTeachingFile('claude').to) },
  };
}
