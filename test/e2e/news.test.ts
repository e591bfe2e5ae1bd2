import { execFile } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { daemonClient } from '@/test/daemon-client';
import { launchApp } from '@/test/launch-app';

const execute = promisify(execFile);

test('what is written in a shell stands in every window that shows it', async () => {
  const app = await launchApp({ env: { BRIMLET_QUICK_PANEL: '1' } });
  const { page } = app;
  const { project, computer } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await computer(`PUT /quarn/projects/${project}/business-config`, { business_type: 'retail' });
  const env = { ...process.env, HOME: app.home };
  const brimlet = (...words: string[]) =>
    execute(process.execPath, ['resources/brimlet-cli/index.js', ...words, '--project', project], { env });

  await app.shortcut('CommandOrControl+Shift+W');
  const second = await app.window('/command-deck');
  const windows: Page[] = [page, second];
  const open = (path: string, ready: (window: Page) => Promise<unknown>) =>
    Promise.all(
      windows.map(async (window) => {
        await window.goto(new URL(path, page.url()).href);
        await ready(window);
      }),
    );
  const expectSoon = async (text: string) => {
    const since = performance.now();
    await Promise.all(windows.map((window) => window.getByText(text).first().waitFor()));
    expect(performance.now() - since).toBeLessThan(1_000);
  };

  await open(`/projects/${project}/memory`, (window) => window.getByText('Nothing recorded yet').waitFor());
  await brimlet('decision', 'create', 'Use one database', '--context', 'a', '--decision', 'b');
  await expectSoon('Use one database');
  for (const window of windows) await window.getByRole('radio', { name: 'Documents' }).click();
  await Promise.all(windows.map((window) => window.getByText('Nothing recorded yet').waitFor()));
  await brimlet('doc', 'create', 'How we bake', '--markdown', 'Slowly.');
  await expectSoon('How we bake');

  const session = JSON.parse(readFileSync(join(app.home, '.brimlet/session.json'), 'utf8'));
  const made = await daemonClient(session).post('/v1/apps', {
    projectId: project,
    type: 'web',
    name: 'Bakery',
  });
  expect(made.status).toBeLessThan(300);
  await expectSoon('Bakery');

  await open('/quarn/business?tab=products', (window) => window.getByText('No products yet.').waitFor());
  await brimlet(
    'business',
    'create',
    'products',
    '--body',
    '{"name":"Rye loaf","price":420,"currency":"eur"}',
  );
  await expectSoon('Rye loaf');

  await open('/quarn/dashboard?tab=storage', (window) => window.getByText('No files yet').waitFor());
  writeFileSync(join(app.home, 'menu.txt'), 'Bread');
  await brimlet('storage', 'put', join(app.home, 'menu.txt'));
  await expectSoon('menu.txt');

  await open('/quarn/dashboard?tab=env', (window) => window.getByText('BRIMLET_API_URL').first().waitFor());
  await brimlet('env', 'set', 'OVEN_KEY', 'hot', '--app', made.body.data.id);
  await expectSoon('OVEN_KEY');
  await app.quit();
});
