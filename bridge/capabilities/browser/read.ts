import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Locator, Page } from 'playwright-core';
import { paramTextOr } from '@/bridge/capabilities/params.pure';
import type { CapabilityModule } from '@/bridge/capabilities/types';
import type { CapabilityParams } from '@/common/bridge/bridge-types';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { cdpNodesToTree, formatAccessibilityTree, type RefEntry } from './ax-tree.pure';
import { withoutBorder } from './border';
import { inTime } from './in-time';
import { type PageTable, readPageTable } from './page-scripts.pure';
import { getPage, getPageToNavigate } from './session';
import { browserSession, devToolsOf } from './state';

const NAVIGATION_TIMEOUT = 30_000;
const SCRIPT_TIMEOUT = 30_000;
const TITLE_TIMEOUT = 2_000;

/** Reading pages. What a page says is handed on as it is and decides nothing here. */
export const reading = {
  async open(params) {
    const { page, url } = await navigate(params);
    return { success: true, url, title: await titleOfPage(page) };
  },

  async getPageContent(params) {
    const { page, url } = await navigate(params);
    const text = await page.locator('body').innerText();
    return { title: await titleOfPage(page), text: cutToLength(text, params), url };
  },

  async screenshot(params) {
    const { page, url } = await navigate(params);
    const picture = await withoutBorder(page, () => page.screenshot({ fullPage: params.fullPage !== false }));
    return { data: picture.toString('base64'), format: 'png', url };
  },

  async extractText(params) {
    const { page, url } = await navigate(params);
    const selector = paramTextOr(params.selector, '') || 'body';
    const text = await page.locator(selector).first().innerText();
    return { text: text.trim(), url, selector };
  },

  async scrapeTable(params) {
    const { page, url } = await navigate(params);
    const tableIndex = Number(params.tableIndex) || 0;
    const table = await inPage(page, page.evaluate(readPageTable, tableIndex));
    return { ...tableFound(table), tableIndex, url };
  },

  async snapshot() {
    const page = await getPage();
    // The last click may have led to a page that is still coming.
    await page.waitForLoadState('domcontentloaded', { timeout: NAVIGATION_TIMEOUT }).catch(() => {});
    const text = browserSession.currentEngine === 'chromium' && (await readTree(page).catch(() => undefined));
    return { snapshot: text || (await inPage(page, page.locator('body').ariaSnapshot())) };
  },
} satisfies CapabilityModule;

export function cutToLength(text: string, params: CapabilityParams): string {
  const maxLength = Number(params.maxLength) || 10_000;
  return text.length > maxLength ? `${beginningOf(text, maxLength)}... (truncated)` : text;
}

export function tableFound(table: PageTable | number): PageTable {
  if (typeof table === 'number') throw new Error(`Table index out of range (${table} tables found)`);
  return table;
}

async function readTree(page: Page): Promise<string> {
  const devTools = await devToolsOf(page);
  const { nodes } = await inPage(page, devTools.send('Accessibility.getFullAXTree'));
  const root = cdpNodesToTree(nodes);
  if (!root) return '(empty page)';
  const { text, refs } = formatAccessibilityTree(root);
  browserSession.refMap = refs;
  return text;
}

/**
 * A browser also opens files of this computer, which agents reach only where policy lets them, and by `about:` its own
 * pages, such as the owner's history.
 */
const OPENED = /^(?:https?:|data:|about:blank$)/;

/** The address that a call names, if it names one. */
export function addressNamed(params: CapabilityParams): string {
  const url = paramTextOr(params.url, '');
  if (url && (!URL.canParse(url) || !OPENED.test(new URL(url).href))) {
    throw new Error(
      `"${url}" can't be opened: the address of a page begins with http:// or https://. Serve a local file first to see it.`,
    );
  }
  return url;
}

