import axe from 'axe-core';
import { expect, test } from 'vitest';
import { fakeAgents, say } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';

/** `:project` stands for the id of the one with examples. */
const PAGES = [
  '/home',
  '/dashboard',
  '/organization',
  '/projects',
  '/projects/:project/home',
  '/projects/:project/boards',
  '/projects/:project/console',
  '/projects/:project/memory',
  '/projects/:project/team',
  '/projects/:project/design',
  '/projects/:project/videos',
  '/quarn',
  '/quarn/agents',
  '/quarn/business',
  '/quarn/onboarding',
  '/quarn/workflow',
  '/quarn/workspace?project=:project',
  '/collab',
  '/library',
  '/chat-apps',
  '/bridge',
  '/contact',
  '/legal',
  '/configurations/browser',
  '/configurations/connections',
  '/configurations/desktop',
  '/configurations/filesystem',
  '/configurations/terminal',
  '/settings/agent-tools',
  '/settings/credits',
  '/settings/daemon-monitor',
  '/settings/general',
  '/settings/infra-usage',
  '/settings/project',
  '/workspace/agents',
  '/workspace/goals',
  '/approval-hud',
  '/floating-chat',
  '/notification?title=Done',
  '/voice-hud',
];

/** Each leads to pages with an address of their own. */
const LISTS: Record<string, string> = {
  '/dashboard': 'taskId=|/quarn/studio|/tasks\\?task=',
  '/quarn/workflow': 'workflow/editor',
};

test('every page can be read and used with a screen reader, in light and dark', {
  timeout: 600_000,
}, async () => {
  const agents = fakeAgents({ only: ['claude'] });
  const app = await launchApp({ path: [agents.bin], env: { BRIMLET_QUICK_PANEL: '1' } });
  const { page } = app;
  const { project } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  // News of the examples would open it by themselves.
  await app.shortcut('CommandOrControl+Shift+W');
  const deck = await app.window('/command-deck');
  await deck.getByRole('heading', { level: 1 }).waitFor();
  await fetch(`${app.cloud.url}/__dev/seed`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ email: 'ada@example.com' }),
  });
  const found: string[] = [];
  const check = async (place: string, window = page) => {
    // Behind a placeholder something is still being read.
    await expect.poll(() => window.locator('main').innerText()).not.toBe('');
    await expect.poll(() => window.locator('main .animate-pulse.bg-muted').count()).toBe(0);
    await window.evaluate(axe.source);
    // Half way from one look to the other, colours are neither's.
    await window.addStyleTag({ content: '* { transition: none !important }' });
    for (const colorScheme of ['light', 'dark'] as const) {
      await window.emulateMedia({ colorScheme });
      const violations = await window.evaluate(
        async (only) => {
          const { axe: checker } = globalThis as unknown as { axe: typeof axe };
          const result = await checker.run(document, only);
          return result.violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`));
        },
        colorScheme === 'dark' ? { runOnly: ['color-contrast'] } : {},
      );
      found.push(...violations.map((violation) => `${place} (${colorScheme}) ${violation.slice(0, 300)}`));
    }
  };
  await check('the command deck', deck);
  const open = async (path: string) => {
    await page.goto(new URL(path.replace(':project', project), page.url()).href);
    await check(path);
  };
  for (const path of PAGES) await open(path);
  for (const [list, links] of Object.entries(LISTS)) {
    await page.goto(new URL(list, page.url()).href);
    const hrefs = () =>
      page.evaluate((wanted) => {
        const all = [...document.querySelectorAll('a')].map((link) => link.getAttribute('href') ?? '');
        return [...new Set(all)].filter((href) => new RegExp(wanted).test(href));
      }, links);
    await expect.poll(async () => (await hrefs()).length).toBeGreaterThan(1);
    for (const href of await hrefs()) await open(href);
  }

  const ask = '```brimlet-ask\n{"kind": "question", "title": "When do you open?"}\n```';
  agents.turn('claude', [say(`## Bread\n\n${ask}`)], { when: 'Opening hours' });
  await page.goto(new URL(`/projects/${project}/home`, page.url()).href);
  await page.getByRole('link', { name: 'general' }).click();
  await page.getByRole('heading', { name: 'general' }).waitFor();
  await page.getByRole('textbox', { name: 'Message' }).fill('Opening hours');
  await page.keyboard.press('Enter');
  await page.getByRole('log').getByText('When do you open?').first().waitFor();
  await check('a channel');
  expect(found).toEqual([]);
});
