import type { Locator, Page } from 'playwright-core';
import { isGiven, paramTextOr } from '@/bridge/capabilities/params.pure';
import type { CapabilityModule } from '@/bridge/capabilities/types';
import type { CapabilityParams } from '@/common/bridge/bridge-types';
import { recordOf } from '@/common/daemon/json.pure';
import { askBrowserOwner } from './ask-owner';
import { autoInjectBorder } from './border';
import { describeTabs, inPage, navigate, resolveTarget, titleOfPage } from './read';
import { ensureContext, getPage } from './session';
import { belongsToOwner, browserSession, getAllPages, makeCurrent } from './state';

const READY = { timeout: 10_000 };
const SCROLLS: Readonly<Record<string, readonly [x: number, y: number]>> = {
  up: [0, -1],
  down: [0, 1],
  left: [-1, 0],
  right: [1, 0],
};

/** Acting on the page and on the tabs. */
export const actions = {
  async clickElement(params) {
    const selector = paramTextOr(params.selector, '');
    const { page, url } = await navigate(params);
    await page.locator(selector).click();
    return { success: true, url, selector };
  },

  async fillForm(params) {
    const fields = fieldsIn(params);
    const { page, url } = await navigate(params);
    for (const { selector, value } of fields) await fillIn(page.locator(selector), value);
    return { success: true, url, filledFields: fields.map(({ selector }) => selector) };
  },

  async click(params) {
    const { target, element } = await elementIn(params);
    await element.click(READY);
    return { success: true, target };
  },

  async fill(params) {
    const { target, element } = await elementIn(params);
    await fillIn(element, newText(params), READY);
    return { success: true, target };
  },

  async type(params) {
    const { target, element, page } = await elementIn(params);
    await element.click(READY);
    await page.keyboard.type(paramTextOr(params.text, ''));
    return { success: true, target };
  },

  async press(params) {
    const key = paramTextOr(params.key, '');
    const page = await getPage();
    await inPage(page, page.keyboard.press(key));
    return { success: true, key };
  },

  async scrollPage(params) {
    const { direction, amount } = scrollIn(params);
    const [x, y] = (Object.hasOwn(SCROLLS, direction) && SCROLLS[direction]) || [0, 0];
    const page = await getPage();
    await inPage(page, page.mouse.wheel(x * amount, y * amount));
    return { success: true, direction, amount };
  },

  async evalJs(params) {
    const page = await getPage();
    const value: unknown = await inPage(page, page.evaluate(paramTextOr(params.code, '')));
    return { result: typeof value === 'string' ? value : asJson(value) };
  },

  async getCookies() {
    return { cookies: await (await ensureContext()).cookies() };
  },

  async listTabs() {
    const pages = connectedTabs();
    const tabs = await describeTabs(pages);
    return {
      tabs: tabs.map((tab) => ({ ...tab, active: pages[tab.index] === browserSession.activePage })),
      count: tabs.length,
    };
  },

  async switchTab(params) {
    const { index, page } = await chosenTab(params);
    await page.bringToFront();
    makeCurrent(page);
    await autoInjectBorder(page);
    return { success: true, index, title: await titleOfPage(page), url: page.url() };
  },

  async closeTab(params) {
    const { page } = await chosenTab(params);
    const closedUrl = page.url();
    if (belongsToOwner(page)) await assertMayClose({ title: await titleOfPage(page), url: closedUrl });
    const wasActive = page === browserSession.activePage;
    await page.close();
    const left = getAllPages();
    if (wasActive) {
      makeCurrent(left[0]);
      await left[0]?.bringToFront();
    }
    return { success: true, closedUrl, remainingTabs: await describeTabs(left) };
  },
} satisfies CapabilityModule;

export function fieldsIn({ fields }: CapabilityParams): { selector: string; value: string }[] {
  if (!Array.isArray(fields)) {
    throw new Error('The parameter "fields" must be a list, each entry as {"selector": "…", "value": "…"}.');
  }
  return fields.map(recordOf).map(({ selector, value }) => ({
    selector: paramTextOr(selector, ''),
    value: paramTextOr(value, ''),
  }));
}

export const newText = ({ text, value }: CapabilityParams) => paramTextOr(text, '') || paramTextOr(value, '');

export const scrollIn = ({ direction, amount }: CapabilityParams) => ({
  direction: paramTextOr(direction, '') || 'down',
  amount: Number(amount) || 300,
});

export function targetIn({ ref, selector }: CapabilityParams): string {
  const target = paramTextOr(ref, '') || paramTextOr(selector, '');
  if (!target) throw new Error('Name the element: a ref of browserSnapshot, or a CSS selector.');
  return target;
}

async function elementIn(
  params: CapabilityParams,
): Promise<{ target: string; element: Locator; page: Page }> {
  const target = targetIn(params);
  const page = await getPage();
  return { target, element: await resolveTarget(page, target), page };
}

/** Of a list that lets one choose, the text names the choice. */
async function fillIn(element: Locator, text: string, wait?: typeof READY): Promise<void> {
  const isChoice = await element.evaluate(({ localName }) => localName === 'select', undefined, wait);
  await (isChoice ? element.selectOption(text, wait) : element.fill(text, wait));
}

function asJson(value: unknown): string | undefined {
  try {
    return JSON.stringify(value, null, 2);
  } catch {
    return undefined; // It holds itself.
  }
}

function connectedTabs(): Page[] {
  if (!browserSession.browserInstance?.isConnected()) {
    throw new Error('No browser connected. Use attachToExistingBrowser or launchBrowser first.');
  }
  return getAllPages();
}

async function chosenTab(params: CapabilityParams): Promise<{ index: number; page: Page }> {
  const pages = connectedTabs();
  if (pages.length === 0) throw new Error('No tabs open in the browser.');
  const at = async (): Promise<number> => {
    if (isGiven(params.index)) {
      const index = Number(params.index);
      if (pages[index]) return index;
      throw new Error(`Tab index ${params.index} out of range (0-${pages.length - 1})`);
    }
    for (const by of ['url', 'title'] as const) {
      const wanted = paramTextOr(params[by], '');
      if (!wanted) continue;
      const tabs = await describeTabs(pages);
      const index = tabs.findIndex((tab) => tab[by].toLowerCase().includes(wanted.toLowerCase()));
      if (index >= 0) return index;
      throw new Error(`No tab found matching ${by === 'url' ? 'URL' : 'title'} "${wanted}"`);
    }
    throw new Error('Provide one of: index (number), url (substring), or title (substring)');
  };
  const index = await at();
  return { index, page: pages[index]! };
}

/** What the owner has in a tab of theirs is for them to give up. */
export async function assertMayClose({ title, url }: { title: string; url: string }): Promise<void> {
  const answer = await askBrowserOwner({
    title: 'Close a Tab',
    message: `Brimlet AI Agent wants to close this tab of your browser:\n\n${title.slice(0, 200)}\n${url.slice(0, 200)}`,
    buttons: ['Keep Open', 'Close Tab'],
  });
  if (answer !== 1) {
    throw new Error("This tab is the owner's own, and they didn't allow closing it. Leave it open.");
  }
}
