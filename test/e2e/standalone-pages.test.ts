/*
 * Drives the whole app through five pages that have little to do with one another, in one long
 * test on one account. It first puts two tasks, a file and a settled AI turn into the cloud, then
 * reloads the page so that the app reads them. Each block then goes to a page by the command
 * palette and uses it by keyboard. The blocks on rules also ask the daemon directly, since a saved
 * form alone doesn't show that a rule holds.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { daemonClient } from '@/test/daemon-client';
import { launchApp } from '@/test/launch-app';

test('an owner sees what was spent, finds a file again, forbids a command and a folder, and writes to the makers', async () => {
  const app = await launchApp();
  const { page } = app;
  const account = await app.signUp();
  const notes = join(app.home, 'brimlet/cafe/notes.md');
  mkdirSync(join(app.home, 'brimlet/cafe'), { recursive: true });
  writeFileSync(notes, '# Cups for the café');
  const asked = { skip_agent_call: true, project_id: account.project };
  const task = await account.page('POST /v1/ai-agent-tasks', { ...asked, task: 'Plan the café' });
  // The second task hangs under the first. The file is attached to this inner task, and the
  // Library must still find it.
  const thread = { is_primary: false, primary_task_id: task.id };
  const next = await account.page('POST /v1/ai-agent-tasks', { ...asked, ...thread, task: 'Which cups?' });
  const file = { name: 'notes.md', url: `file://${notes}`, type: 'file', file_hosted_type: 'local' };
  await account.page(`POST /v1/ai-agent-tasks/${next.id}/artifacts`, file);
  // A cost of 0.25 dollars is 25 credits on the usage page: the rows below show 25 and the turn
  // shows -25.00. As it is the only spending, its share is 100.0%.
  const turn = { model: 'openrouter/deepseek/deepseek-v4-pro', costUsd: 0.25, taskId: task.id };
  await account.computer('POST /quarn/agent-gateway/settle', {
    ...turn,
    turnId: 't1',
    finishReason: 'length',
  });
  await page.reload();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });

  const goTo = async (name: string) => {
    await page.keyboard.press('Control+K');
    await page.keyboard.type(name);
    await page.getByRole('option', { name: new RegExp(`^${name}`) }).click();
    // The heading shows that the new page is there. Without this wait the next step could still
    // act on the page before.
    await page.getByRole('heading', { name, level: 1 }).waitFor();
  };
  const press = (name: string | RegExp) => page.getByRole('button', { name }).press('Enter');

  await goTo('Credits & Usage');
  await page
    .getByRole('region', { name: 'Usage Stats' })
    .getByRole('row', { name: /Brimlet Code 25 100.0%/ })
    .waitFor();
  await press(/^Explore/);
  await page.getByRole('row', { name: /^Deepseek V4 Pro .* 25 100.0%/ }).waitFor();
  await press(/^AI call/);
  await page.getByRole('cell', { name: 'Cut off' }).waitFor();
  await press(/^Turn on .*-25.00/);
  await page.getByRole('dialog', { name: 'Plan the café' }).getByText('Settled').waitFor();
  await page.keyboard.press('Escape');

  await goTo('Library');
  await page.getByLabel('Search files').fill('notes');
  await page.getByRole('radio', { name: 'List' }).press('Enter');
  await press(/^notes.md/);
  await page.getByText('Cups for the café').first().waitFor();

  const session = JSON.parse(readFileSync(join(app.home, '.brimlet/session.json'), 'utf8'));
  // Calls a tool at the daemon as the signed-in session and gives the error text. It is undefined
  // when the tool was let through, and then the toMatch checks fail.
  const refusalOf = async (tool: string, params: object) =>
    (await daemonClient(session).post(`/v1/tool/${tool}`, params)).body.error?.message;
  await goTo('Terminal');
  await page.getByLabel('Command to block').fill('git push');
  await page.keyboard.press('Enter');
  await page.getByRole('list', { name: 'Blocked commands' }).getByText('git push').waitFor();
  // What still stands in the field is saved with the page.
  await page.getByLabel('Command to block').fill('npm publish');
  await press('Save');
  await page.getByText('Configuration saved').waitFor();
  // The first command was added with Enter, the second only stood in the field at Save. Both must
  // be refused.
  for (const command of ['git push', 'npm publish'])
    expect(await refusalOf('runCommand', { command })).toMatch(`blocked pattern: ${command}`);
  await goTo('Files and folders');
  await page.getByLabel('Folder to allow').fill('~/Work');
  await page.keyboard.press('Enter');
  await page.getByRole('list', { name: 'Allowed folders' }).getByText('~/Work').waitFor();
  // count() looks once and doesn't wait, so the folder has to be in the list before this line.
  expect(await page.getByText('Not saved yet').count()).toBe(0);
  // With Documents taken out of the allowed folders, even a path to a file that was never made
  // there is refused because of its folder.
  await press(/^Remove .*Documents$/);
  await press('Save');
  await page.getByText('Configuration saved').waitFor();
  expect(await refusalOf('readFile', { path: '~/Documents/a.txt' })).toMatch(
    "doesn't let agents into this folder",
  );

  await goTo('Contact us');
  await page.getByLabel('Message').fill('Thank you');
  await page.getByLabel('Email address').fill('ada@example.com');
  await page.keyboard.press('Enter');
  await page.getByText('Message sent.').waitFor();
  await app.quit();
});
