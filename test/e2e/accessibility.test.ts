/*
 * Opens the places of the app in turn, has axe look at each in light and then in dark, and gathers
 * what it objects to in one list. The examples are added first, since the addresses of single ones
 * are read from links in the lists. Most places load in the main page; the command deck is looked
 * at in its own window, and a channel last, with an agent's answer in it. Only the end compares
 * the list with an empty one, so one run names the faults of several places.
 */
import axe from 'axe-core';
import { expect, test } from 'vitest';
import { addDemoExamples, demoPages } from '@/test/demo-pages';
import { fakeAgents, say } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';

/** They fill windows of their own. */
const WINDOWS = ['/approval-hud', '/floating-chat', '/notification?title=Done', '/voice-hud'];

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
  await addDemoExamples(app);
  // What a smaller window would scroll to is looked at, too.
  await page.setViewportSize({ width: 1280, height: 4_000 });
  const found: string[] = [];
  const check = async (place: string, window = page) => {
    // Behind a placeholder something is still being read.
    await expect.poll(() => window.locator('main').innerText()).not.toBe('');
    await expect.poll(() => window.locator('main .animate-pulse.bg-muted').count()).toBe(0);
    // Defines the global `axe` in the page. Loading another address throws it away, so this is
    // done on each check.
    await window.evaluate(axe.source);
    // Half way from one look to the other, colours are neither's.
    await window.addStyleTag({ content: '* { transition: none !important }' });
    // Light runs the full set of rules. Dark changes colours and not the structure, so only the
    // contrast is measured again.
    for (const colorScheme of ['light', 'dark'] as const) {
      await window.emulateMedia({ colorScheme });
      const violations = await window.evaluate(
        async (only) => {
          // This function runs inside the page, where the import of this module can't be reached;
          // the import only lends its type here.
          const { axe: checker } = globalThis as unknown as { axe: typeof axe };
          const result = await checker.run(document, only);
          return result.violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`));
        },
        colorScheme === 'dark' ? { runOnly: ['color-contrast'] } : {},
      );
      // One entry for each element, so a rule that two buttons break is listed twice. The markup
      // is cut to keep the report readable.
      found.push(...violations.map((violation) => `${place} (${colorScheme}) ${violation.slice(0, 300)}`));
    }
  };
  await check('the command deck', deck);
  for (const address of [...(await demoPages(page, project)), ...WINDOWS]) {
    await page.goto(new URL(address, page.url()).href);
    await check(address);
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
