/*
 * Sets up the workspace of a project, chooses its default model, and takes one agent from creation
 * to deletion, partly by keyboard. What the page does is checked where it is kept: in the cloud
 * through `cloud`, and on the computer through the desktop bridge and `readdir`. In between, the
 * default is written straight to the cloud and the page reloaded, to see how it treats a choice it
 * didn't make itself.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { launchApp } from '@/test/launch-app';

test('a project gets its workspace, and an agent in it is made, changed and deleted', async () => {
  const app = await launchApp();
  const { page } = app;
  const { project, page: cloud, computer } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };

  await press('Control+k');
  await page.keyboard.type('AI agents');
  await press('Enter');
  await page.getByRole('button', { name: 'Initialize Workspace' }).press('Enter');
  // That button is gone: the keyboard goes on in the page.
  await page.locator('#page:focus').waitFor();

  // What new tasks run on, unless they name something else.
  await page.getByRole('button', { name: 'Choose an agent' }).click();
  await page.getByText(/^Kimi/).click();
  await page.getByRole('button', { name: 'Save Default' }).press('Enter');
  await page.getByText('Current default: moonshotai/kimi-k2.5').waitFor();
  expect(await cloud(`GET /projects/${project}`)).toMatchObject({ default_model: 'moonshotai/kimi-k2.5' });

  // An agent that another computer of the account has stays; one that nobody has any more doesn't.
  await computer('POST /quarn/local-agents/cursor/connect', {});
  // Set past the page, so the reload below is what makes it known there.
  await cloud(`PATCH /projects/${project}`, { default_model: 'local:cursor' });
  await page.reload();
  await page.getByText('Current default: local:cursor').waitFor();
  // The list of local agents is awaited first. An unchanged default says something only after the
  // page could have compared it with that list.
  await page.evaluate(() => window.quarnApi?.fetch({ path: '/local-agents' }));
  expect(await cloud(`GET /projects/${project}`)).toMatchObject({ default_model: 'local:cursor' });
  await computer('DELETE /quarn/local-agents/cursor');
  await page.reload();
  // Polled, because the test itself clears nothing: with the connection gone, the default has to
  // become null as a result of the reload.
  await expect.poll(() => cloud(`GET /projects/${project}`)).toMatchObject({ default_model: null });

  await page.getByRole('button', { name: 'New agent' }).press('Enter');
  await page.keyboard.type('Scout');
  // Tab goes on from the name and Enter opens the choices. "Research" is later found in the store
  // as `research`.
  await press('Tab', 'Enter');
  await page.getByRole('option', { name: 'Research' }).press('Enter');
  await page.getByRole('dialog').getByLabel('Name').press('Enter');

  const form = page.getByRole('form', { name: 'Scout' });
  await form.getByLabel('System Prompt').fill('Name your sources.');
  await page.getByRole('switch', { name: 'Enable Scout' }).click();
  await form.getByLabel('Name').press('Enter');
  await form.getByText('Saved').waitFor();

  // All of it is on disk, and the cloud has its copy.
  const stored = () => page.evaluate((id) => window.desktopApi?.workspaceListSubAgents(id), project);
  // The list must hold exactly this one agent, though it may have more fields. Any string will do
  // for `coreApiAgentId`, whose value can't be known beforehand.
  await expect.poll(stored).toMatchObject([
    {
      name: 'Scout',
      domain: 'research',
      enabled: false,
      systemPrompt: 'Name your sources.',
      coreApiAgentId: expect.any(String),
    },
  ]);

  await page.getByRole('button', { name: 'Delete Scout' }).press('Enter');
  await page.getByRole('button', { name: 'Delete agent' }).press('Enter');
  // An empty list means that the folder is still there with nothing in it; for a missing one
  // `readdir` would reject.
  await expect.poll(() => readdir(join(app.home, 'Brimlet/projects', project, 'agents'))).toEqual([]);
  await page.getByRole('switch', { name: 'Enable Scout' }).waitFor({ state: 'detached' });
  await app.quit();
});
