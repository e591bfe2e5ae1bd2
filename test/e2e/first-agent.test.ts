/*
 * Follows people who start without a working agent until one answers, or until the app tells them
 * that none can. Fake command line tools stand on the app's path, and their scripted login writes
 * a credentials file into the home folder, which moves the app from signed out to signed in. The
 * first test goes through the onboarding page and on to a team with its own prompt, skill and
 * subagent, then checks what the agent was really given. The second connects agents from the home
 * page, and the third has no agent prepared.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { QUESTIONNAIRE } from '@/src/components/onboarding/questionnaire-steps';
import { fakeAgents, run, say } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';

test('a new person is led to a first agent, signs in to it, and sets up what it is told and given', async () => {
  // Claude Code is left out on purpose: the onboarding list has to show it as not installed.
  const agents = fakeAgents({ only: ['codex', 'npm', 'npx'] });
  // The reset time is in seconds, so the milliseconds are divided first: 5,400 seconds from now is
  // an hour and a half ahead. 80 percent used is what the page later shows as "20% left".
  const primary = { usedPercent: 80, windowDurationMins: 300, resetsAt: Date.now() / 1000 + 5_400 };
  agents.answers('codex', {
    'login status': { stdout: 'Not logged in', exitCode: 1 },
    'app-server': {
      rpc: {
        initialize: { result: {} },
        'account/rateLimits/read': {
          result: { rateLimits: { limitId: 'codex', primary, planType: 'plus' } },
        },
      },
    },
  });
  const signIn = `mkdir -p ~/.codex && echo '{"OPENAI_API_KEY":"k"}' > ~/.codex/auth.json`;
  // Picked by what the prompt contains, so the login and the later message each get their own
  // turn, whichever comes first.
  agents.turn('codex', [run(signIn), say('Successfully logged in')], { when: 'login' });
  agents.turn('codex', [say('The door is blue.')], { when: 'Paint the door' });

  const app = await launchApp({ path: [agents.bin], env: { CODEX_API_KEY: '' } });
  const { page } = app;
  // Works by keyboard, and waits until the button is enabled, so a step can't be taken while the
  // form still refuses it. A pattern may be given where the full name varies.
  const press = (name: string | RegExp) =>
    page.getByRole('button', { name, exact: true, disabled: false }).first().press('Enter');
  const skill = join(app.home, '.claude/skills/colours');
  // Put into the app's own home folder before the team page is opened, which offers it there by
  // the name in its header.
  mkdirSync(skill, { recursive: true });
  writeFileSync(join(skill, 'SKILL.md'), '---\nname: colours\ndescription: Which colours go together\n---\n');

  await app.signUp();
  // Goes by the app's own list of questions, so another one is covered without a change here, as
  // long as it offers buttons that can be pressed. Each round waits for the dialog named after its
  // question, which keeps the answers in order.
  for (const { question } of QUESTIONNAIRE) {
    const dialog = page.getByRole('dialog', { name: question });
    await dialog.locator('button[aria-pressed]').first().press('Enter');
  }
  await press('Save answers');

  // Nothing here can work yet.
  await page.getByRole('dialog', { name: 'Connect an agent' }).waitFor();
  await page.keyboard.press('Escape');
  await page.goto(new URL('/quarn/onboarding', page.url()).href);
  await page.getByRole('listitem', { name: 'Claude Code' }).getByText('Not installed').waitFor();
  await page.getByRole('listitem', { name: 'Codex' }).getByRole('button', { name: 'Connect' }).press('Enter');
  // The first check comes before the login and has to stay undecided; the same button succeeds
  // after it.
  await press('Check authentication');
  await page.getByText("Couldn't confirm automatically").waitFor();
  await press(/^Run login/);
  await page.getByText('Successfully logged in').first().waitFor();
  await press('Check authentication');
  await page.getByText('✓ Codex responds — looks authenticated').waitFor();
  // Out of the terminal, which keeps Tab and Escape for itself, and on.
  await page.getByRole('textbox', { name: 'Terminal input' }).focus();
  for (const key of ['Escape', 'Control+Backquote', 'Tab', 'Enter']) await page.keyboard.press(key);
  await page.getByRole('combobox', { name: 'Model' }).press('Enter');
  await page.getByRole('option', { name: /Astra/ }).press('Enter');
  await press('Continue');
  await page.getByText('Write the Brimlet session handshake').waitFor();
  await press('Continue');
  await page.getByText('✓ Signed in to Brimlet.').waitFor();
  await press('Finish');
  // The remainder of the 80 percent that the scripted rate limits report as used.
  await page.getByText('20% left').waitFor();

  await page.getByRole('link', { name: 'Your agents' }).press('Enter');
  await page.getByRole('heading', { name: 'Main agent' }).waitFor();
  await page.getByRole('textbox', { name: 'System prompt' }).fill('Speak like a painter.');
  await press('Add playwright');
  await press('Add a skill');
  await page.getByRole('checkbox', { name: 'colours' }).press('Space');
  await press('Add 1');
  await press('Add subagent');
  await page.getByRole('textbox', { name: 'Name', exact: true }).first().fill('Translator');
  await press('Done');
  // Nothing above has been confirmed as stored until this is pressed and the count of one subagent
  // is shown. The message below is sent after that, so its prompt can carry the changes.
  await press('Save team');
  await page.getByText('Saved. Teaching file updated (1 subagent).').waitFor();

  await page.keyboard.press('Control+k');
  await page.getByRole('option', { name: /general/ }).click();
  await page.getByRole('textbox', { name: 'Message' }).fill('Paint the door');
  await page.keyboard.press('Enter');
  await page.getByRole('log').getByText('The door is blue.').waitFor();
  // The login is among the recorded calls too, so the right one is found by its text. If there is
  // none, the next line fails.
  const call = agents.calls('codex').find(({ prompt }) => prompt.includes('Paint the door'))!;
  expect(call.prompt).toContain('Speak like a painter.');
  expect(call.prompt).toContain('Which colours go together');
  // The model and the added tool server may come in either order among the arguments, but both
  // have to be there.
  expect(call.args.join(' ')).toMatch(/gpt-6\.3-astra.*@playwright\/mcp|@playwright\/mcp.*gpt-6\.3-astra/);
  await app.quit();
  agents.remove();
});

// Sends a message before any agent can take it, and then connects one from the home page. The file
// written by the login is deleted halfway, so the same sign-in is done twice: first it sets the
// default agent, later it serves a single message.
test('whoever asked for something before there was an agent sets one up on the home page, and signs in again there', async () => {
  const agents = fakeAgents({ only: ['codex', 'claude', 'npx'] });
  // Makes the tool present but unable to start, which the page has to tell apart from a tool that
  // isn't there.
  agents.answers('claude', { '--version': { stderr: 'Error: native binary not installed', exitCode: 1 } });
  const signIn = `mkdir -p ~/.codex && echo '{"OPENAI_API_KEY":"k"}' > ~/.codex/auth.json`;
  agents.turn('codex', [run(signIn), say('Successfully logged in')], { when: 'login' });
  const app = await launchApp({ path: [agents.bin], env: { CODEX_API_KEY: '' } });
  const { page } = app;
  await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.getByRole('textbox', { name: 'Message' }).fill('Paint the door');
  await page.keyboard.press('Enter');
  await page.getByText('No cloud model is set up').waitFor();

  await page.getByRole('link', { name: 'Work', exact: true }).click();
  // That one was installed, too, and not as it should be.
  await page.getByRole('button', { name: 'Set up: Claude Code' }).click();
  // The version call fails in the same way each time, so checking again must end in the
  // explanation and not in a connection.
  await page.getByRole('button', { name: 'Re-check' }).click();
  await page.getByText("Claude Code is installed but wouldn't start").waitFor();
  await page.getByRole('button', { name: 'Close' }).click();

  await page.getByRole('button', { name: 'Sign in: Codex' }).click();
  await page.getByRole('button', { name: 'Run codex login' }).click();
  await page.getByText('Successfully logged in').first().waitFor();
  await page.getByRole('button', { name: "I've signed in — connect" }).click();
  await page.getByText('Codex is now your default agent').waitFor();
  await page.getByRole('button', { name: 'Done' }).click();
  // The offer has to go once the login is done; otherwise its return further down would prove
  // nothing.
  await page.getByRole('button', { name: 'Sign in: Codex' }).waitFor({ state: 'detached' });

  // Signs out behind the app's back. The detection is then asked for explicitly, and the offer to
  // sign in has to come back.
  rmSync(join(app.home, '.codex/auth.json'));
  await page.evaluate(() => window.quarnApi?.detectAgents());
  await page.getByRole('button', { name: 'Sign in: Codex' }).waitFor();

  // Signed in to again for one message, it changes nothing for others.
  await page.getByRole('button', { name: /^Agent and model: / }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Codex Connect' }).click();
  await page.getByRole('button', { name: 'Run codex login' }).click();
  await page.getByText('Successfully logged in').first().waitFor();
  await page.getByRole('button', { name: "I've signed in — connect" }).click();
  await page.getByText('Your default agent is unchanged').waitFor();
  await page.getByRole('button', { name: 'Done' }).click();
  // The message field now names Codex, although the dialog has just said that the default agent is
  // unchanged.
  await page.getByRole('button', { name: 'Agent and model: Codex' }).waitFor();
  await app.quit();
  agents.remove();
});

test('a task that nobody can plan yet says so, and leaves the message field to its owner', async () => {
  const app = await launchApp();
  const { page } = app;
  await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.getByRole('link', { name: /^New work/ }).click();
  await page.getByRole('link', { name: 'Board' }).click();
  await page.getByRole('button', { name: 'New task' }).click();
  await page.getByRole('textbox', { name: 'What should change?' }).fill('Paint the door');
  await page.getByRole('button', { name: 'Create task' }).click();
  await page.getByRole('link', { name: 'Paint the door' }).click();
  await page.getByRole('button', { name: 'Ask the manager to plan this' }).click();
  await page.getByText('The manager couldn’t be asked for a plan.').waitFor();
  // Read once the failure is on screen, because this takes the text as it is at that moment.
  // Anything left of the request to the manager would show up here as a draft.
  expect(await page.getByRole('textbox', { name: 'Message' }).textContent()).toBe('');
  await app.quit();
});
