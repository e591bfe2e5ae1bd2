import { readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { launchApp } from '@/test/launch-app';

declare const quarnApi: import('@/common/channels/window-api').QuarnApi;

test('an owner publishes from the project’s dashboard, reads the build as it prints, and sees what is there', async () => {
  const app = await launchApp();
  const { page } = app;
  const { project, computer } = await app.signUp();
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
  await page.getByRole('button', { name: 'Cake shop', exact: true }).waitFor();
  await page.getByRole('heading', { name: 'Database' }).waitFor();
  await page.getByRole('tab', { name: 'Publish' }).click();
  await page.getByRole('button', { name: 'Deploy Preview' }).click();
  const log = page.getByRole('log', { name: 'Build logs' });
  await log.getByText('first layer').waitFor();
  writeFileSync(oven, '');
  await log.getByText('second layer').waitFor();
  await page.getByRole('status').filter({ hasText: 'On the test site' }).waitFor();

  // A key of several lines stays one, online and here, and goes as one.
  const pem = '-----BEGIN PRIVATE KEY-----\nMIIEvQIBADANBgkq+a=\n-----END PRIVATE KEY-----';
  await page.getByRole('tab', { name: 'Keys & secrets' }).click();
  await page.getByRole('button', { name: 'Add variable' }).click();
  await page.getByLabel('Name', { exact: true }).first().fill('SIGNING_KEY');
  await page.getByLabel('Value', { exact: true }).first().click();
  await page.keyboard.insertText(pem);
  await app.screenshot('keys');
  await page.keyboard.press('Enter');
  await page.getByText('Added SIGNING_KEY.').waitFor();
  const online = await computer(`GET /quarn/projects/${project}/env/SIGNING_KEY?webAppId=${webAppId}`);
  expect(online.value).toBe(pem);
  // Below a long list, and with a name wider than the window, one still sees what came of it, and can add the next one.
  await app.resize(900, 640);
  await page.getByRole('button', { name: 'Add variable' }).click();
  await page.keyboard.insertText('TOKEN_OF_THE_SHOP_'.repeat(6));
  await page.keyboard.press('Tab');
  await page.keyboard.insertText('cream');
  await page.keyboard.press('Enter');
  for (const part of [page.getByText(/^Added TOKEN/), page.getByRole('button', { name: 'Add variable' })]) {
    const { x, y, width, height } = (await part.boundingBox())!;
    expect(x + width).toBeLessThan(900);
    expect(y + height).toBeLessThan(640);
  }
  await page.getByRole('button', { name: 'Use here' }).click();
  const question = await app.window('/approval-hud');
  await question.getByText(/^Copy the values of all variables/).waitFor();
  await question.getByRole('button', { name: 'Approve' }).click();
  await page.getByText(/^Synced \d+ variables to this computer/).waitFor();
  const settings = () => readFileSync(join(localPath, '.env.local'), 'utf8');
  expect(settings()).toContain(`SIGNING_KEY="${pem.replaceAll('\n', '\\n')}"`);
  writeFileSync(join(localPath, '.env.local'), `MINE=1\nSIGNING_KEY="${pem}"\n`);
  await page.getByRole('button', { name: 'Refresh' }).click();
  await page.getByRole('button', { name: 'Show SIGNING_KEY' }).click();
  await page.getByText('MIIEvQIBADANBgkq+a=').waitFor();
  await app.screenshot('keys-shown');
  await page.getByRole('button', { name: 'Delete SIGNING_KEY' }).last().click();
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click();
  await expect.poll(settings).toBe('MINE=1\n');
  // One is refused while the next is being typed, and is there again after that.
  const write = async (name: string, value: string) => {
    await page.keyboard.insertText(name);
    await page.keyboard.press('Tab');
    await page.keyboard.insertText(value);
  };
  const nameField = page.getByRole('textbox', { name: 'Name' });
  await nameField.click();
  const away = join(app.home, 'away');
  renameSync(localPath, away);
  const slow = app.cloud.faults.add({ path: '*', delayMs: 500 });
  await write('FIRST', 'one');
  await page.keyboard.press('Enter');
  await write('SECOND', ' two\n');
  await page.getByText('This app has no folder on this computer yet.').waitFor();
  renameSync(away, localPath);
  app.cloud.faults.remove(slow.id);
  await page.keyboard.press('Enter');
  await expect.poll(() => nameField.inputValue()).toBe('FIRST');
  await page.keyboard.press('Enter');
  await expect.poll(settings).toMatch(/SECOND=two\n+FIRST=one\n/);
});

test('an owner goes through ten thousand rows by keyboard, changes one exactly, and keeps a file', async () => {
  const app = await launchApp();
  const { page } = app;
  const { project, computer } = await app.signUp();
  const sql = async (query: string) =>
    (await computer(`POST /quarn/projects/${project}/db/query`, { query })).rows;
  await sql(`CREATE TABLE orders AS
    SELECT n AS id, 'Customer ' || n AS customer, '{"total": 1}'::jsonb AS data FROM generate_series(1, 10000) n`);
  await page.goto(`${new URL(page.url()).origin}/quarn/dashboard?project=${project}&panel=database`);
  const rows = page.getByRole('grid', { name: 'orders' });
  await rows.press('End');
  await rows.getByText('Customer 10000').waitFor();
  await rows.press('Enter');
  await page.getByRole('textbox', { name: 'Data' }).fill('{"total": 12345678901234567890}');
  await page.keyboard.press('Control+Enter');
  await rows.getByText('12345678901234567890').waitFor();
  expect(await sql('SELECT data FROM orders WHERE id = 10000')).toEqual([
    { data: '{"total": 12345678901234567890}' },
  ]);
  await rows.press('Home');
  await page.getByRole('button', { name: 'Add row' }).click();
  await page.getByRole('textbox', { name: 'Customer' }).fill('Greta');
  await page.keyboard.press('Enter');
  await rows.getByText('Greta').waitFor();
  await page.getByRole('button', { name: 'Run SQL' }).click();
  await page.getByRole('textbox', { name: 'SQL' }).fill('select custmer from orders');
  await page.keyboard.press('Control+Enter');
  await page.getByText('Perhaps you meant to reference the column "orders.customer"').waitFor();
  await page.keyboard.press('Escape');

  await page.getByRole('tab', { name: 'Files' }).click();
  const cup = { name: 'cup.svg', mimeType: 'image/svg+xml', buffer: Buffer.from('<svg/>') };
  await page.getByLabel('File to upload').setInputFiles(cup);
  await page.getByRole('button', { name: 'Actions: cup.svg' }).click();
  await page.getByRole('menuitem', { name: 'Rename' }).click();
  await page.getByRole('textbox', { name: 'New name of cup.svg' }).and(page.locator(':focus')).waitFor();
  await page.keyboard.press('Control+A');
  await page.keyboard.type('mug.svg');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'mug.svg', exact: true }).waitFor();
});
