import type { Server } from 'node:http';
import { askBrowserOwner } from '@/bridge/capabilities/browser/ask-owner';
import { leaveOwnersBrowser, setExtensionProxy } from '@/bridge/capabilities/browser/extension-road';
import { ExtensionBrowserProxy } from '@/bridge/extension-browser-proxy';
import { ExtensionBridgeServer } from '@/bridge/extension-server';
import { createTokenEndpoint } from '@/bridge/extension-token-origin';
import type { ExtensionRequests, ExtensionStatus } from '@/common/channels/desktop';
import { recordOf } from '@/common/daemon/json.pure';
import { PORT_CONFIG } from '@/main/ports';
import { readJsonFile, writeJsonFile } from '@/system/json-file';
import { answerPages, pageChannels } from '@/system/page-channels';

/**
 * Lets agents work in the owner's own browser, through the extension in it. Any extension there can fetch the token, so
 * the owner says which one is let in.
 */
export class ExtensionBridge {
  private readonly server = new ExtensionBridgeServer(
    PORT_CONFIG.extensionWebSocket,
    (id) => this.decisions.get(id) === true,
  );
  private endpoint: Server | undefined;
  /** What the owner said of each extension, by its id. */
  private readonly decisions = new Map<string, unknown>();
  /** The extensions that the owner was asked about since the start. */
  private readonly asked = new Set<string>();

  /** `file` keeps what the owner said. */
  constructor(private readonly file: string) {}

  async startExtensionBridge(): Promise<void> {
    const { server } = this;
    for (const [id, said] of Object.entries(recordOf(await readJsonFile(this.file)))) {
      this.decisions.set(id, said);
    }
    const tellPages = () => pageChannels().broadcast('browser-extension:changed', this.status());
    server.on('connected', tellPages);
    server.on('disconnected', tellPages);
    server.on('waiting', () => {
      tellPages();
      void this.askAboutNewcomer();
    });

    answerPages<ExtensionRequests>({
      'browser-extension:getStatus': () => this.status(),
      // The one that the owner saw: another may have taken its place meanwhile.
      'browser-extension:connect': async (_page, id) => {
        await this.decide(id, true);
        server.letIn();
        return this.status();
      },
      'browser-extension:disconnect': async () => {
        const { client } = server.getStatus();
        if (client) await this.decide(client.id, false);
        await leaveOwnersBrowser();
        server.disconnect();
        return this.status();
      },
    });

    setExtensionProxy(new ExtensionBrowserProxy(server));
    await server.start();
    if (!server.getStatus().serverRunning) return;
    this.endpoint = createTokenEndpoint(() => server.getAuthToken());
    const port = PORT_CONFIG.extensionTokenHttp;
    this.endpoint.on('error', ({ message }) =>
      console.error(
        `[Extension] The Brimlet extension in your browser can't sign in. Close what uses port ${port}, then start Brimlet again. (${message})`,
      ),
    );
    this.endpoint.listen(port, '127.0.0.1');
  }

  /** For another owner: it is their browser now in which agents would work, so they are asked themselves. */
  async forgetExtensions(): Promise<void> {
    if (this.decisions.size === 0) return;
    this.decisions.clear();
    this.asked.clear();
    await this.keepDecisions();
    await leaveOwnersBrowser();
    this.server.disconnect();
  }

  async stopExtensionBridge(): Promise<void> {
    this.endpoint?.close();
    this.endpoint?.closeAllConnections();
    await leaveOwnersBrowser();
    this.server.stop();
  }

  private async askAboutNewcomer(): Promise<void> {
    const { waiting } = this.server.getStatus();
    if (!waiting || this.decisions.has(waiting.id) || this.asked.has(waiting.id)) return;
    this.asked.add(waiting.id);
    const answer = await askBrowserOwner({
      title: 'Connect Your Browser',
      message: [
        'An extension of your browser wants to connect to Brimlet. Agents then work in that browser, with your tabs and all you are signed in to.',
        `Only connect the Brimlet extension. Your browser's page of extensions shows its ID:\n${waiting.id}`,
      ].join('\n\n'),
      buttons: ['Not Now', 'Connect'],
    });
    if (answer === undefined || this.decisions.has(waiting.id)) return;
    await this.decide(waiting.id, answer === 1);
    this.server.letIn();
  }

  private async decide(id: string, allowed: boolean): Promise<void> {
    this.decisions.set(id, allowed);
    await this.keepDecisions();
  }

  private keepDecisions(): Promise<void> {
    return writeJsonFile(this.file, Object.fromEntries(this.decisions), { mode: 0o600 });
  }

  private status(): ExtensionStatus {
    const { serverRunning, client, waiting } = this.server.getStatus();
    return { listening: serverRunning, connected: client, waiting };
  }
}
