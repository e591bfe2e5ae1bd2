import { expect, test } from 'vitest';
import { fakeAgents } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';

test('only an agent that is here becomes the one for new work, and nothing else is taken in its place', async () => {
  const agents = fakeAgents({ only: ['codex', 'opencode'] });
  const app = await launchApp({ path: [agents.bin] });
  const { page } = app;
  const { computer } = await app.signUp();
  const mainAgent = async () => (await computer('GET /quarn/agent-config')).mainAgent ?? null;
  await page.getByRole('button', { name: 'Skip for now' }).click();
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();

  await page.goto(new URL('/quarn/onboarding', page.url()).href);
  await page
    .getByRole('listitem', { name: 'Claude Code' })
    .getByRole('button', { name: 'Install here' })
    .click();
  await press('Continue');
  await press('Continue');
  await page.getByText(/Claude Code isn’t installed on this computer/).waitFor();
  expect(await page.getByRole('button', { name: 'Continue' }).isDisabled()).toBe(true);
  expect(await mainAgent()).toBeNull();

  for (let back = 0; back < 3; back++) await press('← Back');
  await page.getByRole('listitem', { name: 'Codex' }).getByRole('button', { name: 'Connect' }).click();
  await press('Continue');
  await page.evaluate(() => window.desktopApi?.bridgeLogout());
  await press('Continue');
  await page.getByText('Write the Brimlet session handshake').waitFor();
  await press('Continue');
  await press('Sign this computer in');
  await page.getByText('✓ Signed in to Brimlet.').waitFor();
  await expect.poll(mainAgent).toBe('codex');

  // One that needs a model is chosen together with it.
  await page.goto(new URL('/home', page.url()).href);
  const picker = page.getByRole('button', { name: /^Agent and model: / });
  await page.getByRole('button', { name: 'Agent and model: Codex' }).click();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /^OpenCode/ })
    .click();
  await page.keyboard.press('Escape');
  expect(await picker.getAttribute('aria-label')).toBe('Agent and model: Codex');

  // In a project the effort is chosen right after the model.
  await page.keyboard.press('Control+k');
  await page.getByRole('option', { name: /general/ }).click();
  await page.getByRole('button', { name: 'Who answers: Codex' }).click();
  const choices = page.getByRole('dialog', { name: 'Who answers' });
  await choices.getByRole('button', { name: /Astra/ }).click();
  await choices.getByRole('button', { name: 'High', exact: true }).click();
  await page.getByRole('button', { name: /^Who answers: Codex · .*Astra.* · high/i }).waitFor();

  // Connected, it has a model as well.
  await page.getByTitle('Choose which agent runs this work').click();
  await page.getByRole('menuitem', { name: /^OpenCode/ }).click();
  await press('Connect OpenCode to Brimlet');
  await page.getByText('Model: big-pickle').waitFor();
  await press('Done');

  // The backup that becomes the main agent keeps its own, also for somebody quicker than the list of models.
  const backupAgentConfig = { model: 'opencode/glm-5.3-flash-free' };
  const team = { mainAgent: 'codex', backupAgent: 'opencode', backupAgentConfig, roles: [] };
  await computer('PUT /quarn/agent-config', team);
  await page.reload();
  await page.getByTitle('Choose which agent runs this work').click();
  await page.getByRole('menuitem', { name: /^OpenCode/ }).click();
  await press('Connect OpenCode to Brimlet');
  await page.getByText(/^Model: glm-5\.3/i).waitFor();
  await press('Done');

  // Whoever can't read the team's settings knows of no agent, and asks none that costs money.
  app.cloud.faults.add({ method: 'GET', path: '*agent-config', status: 500 });
  await page.goto(new URL('/home', page.url()).href);
  await page.reload();
  await page.getByRole('button', { name: 'Agent and model: Choose an agent' }).waitFor();
  const field = page.getByRole('textbox', { name: 'Message' });
  await field.fill('Write a menu');
  await page.keyboard.press('Enter');
  await page.getByText(/Your team’s settings can’t be read right now/).waitFor();
  await expect.poll(() => field.textContent()).toBe('Write a menu');
  await app.quit();
  agents.remove();
});
