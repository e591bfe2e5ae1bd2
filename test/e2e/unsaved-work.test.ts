/*
 * Checks when the app holds somebody back for unsaved work and when it lets them go. The question
 * is a native dialog, so it is read through the desktop driver and answered with "Cancel", which
 * keeps the app open for the next step. Each part leaves something unfinished, reads the question,
 * and then saves it or takes it back, as a leftover would hold back the parts after it. The app is
 * started a second time halfway, on the same home folder.
 */
import { expect, test } from 'vitest';
import { type DrivenApp, launchApp } from '@/test/launch-app';

/** Quits, and gives the question that holds the app back; it is answered with "Cancel". */
async function heldBack(app: DrivenApp): Promise<string | undefined> {
  // Answered dialogs stay in the list, so a new one is known by the count going up by one. Without
  // the count, the last message could be that of an earlier question.
  const before = (await app.desktop.dialogs()).length;
  await app.desktop.quit();
  await expect.poll(async () => (await app.desktop.dialogs()).length).toBe(before + 1);
  await app.desktop.answerDialog({ button: 'Cancel' });
  return (await app.desktop.dialogs()).at(-1)?.message;
}

test('whoever leaves is asked about what isn’t saved, and only about that', async () => {
  let app = await launchApp();
  const account = await app.signUp();
  // `app` is replaced further down. The helper reads it at each call and so finds the page of the
  // app that is running.
  const button = (name: string) => app.page.getByRole('button', { name, exact: true });
  await button('Skip for now').click();

  // Meanwhile somebody else renames the project.
  await app.page.goto(new URL('/settings/project', app.page.url()).href);
  await app.page.getByLabel('Description').fill('Bread for everybody');
  await account.page(`PATCH /projects/${account.project}`, { name: 'Bakery' });
  await app.page.getByRole('link', { name: 'General', exact: true }).click();
  // The settings page was left by a link, yet its draft still counts as unsaved.
  expect(await heldBack(app)).toBe('Something you entered isn’t saved.');
  await app.page.getByRole('link', { name: 'Project', exact: true }).click();
  await button('Save').click();
  await app.page.getByText('Project saved').waitFor();
  // Saving the old form must not bring back the old name: the other person's "Bakery" and the
  // description typed here both stand.
  expect(await account.page(`GET /projects/${account.project}`)).toMatchObject({
    name: 'Bakery',
    description: 'Bread for everybody',
  });

  // A workflow saves itself first.
  const { id } = await account.page('POST /workflow', { project_id: account.project, name: 'Count' });
  const openWorkflow = () => app.page.goto(new URL(`/quarn/workflow/editor?id=${id}`, app.page.url()).href);
  await openWorkflow();
  await button('Add the first node').click();
  await app.page.getByPlaceholder('Search nodes...').fill('JavaScript');
  await app.page.getByRole('button', { name: /^JavaScript/ }).click();
  const code = app.page.locator('.cm-content');
  await code.click();
  await app.page.keyboard.type('return 42;');
  // Quits right after typing and expects no question. That the code is there after the next start
  // shows that it was saved on the way out.
  await app.quit();
  app = await launchApp({ home: app.home });
  await openWorkflow();
  await app.page.locator('.react-flow__node', { hasText: 'JavaScript' }).click();
  await app.page.locator('.cm-content').getByText('return 42;').click();

  // Each save of the workflow now fails, so the app can't save by itself and has to ask.
  const broken = app.cloud.faults.add({ method: 'PATCH', path: '*/workflow/*', status: 500 });
  await app.page.keyboard.type(' // the answer');
  expect(await heldBack(app)).toBe('The last changes of a workflow aren’t saved.');
  app.cloud.faults.remove(broken.id);
  // The test's own browser client would let every page go.
  app.page.on('dialog', () => {});
  // It is loaded anew once it has saved itself.
  const loaded = app.page.waitForEvent('load');
  await app.menu('View', 'Reload');
  await loaded;
  await app.page.locator('.react-flow__node', { hasText: 'JavaScript' }).click();
  await app.page.locator('.cm-content').getByText('// the answer').waitFor();

  await app.page.goto(new URL(`/projects/${account.project}/team`, app.page.url()).href);
  await app.page.getByRole('switch', { name: 'Remove Data Analyst' }).click();
  await app.page.getByRole('link', { name: 'Board', exact: true }).click();
  expect(await heldBack(app)).toBe('Your changes to the team aren’t saved.');
  await app.page.getByRole('link', { name: 'Team', exact: true }).click();
  // Adding the analyst again undoes the change, so nothing about the team is left to ask about.
  await app.page.getByRole('switch', { name: 'Add Data Analyst' }).click();

  await app.page.getByRole('link', { name: 'Board', exact: true }).click();
  await button('New channel').click();
  const field = app.page.getByRole('textbox', { name: 'Channel name' });
  await field.fill('opening hours');
  // Clicks in the corner, outside the field. The typed name must neither be lost nor forgotten by
  // the question.
  await app.page.mouse.click(5, 5);
  expect(await heldBack(app)).toBe('Something you entered isn’t saved.');
  await app.menu('View', 'Reload');
  await app.desktop.answerDialog({ button: 'Cancel' });
  // The list began anew with the second start: three questions came from heldBack, and Reload
  // brings the fourth.
  await expect.poll(async () => (await app.desktop.dialogs()).length).toBe(4);
  expect(await field.inputValue()).toBe('opening hours');
  await app.screenshot('unsaved');
  // An emptied field is nothing unsaved, so the quit at the end isn't held back by it.
  await field.fill('');
  await app.page.keyboard.press('Escape');

  // This is there again when the application is.
  await button('New task').click();
  await app.page.getByRole('textbox', { name: 'What should change?' }).fill('Show the opening hours');
  await app.quit();
});
