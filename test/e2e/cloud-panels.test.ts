import { readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'vitest';
import { launchApp } from '@/test/launch-app';

declare const quarnApi: import('@/common/channels/window-api').QuarnApi;

test('an owner publishes from the project’s dashboard, reads the build as it prints, and sees what is there', async () => {
  const app = await launchApp();
  const { page } = app;
  const { project } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.waitForURL(/\/home/);
  const ask = (path: string, body: object): Promise<{ id: string; localPath: string }> =>
    page.evaluate(async (sent) => (await quarnApi.fetch(sent)).data as never, { path, body });
  const { id: webAppId } = await ask('/apps', { projectId: project, name: 'Cake shop', type: 'web' });
  const place = { projectId: project, webAppId };
  const { localPath } = await ask('/app-folders/prepare', place);
  await ask('/app-folders/seed', { ...place, localPath, requireSource: true });
  for (const file of readdirSync(localPath).filter((name) => !/^\.|^AGENTS/.test(name))) {
    rmSync(join(localPath, file), { recursive: true });
  }
  // The build goes on once its first line was seen: lines that all came at its end would never arrive.
  const oven = join(app.home, 'oven');
  const build = `const { existsSync } = require('node:fs');
    console.log('first layer');
    const wait = setInterval(() => {
      if (!existsSync(${JSON.stringify(oven)})) return;
      clearInterval(wait);
      console.log('second layer');
    }, 100);`;
  writeFileSync(join(localPath, 'build.js'), build);
  writeFileSync(join(localPath, 'package.json'), '{"scripts": {"build": "node build.js"}}');
  writeFileSync(join(localPath, 'index.html'), '<h1>Cakes</h1>');

  await page.getByRole('link', { name: 'Build', exact: true }).click();
  await page.getByRole('button', { name: 'Cake shop' }).waitFor();
  await page.getByRole('heading', { name: 'Database' }).waitFor();
  await page.getByRole('tab', { name: 'Publish' }).click();
  await page.getByRole('button', { name: 'Deploy Preview' }).click();
  const log = page.getByRole('log', { name: 'Build logs' });
  await log.getByText('first layer').waitFor();
  writeFileSync(oven, '');
  await log.getByText('second layer').waitFor();
  await page.getByRole('status').filter({ hasText: 'On the test site' }).waitFor();
});
