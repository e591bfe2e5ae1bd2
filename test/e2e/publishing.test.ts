import { execFile } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { launchApp } from '@/test/launch-app';

declare const quarnApi: import('@/common/channels/window-api').QuarnApi;

test('whoever looks at an app sees it being published, and where it went', async () => {
  const app = await launchApp();
  const { page } = app;
  const { project } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.waitForURL(/\/home/);
  const ask = (path: string, body: object): Promise<{ id: string; localPath: string }> =>
    page.evaluate(async (request) => (await quarnApi.fetch(request)).data as never, { path, body });
  const shop = await ask('/apps', { projectId: project, name: 'Cake shop', type: 'web' });
  const { localPath } = await ask('/app-folders/prepare', { projectId: project, webAppId: shop.id });
  writeFileSync(join(localPath, 'index.html'), '<h1>Cakes</h1>');
  await page.goto(new URL(`/quarn/studio?project=${project}&app=${shop.id}`, page.url()).href);
  await page.getByText('Not deployed').waitFor();

  await page.getByRole('button', { name: 'Open command center' }).click();
  const shell = { cwd: localPath, env: { ...process.env, HOME: app.home } };
  const published = promisify(execFile)(join(app.home, '.brimlet/bin/brimlet'), ['deploy'], shell);
  await page.getByText('The published app is ready.').waitFor();
  await page.getByText('On the test site').first().waitFor();
  const [, address] = /^Published: (.*)$/m.exec((await published).stdout) ?? [];
  expect(await (await fetch(address!)).text()).toBe('<h1>Cakes</h1>');
});
