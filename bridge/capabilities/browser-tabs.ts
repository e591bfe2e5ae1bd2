import type { BrowserTabInfo } from '@/common/channels/desktop';
import { isRecord } from '@/common/daemon/json.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { runCliJson } from './platform/cli-runner';
import { powershell } from './platform/powershell';

/** The open tabs of the user's browsers, as far as the system tells. */
export interface BrowserTabs {
  tabs: BrowserTabInfo[];
  count: number;
  error?: string;
}

/** `browser` keeps those whose name contains it. Never fails. */
export async function listBrowserTabs(
  { browser = '' } = {},
  platform = process.platform,
): Promise<BrowserTabs> {
  const list = { darwin: macTabs, win32: windowsTabs }[platform as string];
  if (!list) return { tabs: [], count: 0, error: 'Browser tab listing not supported on this platform' };
  try {
    const tabs = await list((name) => name.toLowerCase().includes(browser.toLowerCase()));
    return { tabs, count: tabs.length };
  } catch (error) {
    return { tabs: [], count: 0, error: messageOf(error) };
  }
}

/** By bundle identifier: the names under which browsers take scripts. */
const MAC_BROWSERS: Readonly<Record<string, string>> = {
  'com.google.Chrome': 'Google Chrome',
  'com.brave.Browser': 'Brave Browser',
  'com.microsoft.edgemac': 'Microsoft Edge',
  'com.vivaldi.Vivaldi': 'Vivaldi',
  'company.thebrowser.Browser': 'Arc',
  'com.operasoftware.Opera': 'Opera',
  'com.apple.Safari': 'Safari',
};

const MAC_RUNNING = `function run(ids) {
  const found = {};
  for (const process of Application('System Events').processes.whose({ backgroundOnly: false })()) {
    try {
      const bundleId = process.bundleIdentifier();
      if (ids.includes(bundleId) && !found[bundleId]) found[bundleId] = { name: process.name(), bundleId };
    } catch (error) {}
  }
  return JSON.stringify(Object.values(found));
}`;

/** Safari calls a tab's title its name. Settings and the like are windows without tabs. */
const MAC_TABS = `function run([browser]) {
  const found = [];
  for (const window of Application(browser).windows()) {
    let tabs = [];
    try {
      tabs = window.tabs() || [];
    } catch (error) {}
    for (const tab of tabs) {
      try {
        found.push({ title: browser === 'Safari' ? tab.name() : tab.title(), url: tab.url() });
      } catch (error) {}
    }
  }
  return JSON.stringify(found);
}`;

const MAC_WINDOWS = `function run([process]) {
  const names = Application('System Events').processes.byName(process).windows.name();
  return JSON.stringify(names.filter(Boolean).map((title) => ({ title })));
}`;

/** Names reach a script as its arguments, never as a part of it. */
const macScript = async (script: string, args: string[], timeout: number) =>
  records(
    await runCliJson('osascript', { args: ['-l', 'JavaScript', '-e', script, '--', ...args], timeout }),
  );

async function macTabs(isWanted: (browser: string) => boolean): Promise<BrowserTabInfo[]> {
  const running = await macScript(MAC_RUNNING, Object.keys(MAC_BROWSERS), 10_000);
  const tabs: BrowserTabInfo[] = [];
  for (const { name, bundleId } of running) {
    if (!isWanted(name ?? '')) continue;
    const browser = name ?? '';
    try {
      const open = await macScript(MAC_TABS, [MAC_BROWSERS[bundleId ?? ''] ?? browser], 10_000);
      tabs.push(...open.flatMap((tab) => tabToMention(tab, browser)));
    } catch {
      // It takes no scripts; the titles of its windows are there for everybody.
      const windows = await macScript(MAC_WINDOWS, [browser], 5_000).catch(() => []);
      tabs.push(...windows.flatMap(({ title = '' }) => (title === browser ? [] : windowTab(title, browser))));
    }
  }
  return tabs;
}

/** A tab, unless it shows one of the browser's own pages. */
export function tabToMention(
  { title, url }: Record<string, string | undefined>,
  browser: string,
): BrowserTabInfo[] {
  if (!url || /^((chrome|chrome-extension|edge|brave|arc|favorites):\/\/|about:)/.test(url)) return [];
  return [{ title: title || url, url, browser }];
}

/** The tab that a window shows, by the window's title alone. */
export function windowTab(windowTitle: string, browser: string): BrowserTabInfo[] {
  const ending = [' — ', ' - ', ' | '].map((dash) => dash + browser).find((end) => windowTitle.endsWith(end));
  const title = ending ? windowTitle.slice(0, -ending.length) : windowTitle;
  return title ? [{ title, url: `(active in ${browser})`, browser }] : [];
}

/** By process name. */
const WINDOWS_BROWSER_PROCESSES: Readonly<Record<string, string>> = {
  chrome: 'Google Chrome',
  msedge: 'Microsoft Edge',
  brave: 'Brave Browser',
  firefox: 'Firefox',
  opera: 'Opera',
  vivaldi: 'Vivaldi',
  arc: 'Arc',
};

const WINDOWS_TITLES = `ConvertTo-Json -Compress @(Get-Process -ErrorAction SilentlyContinue -Name ${Object.keys(WINDOWS_BROWSER_PROCESSES).join(',')} |
  Where-Object MainWindowTitle | Select-Object ProcessName, MainWindowTitle)`;

/** Each process tells of one window, and that of the tab it shows. */
async function windowsTabs(isWanted: (browser: string) => boolean): Promise<BrowserTabInfo[]> {
  const processes = records(JSON.parse(await powershell(WINDOWS_TITLES, { timeout: 10_000 })));
  return processes.flatMap(({ ProcessName = '', MainWindowTitle = '' }) => {
    const browser = WINDOWS_BROWSER_PROCESSES[ProcessName.toLowerCase()] ?? ProcessName;
    // Edge writes an invisible sign into its own name.
    const title = MainWindowTitle.replaceAll('\u200b', '');
    return isWanted(browser) ? windowTab(title, browser) : [];
  });
}

/** The records of a list, with their texts. */
function records(value: unknown): Record<string, string | undefined>[] {
  if (!Array.isArray(value)) return [];
  return value
    .filter(isRecord)
    .map((record) =>
      Object.fromEntries(Object.entries(record).filter(([, field]) => typeof field === 'string')),
    ) as Record<string, string | undefined>[];
}
