import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ApiFetchRequest, ApiFetchResult } from '@/common/daemon/envelope';
import { sender } from '@/stand-ins/cloud/test-account';
import { fakeAgents, hang, say } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';

interface WindowApis {
  quarnApi: { fetch(request: ApiFetchRequest): Promise<ApiFetchResult> };
}

test('the command strip shows a turn as soon as it runs, and ends it', async () => {
  const agents = fakeAgents();
  const app = await launchApp({ path: [agents.bin] });
  const account = await app.signUp();
  await app.page.getByRole('button', { name: 'Skip for now' }).click();
  await app.page.getByRole('button', { name: 'Open command center' }).waitFor();
  await app.screenshot('strip-idle');

  const folder = join(app.home, 'shop');
  mkdirSync(folder);
  agents.turn('claude', [say('Working.'), hang()]);
  const call = (request: ApiFetchRequest) =>
    app.page.evaluate((sent) => (window as unknown as WindowApis).quarnApi.fetch(sent), request);
  const { id } = (await call({ path: 'conversations', body: { projectId: account.project } })).data as {
    id: string;
  };
  const body = { prompt: 'Make the page blue', projectId: account.project, cwd: folder };
  expect(await call({ path: `conversations/${id}/turn`, body })).toMatchObject({ data: { started: true } });
  const strip = app.page.getByRole('button', { name: 'Open command center' });
  await expect.poll(() => strip.textContent(), { timeout: 1_000 }).toContain('Make the page blue');
  await strip.click();
  await app.screenshot('strip-running');
  await app.page.getByRole('button', { name: /^stop/i }).first().click();
  await expect.poll(() => strip.textContent(), { timeout: 10_000 }).not.toContain('Make the page blue');
  await app.screenshot('strip-stopped');
  await app.quit();
  agents.remove();
});

test('a plan goes on by itself, also after the app was closed in the middle of it', async () => {
  const agents = fakeAgents();
  const first = await launchApp({ path: [agents.bin] });
  const account = await first.signUp();
  await first.page.getByRole('button', { name: 'Skip for now' }).click();
  const { computer, project } = account;
  const task = await computer('POST /quarn/project-tasks', { title: 'Online shop' });
  for (const [title, role] of [
    ['Build the page', 'web'],
    ['Try the page', 'qa'],
  ])
    await computer('POST /quarn/project-tasks', { title, role, parentTaskId: task.id });
  await computer(`POST /quarn/project-tasks/${task.id}/approval`, { decision: 'approved' });

  agents.turn('claude', [say('Building.'), hang()], { when: 'Build the page' });
  agents.turn('claude', [say('The page is there.')], { when: 'Build the page' });
  agents.turn('claude', [say('It works.')], { when: 'Try the page' });
  const call = (request: ApiFetchRequest) =>
    first.page.evaluate((sent) => (window as unknown as WindowApis).quarnApi.fetch(sent), request);
  const folder = (await call({ path: 'app-folders/project', query: { projectId: project } })).data as {
    path: string;
  };
  const body = { conversationId: task.conversation_id, cwd: folder.path };
  expect(await call({ path: `project-tasks/${task.id}/dispatch`, body })).toMatchObject({
    data: { started: [expect.any(String)] },
  });
  const strip = first.page.getByRole('button', { name: 'Open command center' });
  await expect.poll(() => strip.textContent(), { timeout: 5_000 }).toContain('Build the page');
  await expect
    .poll(() => agents.calls('claude').filter(({ input }) => input).length, { timeout: 10_000 })
    .toBe(1);
  await first.screenshot('plan-running');
  await first.quit();

  const second = await launchApp({ path: [agents.bin], home: first.home });
  const again = sender(second.cloud.url, account.bridgeToken);
  const read = () => again(`GET /quarn/project-tasks/${task.id}`);
  await expect.poll(async () => (await read()).status, { timeout: 30_000 }).toBe('ready');
  expect((await read()).subtasks).toMatchObject([
    { status: 'ready', result_summary: 'The page is there.' },
    { status: 'ready', result_summary: 'It works.' },
  ]);
  await second.quit();
  agents.remove();
});
