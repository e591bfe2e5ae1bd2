/*
 * Drives the launched app through the lives of three web apps: one whose build fails until a
 * scripted agent repairs it, one that is published and then edited by hand, and one that is
 * released and taken back. addApp creates them with requests that ask sends from within the page,
 * and hands back the folder with functions to push and to open it. The steps share one page and
 * one project, so order matters: a button is looked up on whatever was opened last.
 */
import { readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { fakeAgents, say, write } from '@/test/fake-agents';
import { type DrivenApp, launchApp } from '@/test/launch-app';

declare const quarnApi: import('@/common/channels/window-api').QuarnApi;

test('an owner publishes from an app’s page, reads why a build failed, and takes a release back', async () => {
  const agents = fakeAgents({ only: ['claude'] });
  const app = await launchApp({ path: [agents.bin] });
  const { page } = app;
  const { project, computer } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.waitForURL(/\/home/);
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const status = (words: string) => page.getByRole('status').filter({ hasText: words }).first().waitFor();

  // The build writes its reason to stderr and exits with 1. The alert has to show that text and
  // the agent's prompt has to contain it further down, so the three places must keep the same
  // words.
  const broken = { 'package.json': '{"scripts": {"build": "echo No module ./prices >&2; exit 1"}}' };
  const bakery = await addApp(app, project, 'Bakery', { ...broken, 'index.html': '<h1>Bread</h1>' });
  await bakery.open();
  await button('Publish to the test site').press('Enter');
  await page.getByRole('alert').getByText('No module ./prices').waitFor();
  await status('Publishing failed');
  await page.getByText('Publishing Bakery didn’t work').waitFor();
  // The agent's turn is laid down before the button is pressed, because the press sets the agent
  // to work. The new package.json has no scripts, which takes the failing build away.
  agents.turn('claude', [write('package.json', '{}'), say('The prices are back.')]);
  await button('Ask Brimlet to fix it').press('Enter');
  await page.getByText('The prices are back.').first().waitFor();
  const prompts = agents.calls('claude').map(({ prompt }) => prompt);
  expect(prompts).toContainEqual(expect.stringContaining('No module ./prices'));
  await button('Publish to the test site').waitFor();

  const shop = await addApp(app, project, 'Cake shop', { 'index.html': '<h1>Cakes</h1>' });
  await shop.open();
  await button('Publish to the test site').click();
  await page.frameLocator('iframe[title="Cake shop"]').getByRole('heading', { name: 'Cakes' }).waitFor();
  await status('On the test site');
  // What its owner writes by hand isn't online yet.
  await button('Build').click();
  await page.getByRole('tab', { name: 'Code' }).click();
  await page.getByRole('treeitem', { name: 'index.html' }).click();
  await page.locator('.cm-line').first().click();
  await page.keyboard.type('New: ');
  await page.keyboard.press('Control+s');
  await status('has changed since');

  // From another computer, because here an app can be published once a minute.
  const blog = await addApp(app, project, 'Blog', { 'index.html': '<h1>First</h1>' });
  const deploy = (body: object = {}) =>
    computer(`POST /quarn/projects/${project}/deploy`, { webAppId: blog.id, ...body });
  // Polls the deployment's log until its status reads ready. Awaiting this after each deploy keeps
  // the order: the next one isn't asked for while the one before is still being built.
  const online = (id: string) =>
    expect
      .poll(async () => (await ask(app, { path: `/projects/${project}/deployments/${id}/logs` })).status)
      .toBe('ready');
  await online((await deploy()).id);
  await online((await deploy({ prod: true })).id);
  // By now First is both on the test site and live. Second is pushed and deployed without prod, so
  // the test site is one version ahead, which is the 1 that the release dialog counts.
  writeFileSync(join(blog.folder, 'index.html'), '<h1>Second</h1>');
  await blog.send();
  await online((await deploy()).id);

  await blog.open();
  await status('test site is newer');
  await button('Release…').press('Enter');
  await page.getByRole('dialog').getByText('1 version since the live release').waitFor();
  await button('Release').press('Enter');
  await page.getByRole('heading', { name: 'Blog is live' }).waitFor();
  const { productionUrl } = await ask(app, { path: `/apps/${blog.id}` });
  const shown = async () => (await fetch(productionUrl!)).text();
  expect(await shown()).toContain('Second');

  await button('Done').press('Enter');
  await button('Publish').click();
  await page.getByRole('tab', { name: 'Versions' }).click();
  await button('Go back to this').press('Enter');
  const question = page.getByRole('alertdialog').filter({ hasText: 'Make version 1 of Blog live' });
  await question.getByRole('button', { name: 'Approve' }).click();
  await expect.poll(shown).toContain('First');
  agents.remove();
});

interface Answer {
  id: string;
  status?: string;
  localPath?: string;
  productionUrl?: string;
}

/**
 * The request travels into the page, so it must be plain data that Playwright can serialize.
 * Nothing checks the reply against Answer; the cast merely satisfies the compiler.
 */
const ask = ({ page }: DrivenApp, request: { path: string; body?: object }): Promise<Answer> =>
  page.evaluate(async (sent) => (await quarnApi.fetch(sent)).data as never, request);

/** An app with exactly these files, here and in the cloud. */
async function addApp(app: DrivenApp, projectId: string, name: string, files: Record<string, string>) {
  const { id } = await ask(app, { path: '/apps', body: { projectId, name, type: 'web' } });
  const place = { projectId, webAppId: id };
  const { localPath: folder = '' } = await ask(app, { path: '/app-folders/prepare', body: place });
  await ask(app, { path: '/app-folders/seed', body: { ...place, localPath: folder, requireSource: true } });
  // Clears what the seeding left, except names that begin with a dot or with AGENTS: .gitignore
  // would stay, src and package.json would go.
  for (const file of readdirSync(folder).filter((file) => !/^\.|^AGENTS/.test(file))) {
    rmSync(join(folder, file), { recursive: true });
  }
  // Folders aren't created here, so the keys of files must be plain names without a slash.
  for (const [file, text] of Object.entries(files)) writeFileSync(join(folder, file), text);
  const send = () =>
    ask(app, { path: `/projects/${projectId}/git/push`, body: { cwd: folder, webAppId: id } });
  await send();
  const address = `/quarn/studio?project=${projectId}&webApp=${id}`;
  return { id, folder, send, open: () => app.page.goto(new URL(address, app.page.url()).href) };
}
