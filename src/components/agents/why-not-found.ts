/*
 * Turns an agent's name into one piece of advice. Node.js is looked for first, and just for
 * install commands that begin with npm; after that the daemon's health answer for the agent
 * decides between a slow start, a broken install and not being there yet.
 */
import { installedWith } from '@/common/agents/agent-catalogue';
import { to } from '@/common/daemon/routes';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/** What keeps an agent tool from being found, for whoever has just installed it or tried to. */
export async function whyNotFound(agent: string): Promise<string> {
  const { id, name, installHint } = installedWith(agent);
  if (installHint.startsWith('npm ') && !(await hasNode())) {
    return `The command needs Node.js, which isn’t on this computer. Install it from nodejs.org, open this again, then run the command.`;
  }
  const path = to('/local-agents/:agent/health', { agent: id });
  const { data } = await askDaemon({ path, query: { untried: '1' } });
  if (data?.ok) return `${name} took long to start, and is there now. Check again.`;
  if (data?.code === 'broken_install') {
    return `${data.summary} Install it again, then check again. ${data.detail ?? ''}`;
  }
  return `${name} isn’t found on this computer yet. Let its installation finish, then check again. If it ended with an error, follow the install guide above.`;
}

/**
 * The cache is cleared first, so that a Node.js installed since the last check counts. Without the
 * desktop API the answer is true, and the caller goes on to the health check.
 */
async function hasNode(): Promise<boolean> {
  await desktopApi()?.workspaceClearNodeAvailableCache();
  return (await desktopApi()?.workspaceCheckNodeAvailable()) ?? true;
}
