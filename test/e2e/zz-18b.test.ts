/*
 * Has a scripted `claude` work on one approved task and takes three screenshots of its page: when
 * the check has passed, with the changed files opened, and after a button with "look" in its name
 * is pressed. It compares nothing, so it fails only when a step throws or a wait runs out.
 */
import { mkdirSync, mkdtempSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'vitest';
import { root } from '@/scripts/tools/run.mjs';
import { fakeAgents, run, say, write } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';

test('looks', async () => {
  const agents = fakeAgents({ only: ['claude'] });
  // `mkdtempSync` adds random characters to its prefix but doesn't create the parent folder.
  mkdirSync(join(root, 'dist'), { recursive: true });
  const home = mkdtempSync(join(root, 'dist/t18b-'));
  const app = await launchApp({ path: [agents.bin], home });
  const { page } = app;
  const { project, computer } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  const task = await computer('POST /quarn/project-tasks', { title: 'Cake shop' });
  await computer(`POST /quarn/project-tasks/${task.id}/approval`, { decision: 'approved' });
  const pixel =
    'printf "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==" | base64 -d';
  // Without a `when` this turn fits whatever prompt comes. Its `package.json` names one check,
  // hence "1/1 checks" below; `node --check` only parses `shop.js`, so it passes though `sell` is
  // defined nowhere.
  agents.turn('claude', [
    write('package.json', JSON.stringify({ brimlet: { verify: ['node --check shop.js'] } })),
    write('shop.js', 'sell()\n'),
    run(
      `${pixel} > a.png; ${pixel} > b.png; brimlet artifact add a.png --title "First look"; brimlet artifact add b.png --title "Second look"; brimlet decision add --help`,
    ),
    say('Sold. See [the shop](shop.js).'),
  ]);
  await page.goto(new URL(`/projects/${project}/tasks?task=${task.id}`, page.url()).href);
  await page.getByRole('textbox', { name: 'Message' }).fill('Sell my cakes');
  await page.keyboard.press('Enter');
  await page.getByRole('region', { name: 'Outcome' }).getByText('1/1 checks').waitFor({ timeout: 60000 });
  await page.waitForTimeout(1500);
  await app.screenshot('b18-1');
  await page
    .getByRole('button', { name: /files changed/ })
    .first()
    .click();
  await page.waitForTimeout(500);
  await app.screenshot('b18-2');
  console.log(await page.getByRole('log').innerText());
  await page.getByRole('button', { name: /look/ }).first().click();
  await page.waitForTimeout(500);
  await app.screenshot('b18-3');
}, 300000);
