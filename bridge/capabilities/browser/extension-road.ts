import type { Browser } from 'playwright-core';
import { paramTextOr } from '@/bridge/capabilities/params.pure';
import type { CapabilityOperation } from '@/bridge/capabilities/types';
import type { ExtensionBrowserProxy } from '@/bridge/extension-browser-proxy';
import type { CapabilityParams } from '@/common/bridge/bridge-types';
import { parseJson, recordOf } from '@/common/daemon/json.pure';
import { assertMayClose, fieldsIn, newText, scrollIn, targetIn } from './actions';
import { inTime } from './in-time';
import {
  dropFile,
  listFileInputs,
  type PageTable,
  readPageTable,
  readPageText,
  scriptOf,
  type WhichPage,
  whichPage,
} from './page-scripts.pure';
import { addressNamed, cutToLength, inPage, tableFound } from './read';
import { closeBrowser } from './session';
import { browserSession, openPage } from './state';
import { dropIn, droppedAt } from './uploads';

/**
 * The other way to a browser: the owner's own, with their tabs and sign-ins, through the Brimlet extension in it. Each
 * call takes it while the extension is connected, unless an agent has asked for a browser of its own and still has it.
 */

let extension: ExtensionBrowserProxy | undefined;
/** The one that was asked for. */
let chosen: Browser | undefined;
/** Tabs that were opened for agents; all others are the owner's. */
const agentTabs = new Set<unknown>();

export function setExtensionProxy(proxy: ExtensionBrowserProxy | undefined): void {
  extension = proxy;
}

const extensionInUse = (): boolean =>
  extension?.isAvailable() === true && !(chosen?.isConnected() && chosen === browserSession.browserInstance);

type ThroughExtension = (browser: ExtensionBrowserProxy, params: CapabilityParams) => Promise<unknown>;

const THROUGH_EXTENSION: Readonly<Record<string, ThroughExtension>> = {
  async open(browser, params) {
    return { success: true, ...(await pageIn(browser, params)) };
  },

  async getPageContent(browser, params) {
    await goTo(browser, params);
    const { text, title, url } = await run<typeof readPageText>(browser, scriptOf(readPageText, 'body'));
    return { title, text: cutToLength(text ?? '', params), url };
  },

  async extractText(browser, params) {
    await goTo(browser, params);
    const selector = paramTextOr(params.selector, '') || 'body';
    const { text, url } = await run<typeof readPageText>(browser, scriptOf(readPageText, selector));
    if (text === null) throw new Error(`Nothing on the page matches the selector ${selector}`);
    return { text: text.trim(), url, selector };
  },

  async scrapeTable(browser, params) {
    const { url } = await pageIn(browser, params);
    const tableIndex = Number(params.tableIndex) || 0;
    const table = await run<(index: number) => PageTable | number>(
      browser,
      scriptOf(readPageTable, tableIndex),
    );
    return { ...tableFound(table), tableIndex, url };
  },

  async screenshot(browser, params) {
    const { url } = await pageIn(browser, params);
    const { data } = recordOf(await browser.screenshot());
    return { data: paramTextOr(data, '').replace(/^data:[^,]*,/, ''), format: 'png', url };
  },

  snapshot: (browser) => browser.snapshot(),

  async clickElement(browser, params) {
    const { url } = await pageIn(browser, params);
    const selector = paramTextOr(params.selector, '');
    await browser.click({ selector });
    return { success: true, url, selector };
  },

  async fillForm(browser, params) {
    const fields = fieldsIn(params);
    const { url } = await pageIn(browser, params);
    for (const { selector, value } of fields) await browser.fill({ selector, text: value });
    return { success: true, url, filledFields: fields.map(({ selector }) => selector) };
  },

  click: (browser, params) => browser.click(elementIn(params)),
  fill: (browser, params) => browser.fill({ ...elementIn(params), text: newText(params) }),
  type: (browser, params) => browser.type({ ...elementIn(params), text: paramTextOr(params.text, '') }),
  press: (browser, { key }) => browser.press({ key: paramTextOr(key, '') }),
  scrollPage: (browser, params) => browser.scrollPage(scrollIn(params)),
  evalJs: (browser, { code }) => browser.evalJs({ code: paramTextOr(code, '') }),
  getCookies: (browser) => browser.getCookies(),

  /** With their ids, which groups are made of. */
  async listTabs(browser) {
    const { tabs } = await browser.listTabs();
    return { tabs: tabs.map((tab, index) => ({ index, ...tab })), count: tabs.length };
  },

  switchTab: (browser, { index, url, title }) => browser.switchTab({ index, url, title }),

  async closeTab(browser, { index, url, title }) {
    const tab = await browser.tabToClose({ index, url, title });
    if (!agentTabs.has(tab.id)) await assertMayClose(tab);
    return browser.closeTab({ tabId: tab.id });
  },

  async showAgentActivityBorder(browser, params) {
    Object.assign(border, { on: true, color: paramTextOr(params.color, 'blue'), drawn: true });
    return browser.showAgentActivityBorder({ color: border.color });
  },

  async hideAgentActivityBorder(browser) {
    Object.assign(border, { on: false, drawn: false });
    return browser.hideAgentActivityBorder();
  },

  notify: (browser, { title, message, id, priority }) =>
    browser.notify({
      title: paramTextOr(title, ''),
      message: paramTextOr(message, ''),
      id: paramTextOr(id, undefined),
      priority: priority === undefined ? undefined : Number(priority),
    }),

  download: (browser, params) =>
    browser.download({
      url: addressNamed(params),
      filename: paramTextOr(params.filename, undefined),
      saveAs: params.saveAs === true,
    }),

  async groupTabs(browser, { tabIds, title, color, collapsed }) {
    return browser.groupTabs({
      tabIds: idsIn(tabIds),
      title: paramTextOr(title, undefined),
      color: paramTextOr(color, undefined),
      collapsed: collapsed === true,
    });
  },

  ungroupTabs: async (browser, { tabIds }) => browser.ungroupTabs({ tabIds: idsIn(tabIds) }),

  nativeMessage: (browser, { hostName, message }) =>
    browser.nativeMessage({ hostName: paramTextOr(hostName, ''), message: message ?? {} }),

  uploadFile: notInOwnersBrowser(
    'use uploadFileDragDrop to drag-and-drop the file, or click the upload button and then use handleNativeFileDialog to navigate the native dialog.',
  ),
  uploadFileViaChooser: notInOwnersBrowser(
    'click the upload button with browserClickRef, then use handleNativeFileDialog to navigate the native dialog. Or use uploadFileDragDrop if the site has a drop zone.',
  ),

  async uploadFileDragDrop(browser, params) {
    if (!paramTextOr(params.selector, '')) {
      throw new Error('Name the drop zone by a CSS selector: in this browser a ref does not reach it.');
    }
    const { target, file } = await dropIn(params);
    const dropped = await run(browser, scriptOf(dropFile, null, { target, file }));
    return droppedAt(target, file, dropped, 'dragdrop-extension');
  },

  async findFileInputs(browser) {
    const inputs = await run<typeof listFileInputs>(browser, scriptOf(listFileInputs));
    return { inputs, count: inputs.length };
  },
};

