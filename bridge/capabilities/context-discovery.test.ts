import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { tabToMention, windowTab } from './browser-tabs';
import { contextDiscovery } from './context-discovery';

const open = vi.hoisted(() => ({ tabs: [] as object[], apps: [] as object[] }));
vi.mock('./browser-tabs', async (original) => ({
  ...(await original<typeof import('./browser-tabs')>()),
  listBrowserTabs: async () => ({ tabs: open.tabs, count: open.tabs.length }),
}));
vi.mock('./platform/macos-desktop', () => ({
  isPeekabooAvailable: async () => true,
  peekabooListApps: async () => open.apps,
}));

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'context-'));
  vi.stubEnv('HOME', home);
  vi.stubEnv('USERPROFILE', home);
  open.tabs = [
    { title: 'Q&A "now"', url: 'https://a.test/?x=1&y=2', browser: 'Arc' },
    { title: 'T'.repeat(61), url: '(active in Arc)', browser: 'Arc' },
  ];
  open.apps = [{ name: 'Mail', bundleId: 'com.apple.mail' }, { name: 'Notes' }];
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

test('lists what is open under ids that a task can refer to', async () => {
  const { items, formatted } = await contextDiscovery.getAvailableContext({});
  expect(items.map(({ id, value }) => [id, value])).toEqual([
    ['tab-0', 'Q&A "now" | https://a.test/?x=1&y=2'],
    ['tab-1', 'T'.repeat(61)],
    ['app-0', 'Mail'],
    ['app-1', 'Notes'],
  ]);
  expect(formatted).toBe(`BROWSER TABS:
  tab-0: Q&A "now" (https://a.test/?x=1&y=2)
  tab-1: ${'T'.repeat(57)}... — Arc · (active in Arc)

APPLICATIONS:
  app-0: Mail — com.apple.mail
  app-1: Notes`);

  const built = await contextDiscovery.buildTaskContext({
    task_description: 'Go <on>',
    context_ids: 'app-0, x,tab-0',
  });
  expect(built).toMatchObject({
    task: `<system_context>
  <active_app label="Mail">Mail</active_app>
  <browser_tab label="Q&amp;A &quot;now&quot;" url="https://a.test/?x=1&amp;y=2">Q&amp;A "now" | https://a.test/?x=1&amp;y=2</browser_tab>
</system_context>
Go <on>`,
    metadata: {
      source: 'bridge_context_discovery',
      context_tags: [{ label: 'Mail' }, { type: 'browser_tab' }],
    },
  });
  const unknown = { task_description: 'Go', context_ids: 'tab-9' };
  expect(await contextDiscovery.buildTaskContext(unknown)).toEqual({
    success: true,
    task: 'Go',
    metadata: {},
  });
  expect(await contextDiscovery.searchRunningApps({ query: 'APPLE' })).toMatchObject({
    count: 1,
    totalBeforeFilter: 2,
    query: 'apple',
  });
});

test('finds skills and files of a project, and nothing outside it', async () => {
  const project = join(home, 'Brimlet/projects/p1');
  for (const [name, text] of [
    ['skills/pdf/SKILL.md', '---\nname: pdf-tools\ndescription: Reads PDFs\n---\n'],
    ['agents/a1/config.json', '{"id":"a1","name":"Research"}'],
    ['agents/a1/skills/web/notes.md', ''],
    // Whose skills can't be listed takes nobody else's away.
    ['agents/a2/config.json', '{"id":"a2","name":"Broken"}'],
    ['agents/a2/skills', ''],
    ['.git/config.json', ''],
    ['../p2/config.json', ''],
  ] as const) {
    mkdirSync(dirname(join(project, name)), { recursive: true });
    writeFileSync(join(project, name), text);
  }
  const skills = await contextDiscovery.searchWorkspaceSkills({ projectId: 'p1' });
  expect(skills).toMatchObject({
    formatted: 'SKILLS:\n  skill-0: pdf-tools — Reads PDFs\n  skill-1: web — [Research]',
  });
  expect(await contextDiscovery.searchWorkspaceSkills({ projectId: 'p1', query: 'research' })).toMatchObject({
    items: [{ id: 'skill-0', label: 'web' }],
  });
  expect(await contextDiscovery.searchWorkspaceFiles({ projectId: 'p1', query: 'CONFIG' })).toMatchObject({
    items: [
      { id: 'file-0', value: join('agents', 'a1', 'config.json') },
      { id: 'file-1', value: join('agents', 'a2', 'config.json') },
    ],
  });

  const denied = { success: false, error: 'Access denied: path must be within the Brimlet workspace' };
  for (const place of [{ projectId: 'p1', path: '../p2' }, { projectId: '..' }, { projectId: 'p1/../p2' }]) {
    expect(await contextDiscovery.searchWorkspaceFiles(place)).toEqual(denied);
  }
  expect(await contextDiscovery.searchAllMentionableContext({ categories: 'tabs, skills' })).toMatchObject({
    results: { tabs: { count: 2 } },
    totalCount: 2,
    categories: ['tabs', 'skills'],
  });
});

test('reads tabs of browsers and titles of windows', () => {
  expect(tabToMention({ title: '', url: 'https://a.test' }, 'Arc')).toMatchObject([
    { title: 'https://a.test' },
  ]);
  expect(tabToMention({ title: 'New', url: 'chrome://newtab/' }, 'Arc')).toEqual([]);
  expect(windowTab('A - B - Google Chrome', 'Google Chrome')).toEqual([
    { title: 'A - B', url: '(active in Google Chrome)', browser: 'Google Chrome' },
  ]);
});
