import { strToU8, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import type { CloudAnswer } from '@/stand-ins/cloud/sender';
import { signUpComputer } from '@/stand-ins/cloud/test-account';
import { fakeAgents, hang, run, say, write } from '@/test/fake-agents';
import { type DrivenApp, launchApp } from '@/test/launch-app';

const upload = async ({ cloud }: DrivenApp, token: string, file: File): Promise<CloudAnswer> => {
  const body = new FormData();
  body.set('file', file);
  const headers = { authorization: `Bearer ${token}` };
  return (await fetch(`${cloud.url}/storage/upload`, { method: 'POST', headers, body })).json();
};

test('a task of a cloud agent is found, read, answered and stopped on its page', async () => {
  const app = await launchApp();
  const { page } = app;
  // All that the window finds is there before it looks.
  const { project, computer, accessToken } = await signUpComputer(app.cloud.url, 'ada@example.com');
  const task = await computer('POST /v1/ai-agent-tasks', {
    project_id: project,
    task: 'Sort the invoices of July',
    is_primary: true,
    skip_agent_call: true,
  });
  const at = `/v1/ai-agent-tasks/${task.id}`;
  const step = (type: string, more: object) =>
    computer(`POST ${at}/steps`, { type, status: 'completed', ...more });
  await computer(`PUT ${at}`, { status: 'in_progress' });
  await step('bridge:listDirectory', { description: '~/Invoices' });
  await step('bridge:clickOnRef', { status: 'failed', errors: { message: 'The button was gone.' } });
  await step('ai-message', { name: 'Message', description: 'Two **invoices** are late.' });
  const csv = await upload(app, accessToken, new File(['name,days\nBob,12\n'], 'late.csv'));
  await computer(`POST ${at}/artifacts`, { name: 'late.csv', url: csv.url, type: 'sheet' });
  const words = '<document><body><p><r><t>Dear Bob</t></r></p></body></document>';
  const word = new File([zipSync({ 'word/document.xml': strToU8(words) })], 'reminder.docx');
  const { url } = await upload(app, accessToken, word);
  await computer(`POST ${at}/artifacts`, { name: 'reminder.docx', url, type: 'other' });
  const ask = { task_id: task.id, type: 'input', title: 'Which folder?', message: 'There are two.' };
  await computer('POST /v1/ai-requests', { ...ask, priority: 'urgent' });

  await app.signIn('ada@example.com');
  const notice = await app.window('/notification');
  await notice.getByText('AI Request: Which folder?').waitFor();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await app.desktop.answerDialog({ button: 'Open' });
  await page.getByRole('region', { name: 'Which folder?' }).waitFor();

  await page.getByRole('link', { name: 'Work', exact: true }).click();
  await page.waitForURL('**/home');
  await page.getByRole('complementary').getByRole('link', { name: 'Sort the invoices of July' }).waitFor();
  await page.keyboard.press('ControlOrMeta+j');
  await page.getByRole('dialog').getByText('Sort the invoices of July').click();
  await page.getByRole('heading', { name: 'Sort the invoices of July' }).waitFor();

  await page.getByRole('button', { name: 'Click On Ref' }).click();
  await page.getByText('The button was gone.').waitFor();
  await page.getByRole('button', { name: /late\.csv/ }).click();
  await page
    .getByRole('dialog', { name: 'Preview of late.csv' })
    .getByRole('cell', { name: 'Bob' })
    .waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: /reminder\.docx/ }).click();
  await page.getByRole('dialog', { name: 'Preview of reminder.docx' }).getByText('Dear Bob').waitFor();
  await page.keyboard.press('Escape');

  // A busy cloud takes nothing from the screen, and least of all what is just being typed.
  const question = page.getByRole('region', { name: 'Which folder?' });
  await question.getByRole('textbox').fill('The new one');
  const busy = app.cloud.faults.add({ method: 'GET', path: '/v1/ai-requests/task/*', status: 503 });
  const { n: before = 0 } = app.cloud.requests.list().at(-1) ?? {};
  const refused = () => app.cloud.requests.list({ after: before, path: `/v1/ai-requests/task/${task.id}` });
  await expect.poll(() => refused().length).toBeGreaterThan(1);
  expect(await question.getByRole('textbox').inputValue()).toBe('The new one');
  app.cloud.faults.remove(busy.id);
  await question.getByRole('textbox').focus();
  await page.keyboard.press('Enter');
  await question.getByRole('textbox').waitFor({ state: 'detached' });
  await question.getByText('The new one').waitFor();
  expect(await computer(`GET /v1/ai-requests/task/${task.id}`)).toMatchObject([{ status: 'responded' }]);

  await page.getByRole('button', { name: /stop/i }).click();
  await page.getByRole('log').getByText('Stopped', { exact: true }).waitFor();
  expect(await computer(`GET ${at}`)).toMatchObject({ status: 'cancelled' });

  await page.goto(new URL('/dashboard?taskId=gone', page.url()).href);
  await page.getByRole('heading', { name: 'There is no such task' }).waitFor();
  await app.quit();
});