/** Opens the address, if one is given; else the page that is open is meant. */
export async function navigate(params: CapabilityParams): Promise<{ page: Page; url: string }> {
  const url = addressNamed(params);
  if (!url) {
    const page = await getPage();
    return { page, url: page.url() };
  }
  const page = await getPageToNavigate();
  // One that hangs could not be left.
  const answers = page.evaluate('0').catch(() => {});
  await inTime(2_000, answers).catch(() => void stopScript(page));
  for (let tries = 1; ; tries += 1) {
    try {
      await page.goto(url, { waitUntil: 'domcontentloaded', timeout: NAVIGATION_TIMEOUT });
      return { page, url };
    } catch (error) {
      // The page was just going somewhere by itself: after an address that didn't answer, the browser tries it again.
      if (tries === 3 || !String(error).includes('interrupted by another navigation')) throw error;
      await sleep(500);
    }
  }
}

/** Without one for a tab that sleeps or hangs. */
export const titleOfPage = (page: Page): Promise<string> =>
  inTime(TITLE_TIMEOUT, page.title()).catch(() => '');

export interface TabFacts {
  index: number;
  title: string;
  url: string;
}

export const describeTabs = (pages: readonly Page[]): Promise<TabFacts[]> =>
  Promise.all(pages.map(async (page, index) => ({ index, title: await titleOfPage(page), url: page.url() })));

const HANGS = 'The page did not answer within 30 seconds. What it was doing has been stopped: try again.';

/** Waits for what only the page can answer. A script that runs on and on is stopped, so that the page can be used again. */
export async function inPage<T>(page: Page, answer: Promise<T>): Promise<T> {
  try {
    return await inTime(SCRIPT_TIMEOUT, answer, HANGS);
  } catch (error) {
    if (error instanceof Error && error.message === HANGS) void stopScript(page);
    throw error;
  }
}

const stopScript = (page: Page): Promise<unknown> =>
  devToolsOf(page)
    .then((devTools) => devTools.send('Runtime.terminateExecution'))
    .catch(() => {});

/**
 * The element that a ref of the last snapshot or a CSS selector names. It needn't be there yet. Of several that share
 * role and name the one at the same place is meant, as long as their number hasn't changed: the wrong row is worse than none.
 */
export async function resolveTarget(page: Page, target: string): Promise<Locator> {
  const entry = browserSession.refMap.get(target.replace(/^@/, ''));
  // No page has elements of such a name.
  if (!entry && /^@|^e\d+$/.test(target))
    throw new Error(
      `No element of the last snapshot is ${target}. Take a new snapshot, or use a CSS selector.`,
    );
  if (!entry) return page.locator(target);
  const { role, name, position, count } = entry;
  const found = page.getByRole((role === 'image' ? 'img' : role) as 'img', { name, exact: true });
  if ((await inPage(page, found.count())) === count) return count === 1 ? found : found.nth(position);
  const marked = await markElement(page, entry).catch(() => undefined);
  if (marked) return marked;
  if (count === 1) return found;
  throw new Error(
    `The page has changed: ${target} was one of ${count} elements called "${name}". Take a new snapshot, or use a CSS selector.`,
  );
}

/**
 * The browser has roles of its own, as for the choice of a month, and names as they are shown: a button may say "BUY"
 * where its page holds "Buy". Only the browser itself finds these again.
 */
async function markElement(
  page: Page,
  { role, name, position, count }: RefEntry,
): Promise<Locator | undefined> {
  const devTools = await devToolsOf(page);
  const { root } = await inPage(page, devTools.send('DOM.getDocument', { depth: 0 }));
  const named = { nodeId: root.nodeId, accessibleName: name };
  const { nodes } = await inPage(page, devTools.send('Accessibility.queryAXTree', named));
  const same = nodes.filter((node) => !node.ignored && node.role?.value === role);
  if (same.length !== count) return undefined;
  const backendNodeId = same[position]?.backendDOMNodeId;
  const { object } = await devTools.send('DOM.resolveNode', { backendNodeId });
  const mark = randomUUID();
  await devTools.send('Runtime.callFunctionOn', {
    objectId: object.objectId,
    functionDeclaration: `function () { this.setAttribute('${MARK}', '${mark}') }`,
  });
  const marked = page.locator(`[${MARK}="${mark}"]`);
  return (await marked.count()) === 1 ? marked : undefined;
}

const MARK = 'data-brimlet-ref';
