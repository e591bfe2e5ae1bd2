import { expect, test } from 'vitest';
import { CARDS } from '@/stand-ins/cloud/demo/cards';
import { launchApp } from '@/test/launch-app';

test('cards of a cloud agent are answered by mouse and keyboard, and remembered', async () => {
  const app = await launchApp();
  const { page, cloud } = app;
  const { project: project_id, page: ask } = await app.signUp();
  const task = await ask('POST /v1/ai-agent-tasks', { project_id, task: 'Party', skip_agent_call: true });
  const at = `/v1/ai-agent-tasks/${task.id}`;
  const shown = new Map<string, string>();
  for (const [genui_type, genui_data] of Object.entries(CARDS)) {
    const metadata = { genui_type, genui_data };
    const step = await ask(`POST ${at}/steps`, { type: 'genui', status: 'in_progress', metadata });
    shown.set(genui_type, step.id);
  }
  const card = (type: string) => page.getByRole('region', { name: String(CARDS[type]!.title), exact: true });
  const open = () => page.goto(new URL(`/dashboard?taskId=${task.id}`, page.url()).href);
  // An answer shows before the cloud has it.
  const arrived = (answers: number) =>
    expect.poll(() => cloud.requests.list({ path: 'genui-action' }).length).toBe(answers);
  await open();

  const choice = card('choice');
  await choice.getByRole('radio').first().focus();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Tab');
  await page.keyboard.type('At the back door');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await choice.getByText('Selected').waitFor();
  await arrived(1);

  // The first try fails; what was filled in is still there.
  cloud.faults.add({
    method: 'POST',
    path: '*/genui-action',
    times: 1,
    status: 503,
    body: { message: 'Not now.' },
  });
  const form = card('form');
  await form.getByRole('textbox', { name: /Name/ }).fill('Summer party');
  await form.getByRole('textbox', { name: 'Door code' }).fill('4711-door');
  await form.getByRole('button', { name: 'Save' }).click();
  await page.getByText('Not now.').waitFor();
  await form.getByRole('button', { name: 'Save' }).click();
  await form.getByText('Submitted').waitFor();

  const key = card('secret_input');
  await key.getByRole('textbox').fill('m-secret-22');
  await key.getByRole('button', { name: 'Save Key' }).click();
  await key.getByText('saved to').waitFor();

  // Somebody answers in another window.
  const grid = { action_type: 'select', action_data: { selected_id: 'grid' } };
  await ask(`POST ${at}/steps/${shown.get('comparison')}/genui-action`, grid);
  await card('comparison').getByText('Selected').waitFor();
  await arrived(5);

  await open();
  await choice.getByText('Office').waitFor();
  await choice.getByText('Home').waitFor({ state: 'detached' });
  await form.getByText('Summer party').waitFor();
  await card('comparison').getByRole('img', { name: 'Chosen' }).waitFor();
  const kept = JSON.stringify([
    await ask(`GET ${at}/steps`),
    cloud.requests.list(),
    app.log,
    await page.content(),
  ]);
  expect(kept).toContain('At the back door');
  expect(['4711-door', 'm-secret-22'].filter((secret) => kept.includes(secret))).toEqual([]);
  // Whoever is led to the first field of a long form stays there.
  const survey = await ask('POST /v1/ai-agent-tasks', { project_id, task: 'Survey', skip_agent_call: true });
  const fields = Array.from({ length: 14 }, (_, index) => ({
    name: `f${index}`,
    label: `Field ${index}`,
    type: 'text',
    required: index === 0,
  }));
  fields.push({ name: 'day', label: 'Day', type: 'date', required: false });
  const metadata = { genui_type: 'form', genui_data: { title: 'Survey form', fields } };
  await ask(`POST /v1/ai-agent-tasks/${survey.id}/steps`, { type: 'genui', status: 'in_progress', metadata });
  await page.goto(new URL(`/dashboard?taskId=${survey.id}`, page.url()).href);
  const long = page.getByRole('region', { name: 'Survey form' });
  await long.getByRole('button', { name: 'Submit' }).click();
  const first = long.getByRole('textbox', { name: /Field 0/ });
  await expect.poll(() => first.evaluate((field) => field === document.activeElement)).toBe(true);
  await page.waitForTimeout(1_000);
  const log = await page.getByRole('log').boundingBox();
  expect((await first.boundingBox())!.y).toBeGreaterThan(log!.y);
  // Half a date reads as none: the agent would be told of no day.
  await first.fill('Yes');
  await long.getByLabel('Day').press('3');
  await long.getByRole('button', { name: 'Submit' }).click();
  await long.getByText('Fill it in completely, or clear it').waitFor();
  await app.quit();
});
