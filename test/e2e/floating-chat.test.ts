import { expect, test, vi } from 'vitest';
import { fakeAgents, say } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';
import { startModelServer } from '@/test/model-server/index.mjs';

test('a small window hands over one task, answers for it, asks for more and stops it', async () => {
  const model = await startModelServer();
  // Set before the launch, so the app starts with them. They change the environment of the whole
  // test process, hence the reset at the end.
  vi.stubEnv('OPENROUTER_API_KEY', 'key');
  vi.stubEnv('OPENROUTER_BASE_URL', `${model.url}/v1`);
  const agents = fakeAgents();
  agents.turn('claude', [say('The page is **there**.')], { when: 'Build a page' });
  const app = await launchApp({ path: [agents.bin] });
  const { page, cloud } = app;
  const { project, computer } = await app.signUp();
  await computer('POST /quarn/apps', { projectId: project, type: 'web', name: 'Shop' });
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await app.resize(440, 528);
  const open = () => page.goto(new URL('/floating-chat', page.url()).href);
  const field = page.getByRole('textbox', { name: 'Message' });
  const send = page.getByRole('form').getByRole('button', { name: 'Submit' });

  await open();
  await page.getByRole('button', { name: /Agent and model: Claude Code/ }).click();
  await page.getByRole('button', { name: 'Kimi K2.5' }).click();
  const colours = { name: 'colours.txt', mimeType: 'text/plain', buffer: Buffer.from('red') };
  await page.getByLabel('Attach files').setInputFiles(colours);
  await page.getByRole('textbox', { name: 'What are these files for?' }).fill('What to sort by');
  await page.keyboard.press('Enter');
  await page.getByText('colours.txt uploaded successfully').waitFor();

  await page.getByRole('button', { name: 'Add context' }).click();
  await page.getByRole('button', { name: 'Select Folder' }).click();
  // The folder is chosen in a dialog of the desktop and not of the page, so it is answered from
  // outside, after the click that opens it.
  await app.desktop.answerDialog({ paths: [app.home] });
  await page.getByRole('list', { name: 'Context' }).waitFor();

  const refused = { status: 503, body: { message: 'Not now.' } };
  // Refuses one attempt only. The second press on the button comes without filling the field
  // again, so the text must have outlived the refusal.
  cloud.faults.add({ method: 'POST', path: '/v1/ai-agent-tasks', times: 1, ...refused });
  await field.fill(
    'Sort my socks\n@model call ask_user {"question":"Also the old ones?"}\n@model say Sorted.',
  );
  await send.click();
  await page.getByText('Not now.').waitFor();
  await send.click();

  const question = page.getByRole('region', { name: 'A question for you' });
  await question.getByRole('textbox').fill('All of them');
  await question.getByRole('button', { name: 'Submit' }).click();
  await page.getByText('Sorted.', { exact: true }).waitFor();
  const [task] = await computer(`GET /v1/ai-agent-tasks/project/${project}`);
  // A list is compared with its length, so exactly one file may be there, even though the task was
  // sent twice.
  expect(task).toMatchObject({ category: 'computer', files: [{ description: 'What to sort by' }] });
  expect(task.task).toContain('</target_folder>\n</system_context>\nSort my socks');

  // Leaves a question open, so the stop comes while the task is waiting for its owner.
  await field.fill('And the shirts\n@model call ask_user {"question":"By size?"}');
  await send.click();
  await page.getByText('By size?', { exact: true }).waitFor();
  await page.getByRole('button', { name: 'Stop' }).click();
  await page.getByText('Task cancelled').waitFor();
  await app.screenshot('floating-chat');

  await open();
  // Opened anew, the window is back at Claude Code; the model picked for the earlier task isn't
  // kept.
  await page.getByRole('button', { name: /Agent and model: Claude Code/ }).waitFor();
  await field.fill('Build a page');
  await send.click();
  await page.getByRole('button', { name: 'Watch it run' }).last().click();
  // The scripted answer has asterisks around the last word. Finding the sentence without them
  // shows that the formatting was applied.
  await page.getByText('The page is there.').waitFor();
  await app.quit();
  agents.remove();
  model.stop();
  vi.unstubAllEnvs();
});
