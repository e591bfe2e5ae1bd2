/*
 * Takes one task from a typed question to acceptance while codex is the one fake tool on the app's
 * path. The turns are laid out first, each with a `when` text, and the prompts the app sends pick
 * among them. The planning turn runs `brimlet` commands that file two subtasks, and their titles
 * are in turn what the last two turns wait for.
 */
import { expect, test } from 'vitest';
import { fakeAgents, run, say } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';

test('the team works on the one agent that is installed, though nobody chose it', async () => {
  const agents = fakeAgents({ only: ['codex'] });
  // A turn is played when its `when` occurs in the prompt, so this one fits the question typed
  // below, question mark and all. A prompt that fits no turn is answered with a plain "ok".
  agents.turn('codex', [say('We are open on Sundays.')], { when: 'When are we open' });
  const filed = [
    run('brimlet task subtask add "Write the hours" --role web'),
    run('brimlet task subtask add "Read them" --role qa'),
  ];
  agents.turn('codex', [...filed, say('Planned.')], { when: 'Plan the task' });
  agents.turn('codex', [say('They stand on the page.')], { when: 'Write the hours' });
  agents.turn('codex', [say('They are right.')], { when: 'Read them' });

  const app = await launchApp({ path: [agents.bin] });
  const { page } = app;
  const { project } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.keyboard.press('Control+k');
  await page.getByRole('option', { name: /general/ }).click();
  await page.getByRole('button', { name: 'Who answers: Codex' }).waitFor();
  await page.getByRole('textbox', { name: 'Message' }).fill('When are we open?');
  await page.keyboard.press('Enter');
  // The fake writes down its call before it plays a turn, so once the answer shows, the record
  // read below exists.
  await page.getByRole('log').getByText('We are open on Sundays.').waitFor();
  // The manager of a channel files work and changes no files.
  expect(agents.calls('codex').at(-1)?.args).toContain('default_permissions="look"');

  await page.goto(new URL(`/projects/${project}/boards`, page.url()).href);
  await page.getByRole('button', { name: 'New task' }).click();
  await page.getByRole('textbox', { name: 'What should change?' }).fill('Show the opening hours');
  await page.keyboard.press('Enter');
  await page.getByText('2 subtasks proposed. Nothing running.').waitFor();
  await page.getByRole('link', { name: 'Show the opening hours' }).first().click();
  await page.getByRole('region', { name: 'The plan' }).getByRole('button', { name: 'Approve' }).click();
  await page.getByRole('status').getByText('Ready to review').waitFor();
  // These are the words of the second subtask, so both have run by the time the task is accepted.
  await page.getByRole('log').getByText('They are right.').waitFor();
  await page.getByRole('button', { name: 'Accept', exact: true }).click();
  // It is found where it is counted, though no file came of it.
  await page.getByRole('link', { name: 'Home', exact: true }).click();
  const work = page.getByRole('region', { name: 'Work', exact: true });
  await work.getByRole('tab', { name: 'Handed over 1', selected: true }).waitFor();
  await work.getByRole('link', { name: /^Show the opening hours/ }).waitFor();
  await app.quit();
  agents.remove();
});
