/*
 * Checks that a request whose agent process fails can be repeated in place, first on a task and
 * then in a channel. Each half scripts a failing run followed by a good one, sends a request,
 * waits for the button that offers another try, and presses it. The recorded calls and the number
 * of posted messages then show that the same request went out again without being posted twice.
 */
import { expect, test } from 'vitest';
import { fakeAgents, say, stderr } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';

test('a request that its agent could not take is tried again where it stands', async () => {
  const agents = fakeAgents({ only: ['claude'] });
  // These two are used up in order: the first run ends with exit code 1, the second answers.
  // Swapped, there would be no failure to try again.
  agents.script('claude', [stderr('Not logged in · Please run /login')], { exitCode: 1 });
  agents.turn('claude', [say('Which days are you open?')]);
  const app = await launchApp({ path: [agents.bin] });
  const { page } = app;
  const { project } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.goto(new URL(`/projects/${project}/boards`, page.url()).href);
  await page.getByRole('button', { name: 'New task' }).click();
  await page.getByRole('textbox', { name: 'What should change?' }).fill('Show the opening hours');
  await page.keyboard.press('Enter');
  await page.getByRole('link', { name: 'Show the opening hours' }).first().click();

  await page.getByRole('log').getByRole('button', { name: 'Copy command' }).waitFor();
  await page.getByRole('button', { name: 'Try again' }).waitFor();
  await page.getByRole('button', { name: 'Try again' }).click();
  await page.getByRole('log').getByText('Which days are you open?').waitFor();
  await page.getByRole('button', { name: 'Try again' }).waitFor({ state: 'detached' });
  // Calls without input add nothing to the list, so index 1 is the second prompt that was really
  // handed over, the one from the repeated try.
  const prompts = agents.calls('claude').flatMap(({ input }) => input || []);
  expect(prompts[1]).toContain('Show the opening hours');

  // The same in a channel, where nothing is posted twice.
  agents.script('claude', [stderr('Credit balance is too low')], { exitCode: 1, when: 'Paint the door' });
  agents.turn('claude', [say('The door is blue.')], { when: 'Paint the door' });
  await page.keyboard.press('Control+k');
  await page.getByRole('option', { name: /general/ }).click();
  // The task has the same field, and stays until the channel is there.
  await page.getByRole('heading', { name: 'general' }).waitFor();
  await page.getByRole('textbox', { name: 'Message' }).fill('Paint the door');
  await page.keyboard.press('Enter');
  await page
    .getByRole('log')
    .getByText(/Claude Code hit its rate limit/)
    .waitFor();
  await page.getByRole('button', { name: 'Try again' }).click();
  await page.getByRole('log').getByText('The door is blue.').waitFor();
  // Counted after the answer has arrived, when a second copy of the message would already be
  // there. The exact match leaves out longer texts that contain the words.
  expect(await page.getByRole('log').getByText('Paint the door', { exact: true }).count()).toBe(1);
  await app.quit();
  agents.remove();
});
