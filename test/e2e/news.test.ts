/*
 * Checks that pages show changes made elsewhere without being reloaded. The first test opens the
 * same page in two windows, changes something through the command line or the daemon, and waits
 * for it in both. The second lets a fake agent speak and holds its turn open, so that its
 * sentences have to show before the turn is over.
 */
import { execFile } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { daemonClient } from '@/test/daemon-client';
import { fakeAgents, pause, say } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';

/**
 * Resolves once the process has ended and rejects on an exit code other than zero, so a failed
 * command fails the test.
 */
const execute = promisify(execFile);

test('what is written in a shell stands in every window that shows it', async () => {
  const app = await launchApp({ env: { BRIMLET_QUICK_PANEL: '1' } });
  const { page } = app;
  const { project, computer } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await computer(`PUT /quarn/projects/${project}/business-config`, { business_type: 'retail' });
  // HOME leads the command to the app's own home, where the session file read further down lies
  // too.
  const env = { ...process.env, HOME: app.home };
  const brimlet = (...words: string[]) =>
    execute(process.execPath, ['resources/brimlet-cli/index.js', ...words, '--project', project], { env });

  await app.shortcut('CommandOrControl+Shift+W');
  const second = await app.window('/command-deck');
  const windows: Page[] = [page, second];
  // Brings both windows to one path and waits until each is ready. Where the page starts empty,
  // its empty text is awaited, so what shows later must have come after the load.
  const open = (path: string, ready: (window: Page) => Promise<unknown>) =>
    Promise.all(
      windows.map(async (window) => {
        await window.goto(new URL(path, page.url()).href);
        await ready(window);
      }),
    );
  // No page asks for these by the clock.
  const expectNews = (text: string) =>
    Promise.all(windows.map((window) => window.getByText(text).first().waitFor()));

  await open(`/projects/${project}/memory`, (window) => window.getByText('Nothing recorded yet').waitFor());
  await brimlet('decision', 'create', 'Use one database', '--context', 'a', '--decision', 'b');
  await expectNews('Use one database');
  for (const window of windows) await window.getByRole('tab', { name: 'Documents' }).click();
  // The decisions are no longer empty in either window, so this text now speaks for the documents.
  await Promise.all(windows.map((window) => window.getByText('Nothing recorded yet').waitFor()));
  await brimlet('doc', 'create', 'How we bake', '--markdown', 'Slowly.');
  await expectNews('How we bake');

  const session = JSON.parse(readFileSync(join(app.home, '.brimlet/session.json'), 'utf8'));
  // The app is made through the daemon, not the command line, and both windows still stand on the
  // memory page when its name has to appear.
  const made = await daemonClient(session).post('/v1/apps', {
    projectId: project,
    type: 'web',
    name: 'Bakery',
  });
  expect(made.status).toBeLessThan(300);
  await expectNews('Bakery');

  await open('/quarn/business?tab=products', (window) => window.getByText('No products yet.').waitFor());
  await brimlet(
    'business',
    'create',
    'products',
    '--body',
    '{"name":"Rye loaf","price":420,"currency":"eur"}',
  );
  await expectNews('Rye loaf');

  await open('/quarn/dashboard?tab=storage', (window) => window.getByText('No files yet').waitFor());
  writeFileSync(join(app.home, 'menu.txt'), 'Bread');
  await brimlet('storage', 'put', join(app.home, 'menu.txt'));
  await expectNews('menu.txt');

  // This list isn't empty at the start, so a variable that is already there tells that it has
  // loaded.
  await open('/quarn/dashboard?tab=env', (window) => window.getByText('BRIMLET_API_URL').first().waitFor());
  await brimlet('env', 'set', 'OVEN_KEY', 'hot', '--app', made.body.data.id);
  await expectNews('OVEN_KEY');
  await app.quit();
});

test('what an agent says stands in its talk as soon as it is said', async () => {
  const agents = fakeAgents();
  const sentences = ['One.', 'Two.', 'Three.'];
  // The pause keeps the turn from ending until goOn is called, which happens after the three
  // sentences were seen.
  agents.turn('claude', [...sentences.map(say), pause()], { when: 'Count for me' });
  const app = await launchApp({ path: [agents.bin] });
  const { page } = app;
  // The clock that stands behind it stands still here: only what is told shows.
  await page.addInitScript(() => {
    const start = window.setInterval;
    // An interval of 200 ms runs as asked, while one of 5,000 ms becomes 1e9 ms, more than eleven
    // days. That still fits the 32 bits a browser keeps for a delay; a larger number could
    // overflow and fire at once.
    window.setInterval = ((run: () => void, ms = 0) =>
      start(run, ms < 1_000 ? ms : 1e9)) as typeof window.setInterval;
  });
  await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.getByRole('link', { name: /New work/ }).click();
  await page
    .getByRole('link', { name: /general/ })
    .first()
    .click();
  await page.getByRole('heading', { name: 'general' }).waitFor();
  await page.getByRole('textbox', { name: 'Message' }).fill('Count for me');
  await page.keyboard.press('Enter');
  for (const sentence of sentences) {
    await page.getByRole('log').getByText(sentence, { exact: true }).waitFor();
  }
  agents.goOn();
  await app.quit();
  agents.remove();
});
