import { mkdtempSync, writeFileSync } from 'node:fs';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import type { QuarnApi } from '@/common/channels/window-api';
import { fakeAgents, run, say, write } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';

declare const quarnApi: QuarnApi;

const CHART = `<svg xmlns="http://www.w3.org/2000/svg" width="480" height="270">
<rect width="480" height="270" fill="#eef2ff"/><rect x="60" y="120" width="80" height="110" fill="#6366f1"/>
<rect x="200" y="70" width="80" height="160" fill="#6366f1"/><rect x="340" y="40" width="80" height="190" fill="#6366f1"/></svg>`;

test('what an agent made shows in the conversation and opens from there', async () => {
  const agents = fakeAgents();
  // A record never names a file in a folder that the system empties, which is where test homes lie.
  const home = mkdtempSync(join(userInfo().homedir, 'brimlet-opening-'));
  const app = await launchApp({ path: [agents.bin], home });
  const { page, desktop } = app;
  const { project, computer } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.getByRole('button', { name: 'Open command center' }).waitFor();
  const task = await computer('POST /quarn/project-tasks', { projectId: project, title: 'Sales of May' });

  const diary = join(home, 'diary.txt');
  writeFileSync(diary, 'Dear diary');
  agents.turn('claude', [
    write('chart.svg', CHART),
    write('report.html', '<h1>Sales of May</h1><p>More than in April.</p>'),
    write('sales.csv', 'Week,Sales\n18,120\n19,160\n20,190\n'),
    run('echo echo hi > start && chmod +x start'),
    say(`The chart, the page and the table are there. [Try it](start), or read the [diary](${diary}).`),
  ]);
  const folder = await page.evaluate(
    async ({ project, conversation }) => {
      const { data } = await quarnApi.fetch({ path: 'app-folders/project', query: { projectId: project } });
      const { path } = data as { path: string };
      const body = { prompt: 'Show me the sales of May', projectId: project, cwd: path };
      await quarnApi.fetch({ path: `conversations/${conversation}/turn`, method: 'POST', body });
      return path;
    },
    { project, conversation: task.conversation_id as string },
  );
  await page.goto(new URL(`/projects/${project}/tasks?task=${task.id}`, page.url()).href);
  const opened = [
    { how: 'path', target: join(folder, 'report.html') },
    { how: 'folder', target: join(folder, 'sales.csv') },
  ];
  const log = page.getByRole('log');
  const chart = log.getByRole('img', { name: 'chart.svg' });
  await chart.waitFor();
  await app.screenshot('opening');

  /** Presses something in the conversation, and a choice of the dialog that asks where to open it. */
  const choose = async (thing: Locator, choice: string) => {
    await thing.click();
    await page.getByRole('dialog').getByRole('button', { name: choice }).click();
  };
  const file = (name: string) => log.getByRole('button', { name });
  await choose(file('report.html'), 'Open in desktop app');
  await choose(file('sales.csv'), 'Show in folder');
  await expect.poll(() => desktop.opened()).toEqual(opened);

  const shown = page.getByRole('dialog');
  await choose(file('sales.csv'), 'Preview in Brimlet');
  await shown.getByText('19,160').waitFor();
  await page.keyboard.press('Escape');
  await choose(log.getByRole('link', { name: 'diary' }), 'Preview in Brimlet');
  await shown.getByText(`Access denied: path "${diary}"`).waitFor();
  await app.screenshot('opening-denied');
  await page.keyboard.press('Escape');

  // Only the owner starts a program, in a box that no page can press.
  await choose(log.getByRole('link', { name: 'Try it' }), 'Open in desktop app');
  await desktop.answerDialog({ button: 'Cancel' });
  await page.getByText('start was not started.').waitFor();
  await app.screenshot('opening-program');
  expect(await desktop.opened()).toEqual(opened);
  await app.quit();
  agents.remove();
});
