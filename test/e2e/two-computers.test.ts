/*
 * Runs two apps on one account, a laptop ("here") and a desktop ("there"), and checks that work on
 * one can be followed and steered from the other. Each has its own fake agent, and the two often
 * give different answers to the same prompt, so the text on the pages tells which computer did the
 * work. Steps act on one page and then wait on both. A workflow that is due every five seconds
 * runs beside all of this, and its runs are counted near the end.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { fakeAgents, pause, run, say, write } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';

test('work that was begun on one computer is seen, stopped, answered and gone on with on the other', async () => {
  const there = fakeAgents({ only: ['claude'] });
  const here = fakeAgents({ only: ['claude'] });
  const laptop = await launchApp({ path: [here.bin] });
  const { computer, page: cloud, project } = await laptop.signUp();
  await laptop.page.getByRole('button', { name: 'Skip for now' }).click();
  const field = (page: Page) => page.getByRole('textbox', { name: 'Message' }).first();
  const ask = async (page: Page, text: string) => {
    await field(page).fill(text);
    await field(page).press('Enter');
  };

  // It is due on both while all else goes on.
  const report = await cloud('POST /workflow', { project_id: project, name: 'Report' });
  // The cron line has six fields, the first for seconds: it is due at 0, 5, 10 and so on of each
  // minute, often enough to come up many times during the test.
  const configuration = { schedule: { cron: '*/5 * * * * *' } };
  await cloud(`POST /workflow/${report.id}/triggers`, { type: 'schedule', enabled: true, configuration });
  await cloud(`POST /workflow/${report.id}/activate`);

  // Another computer of the same name comes up in the middle of it, which ends nothing here.
  here.turn('claude', [say('Sorting them.'), pause(), write('late.txt', 'x')], { when: 'Sort my photos' });
  there.turn('claude', [say('Sorted by month.')], { when: 'By month' });
  await ask(laptop.page, 'Sort my photos');
  await laptop.page.getByText('Sorting them.').first().waitFor();
  const desktop = await launchApp({ path: [there.bin], beside: laptop });
  await desktop.signIn('ada@example.com');
  const pages = [laptop.page, desktop.page] as const;
  // Opens the same path on both, each resolved against the address its own page has now.
  const open = (path: string) => Promise.all(pages.map((page) => page.goto(new URL(path, page.url()).href)));

  const task = new URL(laptop.page.url());
  await desktop.page.goto(new URL(task.pathname + task.search, desktop.page.url()).href);
  await desktop.page.getByText('An agent is at work here, on another computer.').waitFor();
  await desktop.page.getByRole('button', { name: 'Stop' }).click();
  await desktop.page.getByText('Stopping…').waitFor();
  for (const page of pages) await page.getByText('Stopped', { exact: true }).first().waitFor();
  // The folder the stopped agent worked in, taken from the call that was given a prompt. It is
  // needed for the check on late.txt.
  const { cwd } = here.calls('claude').find(({ input }) => input)!;
  // Releases the pause in the first turn. Had Stop not reached that agent, it would now go on and
  // write late.txt.
  here.goOn();
  await ask(desktop.page, 'By month');
  for (const page of pages) await page.getByText('Sorted by month.').first().waitFor();
  // Checked only after the next answer has reached both pages, which gives a turn that was still
  // alive time to write.
  expect(existsSync(join(cwd, 'late.txt'))).toBe(false);

  // In the talk about an app, what is written there waits for the agent here, whose question is answered here.
  const app = await computer('POST /quarn/apps', { projectId: project, type: 'web', name: 'Bakery' });
  here.turn('claude', [run('brimlet ask "Which colour?" --type input'), say('It is blue.')], {
    when: 'Paint the shop',
  });
  there.turn('claude', [say('The door is green.')], { when: 'And the door' });
  await open(`/quarn/studio?project=${project}&webApp=${app.id}`);
  await ask(laptop.page, 'Paint the shop');
  await desktop.page.getByText('Give it on the computer where it was asked.').waitFor();
  // The agent on the laptop is still waiting for its colour, so this message has to queue. Only
  // the desktop's agent has an answer for it, which shows that it is worked on where it was
  // written.
  await ask(desktop.page, 'And the door');
  await desktop.page.getByText('Sent when the agent is done').waitFor();
  await laptop.page.getByText('Enter answers it').waitFor();
  await ask(laptop.page, 'Blue');
  for (const page of pages) {
    await page.getByText('It is blue.').first().waitFor();
    await page.getByText('The door is green.').first().waitFor();
  }

  // A plan: approved here, a step of it stopped there, and done there.
  const plan = await computer('POST /quarn/project-tasks', { title: 'Cake shop' });
  await computer('POST /quarn/project-tasks', { title: 'Draw it', role: 'web', parentTaskId: plan.id });
  // The sleep is far longer than the test waits, so the step can't finish here and has to be ended
  // by Stop.
  here.turn('claude', [say('Drawing.'), run('sleep 300')], { when: 'Draw it' });
  there.turn('claude', [say('Drawn there.')], { when: 'Draw it' });
  await open(`/projects/${project}/tasks?task=${plan.id}`);
  await laptop.page.getByRole('button', { name: 'Approve', exact: true }).click();
  await desktop.page.getByText('Drawing.').first().waitFor();
  await desktop.page.getByRole('button', { name: 'Stop "Draw it"' }).click();
  await desktop.page.getByText('Stopping…').waitFor();
  for (const page of pages) await page.getByText('Stopped at “Draw it”').waitFor();
  // Resume is pressed on the desktop, so the step now runs there. "Drawn there." can come only
  // from that computer's agent.
  await desktop.page.getByRole('button', { name: 'Resume' }).click();
  for (const page of pages) await page.getByText('Drawn there.').first().waitFor();

  // Asked on both at once in a channel: each gets its answer.
  const [channel] = await computer('GET /quarn/project-channels');
  here.turn('claude', [run('sleep 1'), say('Hello from here.')], { when: 'Greet me' });
  there.turn('claude', [run('sleep 1'), say('Hello from there.')], { when: 'Greet me' });
  await open(`/projects/${project}/channel/${channel.id}`);
  // Both fields are filled before either is sent, so that the two Enter keys fall together. The
  // one-second sleeps make the answers overlap as well.
  for (const page of pages) await field(page).fill('Greet me');
  await Promise.all(pages.map((page) => field(page).press('Enter')));
  for (const page of pages) {
    await page.getByText('Hello from here.').first().waitFor();
    await page.getByText('Hello from there.').first().waitFor();
  }
  const reports = await cloud(`GET /workflow/${report.id}/executions`);
  const times = reports.map(({ input }: { input: { due: string } }) => input.due);
  // An empty list would pass the next check without proving anything, so at least one run must be
  // there.
  expect(times).not.toEqual([]);
  // A due time may stand in the list only once. If both computers had run the one of 10:00:05, it
  // would be there twice, the set would keep one, and the lists would differ.
  expect(times).toEqual([...new Set(times)]);

  // A decision that was recorded here has its file there, too, as soon as it is asked for.
  await laptop.page.goto(new URL(`/projects/${project}/memory`, laptop.page.url()).href);
  await laptop.page.getByRole('button', { name: 'Record' }).click();
  const form = laptop.page.getByRole('form', { name: 'Record a decision' });
  for (const name of ['Title', /^Context/, /^Decision/])
    await form.getByRole('textbox', { name }).fill('Closed on Mondays');
  await form.getByRole('button', { name: 'Record' }).click();
  // The decision has to be stored before the desktop opens its page, so the test waits for it here
  // first.
  await laptop.page.getByRole('button', { name: 'Closed on Mondays', exact: true }).waitFor();
  await desktop.page.goto(new URL(`/projects/${project}/memory`, desktop.page.url()).href);
  await desktop.page.getByRole('button', { name: 'Closed on Mondays', exact: true }).click();
  await desktop.page.getByTitle('Reveal in Finder').click();
  // The file is opened some time after the click, so the list of opened things is polled for its
  // last entry.
  await expect.poll(async () => (await desktop.desktop.opened()).at(-1)?.target).toContain('decisions');
  await desktop.quit();
  await laptop.quit();
  here.remove();
  there.remove();
});
