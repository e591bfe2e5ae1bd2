import { execFile } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { launchApp } from '@/test/launch-app';

const execute = promisify(execFile);

test('what is written in a shell stands in every window that shows it', async () => {
  const app = await launchApp();
  const { page } = app;
  const { project } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  const env = { ...process.env, HOME: app.home };
  const brimlet = (...words: string[]) =>
    execute(process.execPath, ['resources/brimlet-cli/index.js', ...words, '--project', project], { env });
  writeFileSync(join(app.home, 'menu.txt'), 'Bread');

  await app.shortcut('CommandOrControl+Shift+W');
  const second = await app.window('/command-deck');
  const open = async (path: string, ready: string) => {
    for (const window of [page, second]) {
      await window.goto(new URL(path, page.url()).href);
      await window.getByText(ready).first().waitFor();
    }
  };
  const appears = async (text: string) => {
    const since = performance.now();
    const shown = (window: Page) => window.getByText(text).first().waitFor();
    await Promise.all([page, second].map(shown));
    console.log(text, performance.now() - since);
    expect(performance.now() - since).toBeLessThan(1_000);
  };

  await open(`/projects/${project}/memory`, 'Decisions');
  await brimlet('decision', 'create', 'Use one database', '--context', 'a', '--decision', 'b');
  await appears('Use one database');
  await app.quit();
});
