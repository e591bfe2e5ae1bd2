/*
 * Draws a workflow of two nodes, runs it by hand, edits the drawing by keyboard, and then lets a
 * schedule and a webhook start it. Clicks and keys go to the page, while `account.page` and the
 * desktop bridge tell what was stored and what fired. A second window on the same workflow is
 * opened before the schedule exists, because the counts that follow have to show that two windows
 * don't start one firing twice.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { launchApp } from '@/test/launch-app';

test('a workflow is drawn, kept, run by hand, and once it is active started by its schedule, once', async () => {
  const app = await launchApp();
  const { page } = app;
  const account = await app.signUp();
  // Playwright otherwise matches parts of names, and "Add" would also find "Add node" and "Add
  // trigger".
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('Skip for now').click();

  await page.getByRole('link', { name: 'Automations' }).click();
  await button('New workflow').click();
  await page.getByLabel('Name').fill('Double it');
  await button('Create').click();
  await button('Add the first node').click();
  await page.getByPlaceholder('Search nodes...').fill('JavaScript');
  await page.getByRole('button', { name: /^JavaScript/ }).click();
  await page.locator('.cm-content').click();
  await page.keyboard.type('return input.body.n * 2;');
  await button('Add node').click();
  await page.getByPlaceholder('Search nodes...').fill('mapping');
  await page.getByRole('button', { name: /^Mapping/ }).click();
  await page.getByRole('region', { name: 'Field Mappings' }).getByRole('button', { name: 'Add' }).click();
  await page.getByLabel('Target field').fill('twice');
  await page.getByTitle('Insert variable').first().click();
  await page.getByRole('dialog').getByRole('button', { name: 'JavaScript' }).click();
  await page.getByRole('button', { name: /output \(all\)/ }).click();

  // Left at once, and opened again: nothing is lost.
  await page.getByRole('link', { name: 'All workflows' }).click();
  await page.getByRole('link', { name: 'Double it' }).click();
  await page.locator('.react-flow__edge').waitFor({ state: 'attached' });
  await app.screenshot('workflow-editor');

  await button('Run').click();
  // This arrives in the code as `input.body`, so 21 becomes 42 in the JavaScript node, and the
  // mapping puts that under `twice`. The text awaited below therefore needs both nodes and the
  // connection between them.
  await page.getByLabel('Input Data (JSON)').fill('{"n": 21}');
  await page.getByRole('dialog').getByRole('button', { name: 'Run' }).click();
  await page.getByRole('dialog').getByText('"twice": 42').first().waitFor();
  await app.screenshot('workflow-run');
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });

  const id = new URL(page.url()).searchParams.get('id')!;
  // Asks the service for what is stored. It is polled after each edit, since saving follows the
  // edit a little later.
  const drawn = () => account.page(`GET /workflow/${id}?includeDetails=true`);
  const mapping = page.locator('.react-flow__node', { hasText: 'Mapping' });
  await mapping.click();
  await mapping.press('ArrowDown');
  // One arrow key moves the chosen node down by 5 and leaves the other at 0.
  await expect.poll(drawn).toMatchObject({ nodes: [{ position_y: 0 }, { position_y: 5 }] });
  await page.locator('.react-flow__edge').press('Enter');
  await button('Delete connection').click();
  await expect.poll(drawn).toMatchObject({ connections: [] });

  // News for the owner opens a second window; here it shows the app's frame too.
  await page.evaluate(
    () => new Promise((read) => void window.quarnApi?.console.subscribe(({ data }) => data && read(null))),
  );
  const task = await account.computer('POST /quarn/project-tasks', { title: 'Sell gift cards' });
  await account.computer('POST /quarn/project-tasks', { title: 'Draw one', parentTaskId: task.id });
  await page.evaluate(() => window.quarnApi?.console.refresh());
  const second = await app.window('/command-deck');
  // Now both windows have the same workflow open, and either could start its schedule.
  await second.goto(page.url());
  await second.getByRole('button', { name: 'Add node' }).waitFor();

  const runs = () => account.page(`GET /workflow/${id}/executions`);
  await button('Triggers').click();
  await button('Choose how it starts').click();
  await page.getByText('On a schedule').click();
  await page.getByLabel('Write it as cron text').click();
  // With six fields the first one stands for seconds, so this is due every second and the waits
  // below can stay short.
  await page.getByLabel('Cron Expression').fill('* * * * * *');
  await button('Create trigger').click();
  const fired = () => page.evaluate(() => window.desktopApi?.workflowGetTriggerStatus());
  // A draft waits for its owner.
  await button('Activate workflow').waitFor();
  // Long enough for about two firings if a draft were started. None may show, and the one run is
  // that by hand.
  await sleep(2_000);
  expect([await fired(), await runs()]).toMatchObject([[], { length: 1 }]);
  await button('Activate workflow').click();
  await expect.poll(fired).toMatchObject([{ lastRunStatus: 'success' }]);
  // Switched off before counting, so that the number of firings stands still while runs are
  // compared with it.
  await page.getByRole('switch', { name: 'Schedule is on' }).click();
  await expect.poll(fired).toEqual([]);
  // A text that occurs three times cuts the log into four pieces, hence the minus one.
  const firings = () => app.log.split('[WorkflowTriggerScheduler] Fired').length - 1;
  await expect.poll(async () => (await runs()).length).toBeGreaterThanOrEqual(1 + firings());
  // One that the second window started would come a little later.
  await sleep(1_000);
  // After three firings this expects four runs, the first being the one by hand. A firing started
  // twice would make five. The check before the sleep asks only for "at least", because runs may
  // be stored after their firing is logged.
  expect(await runs()).toHaveLength(1 + firings());

  await button('Add trigger').click();
  await page.getByRole('tab', { name: 'Webhook' }).click();
  // A space, a percent sign, an umlaut and a question mark all need encoding in an address, so the
  // address shown works only if it was encoded properly.
  await page.getByLabel('Path').fill('/100 % größer?');
  await button('Add').click();
  // As it is copied for whoever calls it.
  const address = page.getByRole('region', { name: 'Webhook URL' }).locator('code').last();
  // Where the service is found out a moment later.
  await address.filter({ hasText: 'http' }).waitFor();
  // Called from the test's own process and not from the page, as an outside caller would. An
  // `execution_id` in the reply means that a run was made.
  const called = await fetch((await address.textContent())!, { method: 'POST', body: '{"n": 4}' });
  expect(await called.json()).toHaveProperty('execution_id');
  await app.quit();
});
