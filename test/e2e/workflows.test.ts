import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { launchApp } from '@/test/launch-app';

test('a workflow is drawn, kept, run by hand, and started by its schedule once', async () => {
  const app = await launchApp();
  const { page } = app;
  const account = await app.signUp();
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('Skip for now').click();

  await page.getByRole('link', { name: 'Automations' }).click();
  await button('New workflow').click();
  await page.getByLabel('Name').fill('Double it');
  await button('Create').click();
  await button('Add the first node').click();
  await page.getByPlaceholder('Search nodes...').fill('JavaScript');
  await page.getByRole('button', { name: /^JavaScript/ }).click();
  await page.getByLabel('Parameters (JSON)').last().fill('{"code": "return input.body.n * 2;"}');
  await button('Add node').click();
  await page.getByPlaceholder('Search nodes...').fill('mapping');
  await page.getByRole('button', { name: /^Mapping/ }).click();
  const mappings = [{ source: '{{$node.JavaScript.output}}', target: 'twice' }];
  await page.getByLabel('Parameters (JSON)').last().fill(JSON.stringify({ mappings }));

  // Left at once, and opened again: nothing is lost.
  await page.getByRole('link', { name: 'All workflows' }).click();
  await page.getByRole('link', { name: 'Double it' }).click();
  await page.locator('.react-flow__edge').waitFor({ state: 'attached' });
  await app.screenshot('workflow-editor');

  await button('Run').click();
  await page.getByLabel('Input Data (JSON)').fill('{"n": 21}');
  await page.getByRole('dialog').getByRole('button', { name: 'Run' }).click();
  await page.getByRole('dialog').getByText('"twice": 42').first().waitFor();
  await app.screenshot('workflow-run');
  await page.keyboard.press('Escape');

  // News for the owner opens a second window; here it shows the app's frame too.
  await page.evaluate(
    () => new Promise((read) => void window.quarnApi?.console.subscribe(({ data }) => data && read(null))),
  );
  await account.computer('POST /quarn/project-tasks', { title: 'Sell gift cards' });
  await page.evaluate(() => window.quarnApi?.console.refresh());
  const second = await app.window('/command-deck');
  await second.goto(page.url());
  await second.getByRole('button', { name: 'Add node' }).waitFor();

  const id = new URL(page.url()).searchParams.get('id')!;
  const runs = () => account.page(`GET /workflow/${id}/executions`);
  await page.evaluate(
    (workflow) =>
      window.desktopApi?.workflowRegisterTrigger('t', workflow, 'Double it', 'standard', '* * * * * *'),
    id,
  );
  const fired = () => page.evaluate(() => window.desktopApi?.workflowGetTriggerStatus());
  await expect.poll(fired).toMatchObject([{ lastRunStatus: 'success' }]);
  await page.evaluate(() => window.desktopApi?.workflowUnregisterTrigger('t'));
  const firings = app.log.split('[WorkflowTriggerScheduler] Fired').length - 1;
  await expect.poll(async () => (await runs()).length).toBeGreaterThanOrEqual(1 + firings);
  // One that the second window started would come a little later.
  await sleep(1_000);
  expect(await runs()).toHaveLength(1 + firings);
  await app.quit();
});