test('a task is shown to be over together with its answer and all that it made', async () => {
  const app = await launchApp();
  const { page } = app;
  const { project, computer } = await signUpComputer(app.cloud.url, 'ada@example.com');
  const task = await computer('POST /v1/ai-agent-tasks', {
    project_id: project,
    task: 'Report',
    is_primary: true,
    skip_agent_call: true,
  });
  const at = `/v1/ai-agent-tasks/${task.id}`;
  await computer(`PUT ${at}`, { status: 'in_progress' });
  const step = await computer(`POST ${at}/steps`, { type: 'tool-call', name: 'Look', status: 'in_progress' });
  await app.signIn('ada@example.com');
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.getByRole('complementary').getByRole('link', { name: 'Report' }).click();
  await page.getByText('In Progress').waitFor();

  app.cloud.faults.add({ method: 'GET', path: `${at}*`, delayMs: 1_200 });
  const isOver = page.getByText('Completed', { exact: true }).waitFor();
  await computer(`PUT ${at}/steps/${step.id}`, { status: 'completed' });
  await computer(`POST ${at}/steps`, {
    type: 'ai-message',
    description: 'Both are done.',
    status: 'completed',
  });
  for (const folder of ['a', 'b']) {
    const url = `file://${app.home}/${folder}/report.html`;
    await computer(`POST ${at}/artifacts`, {
      name: 'report.html',
      url,
      type: 'document',
      file_hosted_type: 'local',
    });
  }
  await computer(`PUT ${at}`, { status: 'completed' });
  await isOver;
  expect(await page.getByText('Both are done.').isVisible()).toBe(true);
  expect(await page.getByRole('log').getByText('report.html', { exact: true }).count()).toBe(2);
  await app.quit();
});