const CHOOSES_BROWSER = /^(launchBrowser|connectCDP|attachToExistingBrowser)$/;

/** Leads each call to the browser that is in use when it starts. */
export const onItsRoad =
  (name: string, operation: CapabilityOperation): CapabilityOperation =>
  async (...call) => {
    const [params] = call;
    // The owner's browser needn't start again for agents that are in it already.
    if (name === 'attachToExistingBrowser' && !params.browser && extension?.isAvailable()) {
      await closeBrowser();
      const { tabs } = await extension.listTabs();
      return { success: true, tabs, tabCount: tabs.length };
    }
    if (extension && extensionInUse() && Object.hasOwn(THROUGH_EXTENSION, name)) {
      const answer = await THROUGH_EXTENSION[name]!(extension, params);
      await markAtWork(name, params);
      return answer;
    }
    if (name === 'closeBrowser') await leaveOwnersBrowser();
    const answer = await operation(...call);
    if (CHOOSES_BROWSER.test(name)) chosen = browserSession.browserInstance;
    return answer;
  };

const border = { on: true, color: 'blue', drawn: false };
let redraw: NodeJS.Timeout | undefined;

const ON_PAGE =
  /^(open|getPageContent|extractText|scrapeTable|screenshot|snapshot|scrollPage|evalJs|switchTab|uploadFileDragDrop|findFileInputs)$/;
/** What may lead to another page, which comes without the border. */
const MAY_NAVIGATE = /^(click|fill|type|press|clickElement|fillForm)$/;
const NEXT_PAGE_MS = 1_500;

/** The owner sees from the first call on that an agent works in their tab. */
async function markAtWork(name: string, { url }: CapabilityParams): Promise<void> {
  if (MAY_NAVIGATE.test(name)) {
    clearTimeout(redraw);
    redraw = setTimeout(drawBorder, NEXT_PAGE_MS).unref();
  } else if (ON_PAGE.test(name) && (url || name === 'switchTab' || !border.drawn)) {
    await drawBorder();
  }
}

