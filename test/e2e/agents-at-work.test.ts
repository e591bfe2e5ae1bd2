import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ApiFetchRequest, ApiFetchResult } from '@/common/daemon/envelope';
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