test('more is asked for in the thread of an AI task, and an agent of this computer does it', async () => {
  const agents = fakeAgents();
  const app = await launchApp({ path: [agents.bin] });
  const { page } = app;
  const { project, computer } = await signUpComputer(app.cloud.url, 'ada@example.com');
  const task = await computer('POST /v1/ai-agent-tasks', {
    project_id: project,
    task: 'Sort the invoices',
    is_primary: true,
    skip_agent_call: true,
  });
  await computer(`PUT /v1/ai-agent-tasks/${task.id}`, { status: 'completed' });
  const ask = run('brimlet ask "Send them, too?" --type confirmation && echo Yes > sent.txt');
  const signer = run('brimlet ask "Who signs them?" --type input');
  const list = run('brimlet doc create "Who is late" --markdown "Bob"');
  const letters = [write('letter.md', 'Dear Bob'), list, signer, ask, say('Both letters are **written**.')];
  agents.turn('claude', letters, { when: 'late' });
  agents.turn('claude', [say('I begin.'), hang()], { when: 'slowly' });
  const block = (tag: string, body: object) => `\`\`\`brimlet-${tag}\n${JSON.stringify(body)}\n\`\`\``;
  const reply = [
    'The **shop** needs you.',
    block('card', { kind: 'result', title: 'Half of the shop', verdict: 'partial' }),
    block('ask', { kind: 'create_app', title: 'Add the shop', appType: 'web', appName: 'Shop' }),
    block('ask', { kind: 'choice', title: 'Which colour?', choices: ['Red', 'Blue'] }),
    block('ask', { kind: 'secret', key: 'PAY_KEY', why: 'To take payments.' }),
    'NEXT: Open it\nNEXT: Print the prices',
  ].join('\n\n');
  agents.turn('claude', [say(reply)], { when: 'Sell it' });
  agents.turn('claude', [say('I go on.')], { when: 'is there now' });
  agents.turn('claude', [say('All is set.\n\nNEXT: Print the prices')], { when: 'PAY_KEY is set' });
  agents.turn('claude', [say('Printed.')], { when: 'Print the prices' });

  await app.signIn('ada@example.com');
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.getByRole('complementary').getByRole('link', { name: 'Sort the invoices' }).click();
  const more = page.getByRole('form', { name: 'Follow-up' }).getByRole('textbox');
  await more.fill('Write to those who are late');
  await page.getByRole('button', { name: /Agent and model: Claude Code/ }).waitFor();
  await more.press('Enter');
  const library = page.getByRole('link', { name: 'Library' });
  await library.focus();
  // What is written below answers the agent that waits for it.
  await page.getByText('Enter answers it').waitFor();
  // Whoever was busy elsewhere stays there, and whoever comes to answer can begin to.
  await library.and(page.locator(':focus')).press('Enter');
  await page.getByRole('heading', { name: 'Library' }).waitFor();
  await page.getByRole('button', { name: 'Open command center' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Answer' }).first().click();
  await more.and(page.locator(':focus')).waitFor();
  const signature = { name: 'signature.txt', mimeType: 'text/plain', buffer: Buffer.from('Grace') };
  await page.getByLabel('Attach files').setInputFiles(signature);
  // Until it is uploaded, a wheel turns in its place, and nothing can be sent.
  await page.getByTitle('signature.txt').locator('.lucide-file-text').waitFor();
  await more.fill('Grace signs');
  await more.press('Enter');
  await page
    .getByRole('log')
    .getByText(/Grace signs.*signature/s)
    .waitFor();
  const question = page.getByRole('region', { name: 'Send them, too?' });
  await question.waitFor();
  await page.getByRole('button', { name: 'Open command center' }).click();
  await app.screenshot('cloud-asked');
  await page.getByRole('button', { name: 'Not now' }).click();
  await question.waitFor({ state: 'detached' });
  await page.keyboard.press('Escape');
  await page.getByText('Both letters are written.').waitFor();
  await page.getByText('Not confirmed').waitFor();
  await page.getByRole('log').getByText('letter.md', { exact: true }).waitFor();

  const log = page.getByRole('log');
  await log.getByRole('link', { name: 'Open in Docs' }).click();
  await page.getByRole('textbox', { name: 'Text' }).getByText('Bob').waitFor();
  await app.back();
  await more.fill('Sell it');
  await more.press('Enter');
  await log.getByText('Which colour?').waitFor();
  await app.screenshot('cloud-reply');
  // It takes an answer once its agent has finished.
  const appName = log.getByRole('textbox', { name: 'Name of the app' });
  await expect.poll(() => appName.isEnabled()).toBe(true);
  await appName.press('Enter');
  await log.getByText('I go on.').waitFor();
  await log.getByRole('radio', { name: 'Red' }).click();
  await log.getByRole('button', { name: 'Next' }).click();
  await log.getByRole('textbox', { name: 'PAY_KEY' }).fill('sk_test');
  await app.screenshot('cloud-key');
  await log.getByRole('button', { name: 'Send answer' }).click();
  await log.getByText('All is set.').waitFor();
  await log.getByRole('button', { name: 'Print the prices' }).last().click();
  await page.getByRole('button', { name: 'Send it' }).click();
  await log.getByText('Printed.').waitFor();
  expect(await log.innerText()).not.toMatch(/```|"kind"|sk_test|NEXT:/);
  expect(agents.calls('claude').some(({ prompt }) => prompt.includes('sk_test'))).toBe(false);
  await app.screenshot('cloud-answered');

  // What is asked stands in the thread before that could be read again.
  const unread = app.cloud.faults.add({ method: 'GET', path: '*/history', status: 500 });
  await more.fill('Now slowly');
  await more.press('Enter');
  await log.getByText('Now slowly').waitFor();
  app.cloud.faults.remove(unread.id);
  await page.getByText('I begin.').waitFor();
  await app.screenshot('cloud-followed');
  await page.getByRole('form', { name: 'Follow-up' }).getByRole('button', { name: /stop/i }).click();
  await page.getByRole('log').getByText('Stopped', { exact: true }).waitFor();
  await app.quit();
  agents.remove();
});
