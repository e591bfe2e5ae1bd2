import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { signUpComputer } from '@/stand-ins/cloud/test-account';
import { daemonClient } from '@/test/daemon-client';
import { fakeAgents, hang, run, say } from '@/test/fake-agents';
import { type DrivenApp, launchApp } from '@/test/launch-app';

const SHORTCUT = 'CommandOrControl+Shift+W';

const shown = async (app: DrivenApp, path = '/command-deck') =>
  (await app.desktop.windows()).find(({ url, visible }) => visible && url.includes(path));

async function photograph(app: DrivenApp, name: string, page: Page) {
  for (const theme of ['dark', 'light']) {
    await page.evaluate((value) => {
      document.documentElement.dataset.theme = value;
    }, theme);
    await page.waitForTimeout(300); // Colours fade.
    await app.screenshot(`${name}-${theme}`, page);
  }
}

test('the owner calls the command center over their work, answers, approves, stops, reviews and puts it away', async () => {
  const agents = fakeAgents();
  const app = await launchApp({ path: [agents.bin], env: { BRIMLET_QUICK_PANEL: '1' } });
  await app.shortcut(SHORTCUT);
  const signedOut = await app.window('/command-deck');
  await signedOut.getByRole('button', { name: 'Sign in' }).waitFor();
  await photograph(app, 'deck-signed-out', signedOut);
  await signedOut.keyboard.press('Escape');
  // What waits before the window looks is no news, which would open the deck by itself.
  const { computer, project } = await signUpComputer(app.cloud.url, 'ada@example.com');

  const plan = async (title: string, step: string, role: string) => {
    const task = await computer('POST /quarn/project-tasks', { title });
    await computer('POST /quarn/project-tasks', { title: step, role, parentTaskId: task.id });
    return task;
  };
  await plan('Checkout', 'Take payments', 'web');
  await plan('Newsletter', 'Write the first letter', 'qa');
  agents.turn('claude', [run('brimlet ask "Which provider?" --option Stripe --option PayPal'), hang()], {
    when: 'Take payments',
  });
  agents.turn('claude', [say('Writing.'), hang()], { when: 'Write the first letter' });
  // Finished work with a page to look at.
  const site = createServer((_request, response) => {
    response.setHeader('content-type', 'text/html');
    response.end('<body style="font: 40px sans-serif; background: #fde"><h1>Open from 8 to 18</h1>');
  }).listen(0, '127.0.0.1');
  await once(site, 'listening');
  const preview_url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  const shop = await computer('POST /quarn/apps', { projectId: project, type: 'web', name: 'Shop' });
  app.cloud.faults.add({ method: 'GET', path: '/quarn/apps', status: 200, body: [{ ...shop, preview_url }] });
  const targets = [{ kind: 'app', appId: shop.id, appName: 'Shop' }];
  const done = await computer('POST /quarn/project-tasks', { title: 'Opening hours', targets });
  await computer(`POST /quarn/project-tasks/${done.id}/approval`, { decision: 'approved' });
  await computer(`POST /quarn/project-tasks/${done.id}/move`, { status: 'accepted' });

  await app.signIn('ada@example.com');
  await app.page.getByRole('button', { name: 'Skip for now' }).click();
  await app.page.getByRole('button', { name: 'Open command center' }).waitFor();
  await app.shortcut(SHORTCUT);
  const deck = await app.window('/command-deck');
  await expect.poll(() => shown(app)).toMatchObject({ focused: true });
  const button = (name: string | RegExp, within: Page | Locator = deck) =>
    within.getByRole('button', { name, exact: true });
  const needs = deck.getByRole('region', { name: 'Needs you' });
  await needs.getByText('Checkout').waitFor();
  await button('Approve', needs).first().click();
  await expect.poll(() => button('Approve', needs).count()).toBe(1);
  await button('Approve', needs).click();
  const working = deck.getByRole('region', { name: 'Working now' });
  await expect.poll(() => button(/^Stop/, working).count()).toBe(2);
  await needs.getByText('Which provider?').first().waitFor();
  await photograph(app, 'deck-working', deck);

  // The question is answered where it stands.
  await button('Answer').click();
  await button('PayPal').click();
  await needs.waitFor({ state: 'detached' });
  await button('Stop Software Tester', working).click();
  await expect.poll(() => button(/^Stop/, working).count()).toBe(1);

  await button('Preview Opening hours').click();
  await deck.frameLocator('iframe').getByText('Open from 8 to 18').waitFor();
  await expect.poll(async () => (await shown(app))?.bounds.width).toBe(460);
  await photograph(app, 'deck-review', deck);
  await button('Back to the command center').click();

  // What may do harm is asked for over everything; called again, the deck has the question, too.
  const session = JSON.parse(readFileSync(join(app.home, '.brimlet/session.json'), 'utf8'));
  const removed = daemonClient(session).remove(`/v1/projects/${project}/neon-storage/buckets/invoices`);
  await expect.poll(() => shown(app, '/approval-hud')).toMatchObject({ focused: true });
  await expect.poll(() => shown(app)).toBeUndefined();
  await app.shortcut(SHORTCUT);
  await needs.getByText('Neon bucket delete').waitFor();
  await button('Deny', needs).click();
  expect((await removed).status).toBe(423);

  agents.turn('claude', [say('Nothing waits for you. **Checkout** is under way: [the plan](plan.md)')], {
    when: 'attention',
  });
  await button('What needs my attention?').click();
  // What is written waits while the owner looks something up elsewhere.
  await deck.keyboard.press('Escape');
  await expect.poll(() => shown(app)).toBeUndefined();
  await app.shortcut(SHORTCUT);
  await deck.getByRole('textbox', { name: 'Message' }).press('Enter');
  await deck.getByText('Nothing waits for you.').waitFor();

  await deck.getByRole('tab', { name: 'Channels' }).focus();
  for (const [name, told] of [
    ['Tasks', 'Newsletter'],
    ['Apps', 'Not running'],
    ['Team', 'Software Tester'],
    ['All tools', 'Floating window'],
    ['Cloud', 'No deployments recorded.'],
    ['Usage', 'Claude Code'],
  ]) {
    await deck.keyboard.press('ArrowRight');
    await deck.getByRole('tab', { name, selected: true }).waitFor();
    await deck.getByText(told!, { exact: true }).waitFor();
  }
  await deck.keyboard.press('Escape');
  await expect.poll(() => shown(app)).toBeUndefined();

  // What needs more room is gone on with in the main window.
  await app.shortcut(SHORTCUT);
  await deck.getByRole('tab', { name: 'Overview' }).click();
  await button('Open Checkout in its channel').click();
  await app.page.getByRole('heading', { name: 'Checkout', level: 1 }).waitFor();
  await expect.poll(() => shown(app)).toBeUndefined();
  await app.shortcut(SHORTCUT);
  await deck.getByRole('tab', { name: 'Channels' }).click();
  await deck.getByRole('link', { name: 'the plan' }).click();
  await app.page.getByRole('link', { name: 'the plan' }).waitFor();
  await expect.poll(() => shown(app)).toBeUndefined();

  site.close();
  await app.quit();
  agents.remove();
});
