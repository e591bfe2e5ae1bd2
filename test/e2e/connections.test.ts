import { chmodSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { launchApp } from '@/test/launch-app';

declare const quarnApi: import('@/common/channels/window-api').QuarnApi;

test('an owner renews an expired account, connects another with a key, and has an agent answer on a chat channel', async () => {
  const app = await launchApp();
  const { page } = app;
  const account = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await account.page('POST /__dev/seed', { email: 'ada@example.com' });

  const accounts = async (toolkit: string): Promise<string[]> => {
    const at = `GET /proxy/composio/connected-accounts?userIds=${account.project}`;
    const { items } = await account.page(at);
    return items.flatMap((one: { toolkit: { slug: string }; status: string }) =>
      one.toolkit.slug === toolkit ? [one.status] : [],
    );
  };
  let pages = 0;
  /** Answers on the next page that is opened in the system's browser. */
  const answer = async (allow: boolean) => {
    // The counter goes up once, as the expectation is built, and not with each poll: the first
    // call waits for one opened page, the second for two. Without this wait the last entry could
    // still be the page that was answered before.
    await expect.poll(async () => (await app.desktop.opened()).length).toBe(++pages);
    const { target } = (await app.desktop.opened()).at(-1)!;
    await account.page(`POST ${new URL(target).pathname}`, { allow });
  };
  await page.getByRole('link', { name: 'Connections' }).click();
  await page.getByRole('button', { name: 'Reauthorize Notion' }).click();
  const signingIn = page.getByText('Finish signing in to Notion');
  await signingIn.waitFor();
  await answer(false);
  await page.getByText('Notion wasn’t connected').waitFor();
  // Refusing leaves the one old account as it was. A second entry would show up here too, since
  // the whole list is compared.
  expect(await accounts('notion')).toEqual(['EXPIRED']);
  await page.getByRole('button', { name: 'Retry' }).click();
  await signingIn.waitFor();
  await answer(true);
  await page.getByRole('group', { name: 'Notion' }).getByText('Active').waitFor();
  await expect.poll(() => accounts('notion')).toEqual(['ACTIVE']);

  await page.getByRole('button', { name: 'Connect an app' }).click();
  await page.getByRole('searchbox', { name: 'Search apps' }).fill('stri');
  await page.getByRole('button', { name: 'Stripe' }).press('Enter');
  await page.getByLabel('API key').fill('sk_test_7');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Remove Stripe credential' }).click();
  // By default a name also matches as a part, so "Remove" alone would fit the button "Remove
  // Stripe credential" as well.
  await page.getByRole('button', { name: 'Remove', exact: true }).click();
  await page.getByText('Stripe was disconnected.').waitFor();
  expect(await accounts('stripe')).toEqual([]);

  const { id } = await account.page('POST /apps', {
    name: 'Helper',
    type: 'ai-agent',
    projectId: account.project,
  });
  const folder = await page.evaluate(
    async (body) => {
      const reply = await quarnApi.fetch({ path: '/app-folders/prepare', method: 'POST', body });
      return (reply.data as { localPath: string }).localPath;
    },
    { projectId: account.project, webAppId: id },
  );
  mkdirSync(join(folder, 'node_modules/.bin'), { recursive: true });
  const generator = join(folder, 'node_modules/.bin/eve');
  // The third argument names the file, so a call whose third word is "telegram" leaves
  // agent/channels/telegram.ts. The paths are relative, so the script has to be run from within
  // the app's folder.
  writeFileSync(generator, '#!/bin/sh\nmkdir -p agent/channels && touch agent/channels/$3.ts\n');
  chmodSync(generator, 0o755);
  writeFileSync(join(folder, 'package.json'), '{"scripts": {"dev": "node server.js"}}');
  // The body comes in pieces and is parsed only when all are there. Other paths get an empty
  // answer, and the port has to come from whoever starts the server.
  const server = `require('node:http').createServer(async (request, response) => {
    let body = '';
    for await (const part of request) body += part;
    response.end(request.url === '/eve/v1/telegram' ? 'You asked: ' + JSON.parse(body).message.text : '');
  }).listen(process.env.PORT);`;
  writeFileSync(join(folder, 'server.js'), server);

  // In a small window the wish for a change is written below the app's own conversation, not over it.
  await app.resize(900, 700);
  await page.goto(new URL(`/quarn/studio?project=${account.project}&webApp=${id}`, page.url()).href);
  await page.getByRole('button', { name: 'Run Helper' }).click();
  await page.getByRole('button', { name: 'Review' }).click();
  await page.getByRole('tab', { name: 'Channels' }).click();
  await page.getByRole('button', { name: 'Telegram ·' }).click();
  await page.getByRole('textbox', { name: 'Bot token' }).fill('123:abc');
  await page.keyboard.press('Enter');
  await page.getByText('Has its keys').waitFor();
  // A read that throws because the folder isn't there yet counts as a failed try and is repeated.
  await expect.poll(() => readdirSync(join(folder, 'agent/channels'))).toEqual(['telegram.ts']);
  const conversation = page.getByRole('region', { name: 'Try Helper' });
  await conversation.getByRole('combobox').click();
  await page.getByRole('option', { name: 'On Telegram' }).click();
  await conversation.getByRole('textbox').fill('Where is my order?');
  await page.keyboard.press('Enter');
  await conversation.getByText('You asked: Where is my order?').waitFor();
});
