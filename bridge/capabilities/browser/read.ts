import type { Locator, Page } from 'playwright-core';
import { textOr } from '@/bridge/capabilities/params.pure';
import type { CapabilityModule } from '@/bridge/capabilities/types';
import type { CapabilityParams } from '@/common/bridge/bridge-types';
import { cdpNodesToTree, formatAccessibilityTree } from './ax-tree.pure';
import { inTime } from './in-time';
import { AGENT_BORDER_ID, type PageTable, readTable } from './page-scripts.pure';
import { getPage, getPageToNavigate } from './session';
import { session } from './state';

const NAVIGATION_TIMEOUT = 30_000;
const SCRIPT_TIMEOUT = 30_000;
const TITLE_TIMEOUT = 2_000;

/** Reading pages. What a page says is handed on as it is and decides nothing here. */
export const reading = {
  async open(params) {
    const { page, url } = await navigate(params);
    return { success: true, url, title: await titleOf(page) };
  },

  async getPageContent(params) {
    const { page, url } = await navigate(params);
    const text = await page.locator('body').innerText();
    return { title: await titleOf(page), text: cutToLength(text, params), url };
  },

  async screenshot(params) {
    const { page, url } = await navigate(params);
    const picture = await page.screenshot({
      fullPage: params.fullPage !== false,
      // The frame is for the owner's eyes.
      style: `#${AGENT_BORDER_ID} { display: none !important }`,
    });
    return { data: picture.toString('base64'), format: 'png', url };
  },

  async extractText(params) {
    const { page, url } = await navigate(params);
    const selector = textOr(params.selector, '') || 'body';
    const text = await page.locator(selector).first().innerText();
    return { text: text.trim(), url, selector };
  },

  async scrapeTable(params) {
    const { page, url } = await navigate(params);
    const tableIndex = Number(params.tableIndex) || 0;
    const table = await inPage(page, page.evaluate(readTable, tableIndex));
    return { ...tableFound(table), tableIndex, url };
  },

  async snapshot() {
    const page = await getPage();
    // The last click may have led to a page that is still coming.
    await page.waitForLoadState('domcontentloaded', { timeout: NAVIGATION_TIMEOUT }).catch(() => {});
    const text = session.currentEngine === 'chromium' && (await readTree(page).catch(() => undefined));
    return { snapshot: text || (await page.locator('body').ariaSnapshot({ timeout: SCRIPT_TIMEOUT })) };
  },
} satisfies CapabilityModule;

export function cutToLength(text: string, params: CapabilityParams): string {
  const maxLength = Number(params.maxLength) || 10_000;
  return text.length > maxLength ? `${text.slice(0, maxLength)}... (truncated)` : text;
}

export function tableFound(table: PageTable | number): PageTable {
  if (typeof table === 'number') throw new Error(`Table index out of range (${table} tables found)`);
  return table;
}

async function readTree(page: Page): Promise<string> {
  const devTools = await page.context().newCDPSession(page);
  try {
    const { nodes } = await inTime(SCRIPT_TIMEOUT, devTools.send('Accessibility.getFullAXTree'));
    const root = cdpNodesToTree(nodes);
    if (!root) return '(empty page)';
    const { text, refs } = formatAccessibilityTree(root);
    session.refMap = refs;
    return text;
  } finally {
    await devTools.detach().catch(() => {});
  }
}

/** A browser also opens files of this computer, which agents reach only where policy lets them. */
const OPENED = new Set(['http:', 'https:', 'about:', 'data:']);

/** The address that a call names, if it names one. */
export function addressIn(params: CapabilityParams): string {
  const url = textOr(params.url, '');
  if (url && (!URL.canParse(url) || !OPENED.has(new URL(url).protocol))) {
    throw new Error(
      `"${url}" can't be opened: the address of a page begins with http:// or https://. Serve a local file first to see it.`,
    );
  }
  return url;
}

/** Opens the address, if one is given; else the page that is open is meant. */
export async function navigate(params: CapabilityParams): Promise<{ page: Page; url: string }> {
  const url = addressIn(params);
  if (!url) {
    const page = await getPage();
    return { page, url: page.url() };
  }
  const page = await getPageToNavigate();
  await page.goto(url, { waitUntil: 'domcontentloaded', timeout: NAVIGATION_TIMEOUT });
  return { page, url };
}

/** Without one for a tab that sleeps or hangs. */
export const titleOf = (page: Page): Promise<string> => inTime(TITLE_TIMEOUT, page.title()).catch(() => '');

export interface TabFacts {
  index: number;
  title: string;
  url: string;
}

export const describeTabs = (pages: readonly Page[]): Promise<TabFacts[]> =>
  Promise.all(pages.map(async (page, index) => ({ index, title: await titleOf(page), url: page.url() })));

/** Waits for a script in the page. One that runs on and on is stopped, so that the page can be used again. */
export async function inPage<T>(page: Page, script: Promise<T>): Promise<T> {
  try {
    return await inTime(SCRIPT_TIMEOUT, script, 'The script did not end within 30 seconds.');
  } catch (error) {
    if (session.currentEngine === 'chromium' && !page.isClosed()) void stopScript(page).catch(() => {});
    throw error;
  }
}

async function stopScript(page: Page): Promise<void> {
  const devTools = await page.context().newCDPSession(page);
  await devTools.send('Runtime.terminateExecution').finally(() => devTools.detach());
}

/** The browser's own names for what other roles don't cover, as selectors. */
const NAMELESS_ROLES: Readonly<Record<string, string>> = {
  Date: 'input[type="date"]',
  DateTime: 'input[type="datetime-local"]',
  InputTime: 'input[type="time"]',
  ColorWell: 'input[type="color"]',
  DisclosureTriangle: 'summary',
};

/**
 * The element that a ref of the last snapshot or a CSS selector names. It needn't be there yet. Of several that share
 * role and name the one at the same place is meant, as long as their number hasn't changed: the wrong row is worse than none.
 */
export async function resolveTarget(page: Page, target: string): Promise<Locator> {
  const entry = session.refMap.get(target.replace(/^@/, ''));
  if (!entry) return page.locator(target);
  const { role, name, position, count } = entry;
  const selector = NAMELESS_ROLES[role];
  const exact = { name, exact: true };
  const found =
    role === 'DisclosureTriangle'
      ? page.locator('summary', { hasText: name })
      : selector
        ? page.locator(selector).and(page.getByLabel(name, { exact: true }))
        : page.getByRole((role === 'image' ? 'img' : role) as 'img', exact);
  if (count === 1) return found;
  if ((await found.count()) !== count) {
    throw new Error(
      `The page has changed: ${target} was one of ${count} elements called "${name}". Take a new snapshot, or use a CSS selector.`,
    );
  }
  return found.nth(position);
}