async function drawBorder(): Promise<void> {
  if (!extension || !border.on || !extensionInUse()) return;
  border.drawn = true;
  // The browser's own pages don't allow it.
  await extension.showAgentActivityBorder({ color: border.color }).catch(() => {});
}

/** Takes away what shows that an agent is at work. Never fails. */
export async function leaveOwnersBrowser(): Promise<void> {
  clearTimeout(redraw);
  const { drawn } = border;
  Object.assign(border, { on: true, color: 'blue', drawn: false });
  if (drawn && extension?.isAvailable()) {
    await inTime(1_000, extension.hideAgentActivityBorder()).catch(() => {});
  }
}

interface PageFacts {
  url: string;
  title: string;
}

async function pageIn(browser: ExtensionBrowserProxy, params: CapabilityParams): Promise<PageFacts> {
  const opened = await goTo(browser, params);
  if (opened) return opened;
  // The browser's own pages run no script, but they have a picture.
  const script = run<typeof readPageText>(browser, scriptOf(readPageText, 'title'));
  const { url, title } = await script.catch(() => ({ url: '', title: '' }));
  return { url, title };
}

/** Opens the address, if one is given, and never in a tab of the owner's: they may have written something there. */
async function goTo(
  browser: ExtensionBrowserProxy,
  params: CapabilityParams,
): Promise<PageFacts | undefined> {
  const url = addressNamed(params);
  if (!url) return undefined;
  opening ??= goToAgentTab(browser).finally(() => {
    opening = undefined;
  });
  await opening;
  const { title } = recordOf(await browser.navigate({ url }));
  return { url, title: paramTextOr(title, '') };
}

let opening: Promise<void> | undefined;

async function goToAgentTab(browser: ExtensionBrowserProxy): Promise<void> {
  const { tabs } = await browser.listTabs();
  let tab = tabs.find(({ id, active }) => active && agentTabs.has(id));
  if (!tab) {
    await browser.createTab({});
    const known = new Set(tabs.map(({ id }) => id));
    tab = (await browser.listTabs()).tabs.find(({ id }) => !known.has(id));
    if (!tab) throw new Error('The browser opened no new tab. Ask its owner to look at it.');
    agentTabs.add(tab.id);
  }
  // With several windows, each has an active tab.
  await browser.switchTab({ tabId: tab.id });
}

/** What a script in the page answers. It comes from the page and is only handed on. */
async function run<F extends (...args: never[]) => unknown>(
  browser: ExtensionBrowserProxy,
  script: string,
): Promise<ReturnType<F>> {
  const { result } = recordOf(await browser.evalJs({ code: `JSON.stringify(${script})` }));
  const value = typeof result === 'string' ? parseJson(result) : undefined;
  if (value === undefined) throw new Error('The page could not be read. Open another one, or try again.');
  return value as ReturnType<F>;
}

const WHICH_PAGE_MS = 2_000;

/** The page that agents use now. One that hangs, or is the browser's own, tells nothing about itself. */
export async function pageInUse(): Promise<WhichPage> {
  const script = scriptOf(whichPage);
  const told = (answer: Promise<WhichPage>) => inTime(WHICH_PAGE_MS, answer).catch(() => undefined);
  if (extension && extensionInUse()) {
    return (await told(run<typeof whichPage>(extension, script))) ?? { url: '' };
  }
  const page = openPage();
  // A page can say that it is another one, but not to the browser.
  return page ? { ...(await told(page.evaluate(script))), url: page.url() } : { url: '' };
}

/** Asks the page that agents use now, if there is one. */
export async function askPageInUse<F extends () => unknown>(question: F): Promise<ReturnType<F> | undefined> {
  const script = scriptOf(question);
  if (extension && extensionInUse()) return run<F>(extension, script);
  const page = openPage();
  return page && inPage(page, page.evaluate<ReturnType<F>>(script));
}

/** The refs are the extension's own. */
function elementIn(params: CapabilityParams): CapabilityParams {
  targetIn(params);
  return { ref: paramTextOr(params.ref, undefined), selector: paramTextOr(params.selector, undefined) };
}

function idsIn(tabIds: unknown): unknown[] {
  if (Array.isArray(tabIds) && tabIds.length > 0) return tabIds;
  throw new Error('tabIds array is required');
}

function notInOwnersBrowser(instead: string): ThroughExtension {
  return async () => {
    throw new Error(
      `This needs a browser of the agent's own, started by launchBrowser or connectCDP. In extension mode, ${instead}`,
    );
  };
}
