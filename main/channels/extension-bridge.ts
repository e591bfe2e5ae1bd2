import type { Server } from 'node:http';
import { askOwner } from '@/bridge/capabilities/browser/ask-owner';
import { leaveOwnersBrowser, setExtensionProxy } from '@/bridge/capabilities/browser/extension-road';
import { ExtensionBrowserProxy } from '@/bridge/extension-browser-proxy';
import { ExtensionBridgeServer } from '@/bridge/extension-server';
import { createTokenEndpoint } from '@/bridge/extension-token-origin';
import type { ExtensionStatus } from '@/common/channels/desktop';
import { recordOf } from '@/common/daemon/json.pure';
import { PORT_CONFIG } from '@/main/ports';
import { readJsonFile, writeJsonFile } from '@/system/json-file';
import { pageChannels } from '@/system/page-channels';

let server: ExtensionBridgeServer | undefined;
let endpoint: Server | undefined;
/** What the owner said of each extension, by its id. */
const decisions = new Map<string, unknown>();
/** The extensions that the owner was asked about since the start. */
const asked = new Set<string>();
let decisionsFile = '';

/**
 * Lets agents work in the owner's own browser, through the extension in it. Any extension there can fetch the token, so
 * the owner says which one is let in. `file` keeps what they said.
 */
export async function startExtensionBridge(file: string): Promise<void> {
  decisionsFile = file;
  for (const [id, said] of Object.entries(recordOf(await readJsonFile(file)))) decisions.set(id, said);
  const bridge = new ExtensionBridgeServer(
    PORT_CONFIG.extensionWebSocket,
    (id) => decisions.get(id) === true,
  );
  const decide = async (id: string, allowed: boolean) => {
    decisions.set(id, allowed);
    await keepDecisions();
  };

  const { handle, broadcast } = pageChannels();
  const tellPages = () => broadcast('browser-extension:changed', statusOf(bridge));
  const askAboutNewcomer = async () => {
    const { waiting } = bridge.getStatus();
    if (!waiting || decisions.has(waiting.id) || asked.has(waiting.id)) return;
    asked.add(waiting.id);
    const answer = await askOwner({
      title: 'Connect Your Browser',
      message: [
        'An extension of your browser wants to connect to Brimlet. Agents then work in that browser, with your tabs and all you are signed in to.',
        `Only connect the Brimlet extension. Your browser's page of extensions shows its ID:\n${waiting.id}`,
      ].join('\n\n'),
      buttons: ['Not Now', 'Connect'],
    });
    if (answer === undefined || decisions.has(waiting.id)) return;
    await decide(waiting.id, answer === 1);
    bridge.letIn();
  };
  bridge.on('connected', tellPages);
  bridge.on('disconnected', tellPages);
  bridge.on('waiting', () => {
    tellPages();
    void askAboutNewcomer();
  });

  handle('browser-extension:getStatus', () => statusOf(bridge));
  // The one that the owner saw: another may have taken its place meanwhile.
  handle('browser-extension:connect', async (_page, id) => {
    await decide(id, true);
    bridge.letIn();
    return statusOf(bridge);
  });
  handle('browser-extension:disconnect', async () => {
    const { client } = bridge.getStatus();
    if (client) await decide(client.id, false);
    await leaveOwnersBrowser();
    bridge.disconnect();
    return statusOf(bridge);
  });

  server = bridge;
  setExtensionProxy(new ExtensionBrowserProxy(bridge));
  await bridge.start();
  if (!bridge.getStatus().serverRunning) return;
  endpoint = createTokenEndpoint(() => bridge.getAuthToken());
  const port = PORT_CONFIG.extensionTokenHttp;
  endpoint.on('error', ({ message }) =>
    console.error(
      `[Extension] The Brimlet extension in your browser can't sign in. Close what uses port ${port}, then start Brimlet again. (${message})`,
    ),
  );
  endpoint.listen(port, '127.0.0.1');
}

const keepDecisions = () => writeJsonFile(decisionsFile, Object.fromEntries(decisions), { mode: 0o600 });

/** For another owner: it is their browser now in which agents would work, so they are asked themselves. */
export async function forgetExtensions(): Promise<void> {
  if (decisions.size === 0) return;
  decisions.clear();
  asked.clear();
  await keepDecisions();
  await leaveOwnersBrowser();
  server?.disconnect();
}

export async function stopExtensionBridge(): Promise<void> {
  endpoint?.close();
  endpoint?.closeAllConnections();
  await leaveOwnersBrowser();
  server?.stop();
}

function statusOf(bridge: ExtensionBridgeServer): ExtensionStatus {
  const { serverRunning, client, waiting } = bridge.getStatus();
  return { listening: serverRunning, connected: client, waiting };
}
