/*
 * Drives the whole app through one long test in which three wishes leave the home screen: one for
 * an app, one for the computer, one for a workflow. The steps run in sequence on one account, so
 * later parts build on what earlier ones left, such as the sent wish that is listed at home. Two
 * requests are made to fail once, and the same wish is then sent again without being retyped.
 */
import { expect, test } from 'vitest';
import { fakeAgents, say } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';

test('a wish goes from the home screen to where it belongs, and comes back when it can’t be sent', async () => {
  const agents = fakeAgents({ only: ['claude'] });
  agents.turn('claude', [say('The oven is on.')], { when: 'Put the new bread' });
  agents.turn('claude', [say('All renamed.')], { when: 'Rename my photos' });
  const app = await launchApp({ path: [agents.bin] });
  const { page, cloud } = app;
  const { project, computer } = await app.signUp();
  await computer('POST /quarn/apps', { projectId: project, type: 'web', name: 'Bakery' });
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  const { keyboard } = page;
  const home = () => page.goto(new URL('/home', page.url()).href);
  // A locator is looked up anew at each use, so this one outlives the page loads below.
  const field = page.getByRole('textbox', { name: 'Message' });

  // To an app that is mentioned and chosen, by keyboard alone.
  await home();
  await field.focus();
  await keyboard.type('Put the new bread on the website of @Bak');
  await page.getByRole('option', { name: /Bakery/, selected: true }).waitFor();
  await keyboard.press('Enter');
  await page.getByRole('button', { name: 'Switch to Brimlet Code' }).press('Enter');
  await page.getByRole('button', { name: /^About: Any app/ }).press('Enter');
  await page.getByRole('menuitemcheckbox', { name: 'Bakery' }).press('Enter');
  await page.getByRole('menu').waitFor({ state: 'detached' });
  // The chosen app waits with the text.
  await page.reload();
  await page.getByRole('button', { name: /^About: Bakery/ }).waitFor();
  const photo = { name: 'bread.txt', mimeType: 'text/plain', buffer: Buffer.from('rye') };
  await page.getByLabel('Attach files').setInputFiles(photo);
  await app.screenshot('home-wish');

  cloud.faults.add({
    method: 'POST',
    path: '*/messages',
    status: 503,
    body: { message: 'Not now.' },
    times: 1,
  });
  const attached = page.getByTitle('bread.txt', { exact: true });
  await attached.waitFor();
  // Enter waits until the status inside the attachment is gone. The wait also passes at once if
  // there is none.
  await attached.getByRole('status').waitFor({ state: 'detached' });
  await keyboard.press('Enter');
  await page.getByText('Not now.').waitFor();
  await page.getByText('bread.txt').waitFor();
  expect(await field.textContent()).toContain('Put the new bread on the website of Bakery');
  // The fault was good for one request, so the same text and file go through now.
  await keyboard.press('Enter');
  await page.waitForURL(/\/channel\/.*app=/);
  await page.getByText('The oven is on.').first().waitFor();
  expect(agents.calls('claude').map(({ prompt }) => prompt)).toContainEqual(
    expect.stringMatching(/Attached by the sender.*\/\S*bread/s),
  );

  // To this computer; meanwhile the app ended, and the text was kept.
  await home();
  await field.focus();
  await keyboard.type('Rename my photos');
  await page.reload();
  await field.filter({ hasText: 'Rename my photos' }).waitFor();
  // Nothing focuses the field after the reload. The page has to do so itself, with the caret at
  // the end, or "Rename my photos of May" would not come about.
  await keyboard.type(' of May');
  await field.filter({ hasText: 'Rename my photos of May' }).waitFor();
  await keyboard.press('Enter');
  await page.waitForURL(/\/dashboard\?taskId=/);
  await page.getByText('All renamed.').first().waitFor();

  // To a workflow, which is drafted there.
  await home();
  await page
    .getByRole('link', { name: /Rename my photos/ })
    .first()
    .waitFor();
  await field.focus();
  await keyboard.type('Tell me');
  await page.getByRole('button', { name: /^Send to Computer/ }).press('Enter');
  await page.getByRole('menuitem', { name: 'Automations' }).press('Enter');
  cloud.faults.add({ method: 'POST', path: '*/nodes', status: 400, body: {}, times: 1 });
  // The focus comes back a moment after the menu has gone.
  await field.and(page.locator(':focus')).waitFor();
  // Keys go to whatever holds the focus, so typing sooner would lose the start of the sentence.
  await keyboard.type(' at 6 p.m. what was sold. Keep it short.');
  await field.filter({ hasText: 'Tell me at 6 p.m. what was sold' }).waitFor();
  await keyboard.press('Enter');
  await page.getByRole('heading', { name: 'This couldn’t be started' }).waitFor();
  await app.screenshot('home-not-started');
  await page.getByRole('button', { name: 'Try again' }).press('Enter');
  await page.waitForURL(/\/workflow\/editor/);
  // The heading has to reach past the dots of "p.m.": a title cut at the first dot would end at
  // "Tell me at 6 p." and fail here.
  await page.getByRole('heading', { name: 'Tell me at 6 p.m. what was sold.' }).waitFor();
  await page.getByText('AI agent').first().waitFor();
  await page.getByRole('button', { name: 'Choose how it starts' }).waitFor();
  await app.quit();
  agents.remove();
});
