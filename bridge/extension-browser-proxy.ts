import type { CapabilityParams } from '@/common/bridge/bridge-types';
import { recordOf, textOf } from '@/common/daemon/json.pure';
import { isGiven } from './capabilities/params.pure';
import type { ExtensionBridgeServer } from './extension-server';

/** A tab as the extension tells of it. */
export interface ExtensionTab {
  id: unknown;
  title: string;
  url: string;
  active: boolean;
}

type Answer = Promise<unknown>;

/**
 * What can be asked of the Brimlet extension in the owner's browser. The extension knows these actions by their names
 * and parameters, so neither changes.
 */
export class ExtensionBrowserProxy {
  constructor(private readonly server: ExtensionBridgeServer) {}

  isAvailable = (): boolean => this.server.isConnected();

  /** Fails with what the extension or the connection to it says. */
  private cmd = (action: string, params: CapabilityParams = {}): Answer =>
    this.server.sendCommand(action, params);

  async listTabs(): Promise<{ tabs: ExtensionTab[] }> {
    const { tabs } = recordOf(await this.cmd('listTabs'));
    const all = Array.isArray(tabs) ? tabs.map(recordOf) : [];
    return {
      tabs: all.map(({ id, title, url, active }) => ({
        id,
        title: textOf(title) ?? '',
        url: textOf(url) ?? '',
        active: active === true,
      })),
    };
  }

  async switchTab(params: CapabilityParams): Answer {
    return this.cmd('switchTab', { tabId: params.tabId ?? (await this.findTab(params)).id });
  }

  async closeTab(params: CapabilityParams): Answer {
    const tabId = params.tabId ?? (await this.tabToClose(params)).id;
    return this.cmd('closeTab', { tabId });
  }

  tabToClose = (params: CapabilityParams): Promise<ExtensionTab> => this.findTab(params).catch(notFound);

  /** The tab that a position, or else a part of an address or title, means. */
  private async findTab({ index, url, title }: CapabilityParams): Promise<ExtensionTab> {
    const { tabs } = await this.listTabs();
    if (isGiven(index)) {
      const tab = tabs[Number(index)];
      if (tab) return tab;
      throw new NoSuchTabError(`Tab index ${index} out of range (0-${tabs.length - 1})`);
    }
    for (const [key, name, wanted] of [
      ['url', 'URL', url],
      ['title', 'title', title],
    ] as const) {
      if (!wanted) continue;
      const part = String(wanted).toLowerCase();
      const tab = tabs.find((each) => each[key].toLowerCase().includes(part));
      if (tab) return tab;
      throw new NoSuchTabError(`No tab found matching ${name} "${wanted}"`);
    }
    throw new NoSuchTabError('Provide one of: tabId, index, url, or title');
  }

  navigate = ({ url }: CapabilityParams) => this.cmd('navigate', { url });
  createTab = (params: CapabilityParams) => this.cmd('createTab', params);

  async snapshot(params?: CapabilityParams): Promise<{ snapshot: unknown }> {
    return { snapshot: recordOf(await this.cmd('snapshot', params)).snapshot };
  }

  click = ({ ref, selector }: CapabilityParams) => this.cmd('click', { ref, selector });
  fill = (params: CapabilityParams) =>
    this.cmd('fill', { ...params, text: params.text || params.value || '' });
  type = ({ ref, selector, text }: CapabilityParams) => this.cmd('type', { ref, selector, text });
  press = ({ key }: CapabilityParams) => this.cmd('press', { key });
  scrollPage = ({ direction, amount }: CapabilityParams) => this.cmd('scrollPage', { direction, amount });
  evalJs = ({ code }: CapabilityParams) => this.cmd('evalJs', { code });
  getCookies = (params?: CapabilityParams) => this.cmd('getCookies', params);
  screenshot = (params?: CapabilityParams) => this.cmd('screenshot', params);
  showAgentActivityBorder = ({ color }: CapabilityParams) => this.cmd('showAgentActivityBorder', { color });
  hideAgentActivityBorder = (params?: CapabilityParams) => this.cmd('hideAgentActivityBorder', params);
  notify = ({ title, message, id, priority }: CapabilityParams) =>
    this.cmd('notify', { title, message, id, priority });
  download = ({ url, filename, saveAs }: CapabilityParams) => this.cmd('download', { url, filename, saveAs });
  groupTabs = ({ tabIds, title, color, collapsed }: CapabilityParams) =>
    this.cmd('groupTabs', { tabIds, title, color, collapsed });
  ungroupTabs = ({ tabIds }: CapabilityParams) => this.cmd('ungroupTabs', { tabIds });
  nativeMessage = ({ hostName, message }: CapabilityParams) =>
    this.cmd('nativeMessage', { hostName, message });
}

class NoSuchTabError extends Error {}

function notFound(error: unknown): never {
  throw error instanceof NoSuchTabError ? new Error('Tab not found') : error;
}
