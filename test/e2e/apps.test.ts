/*
 * Follows web apps from a wish to their end, with a scripted agent that writes real files and a
 * small Node server that really runs. The first test makes an app, runs it in a frame, and changes
 * it by a message, by pointing and in the editor, then goes back a version. The title on the page
 * is the thread through it: the server reads title.txt at each request, so the heading tells which
 * state of the code is live. The second test has an agent ask for another app, sends an agent to
 * work in the first one, and deletes the new one.
 */
import { rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { fakeAgents, hang, say, write } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';
import { pointAt } from '@/test/point-at';

/**
 * Only a type, for functions that are run inside the page.
 */
declare const quarnApi: import('@/common/channels/window-api').QuarnApi;

/**
 * Forbids being framed, as many apps do, has a style that browsers keep, signs in only who asks from its own page, and
 * tells which cookies it sees.
 */
const SERVER = `require('http').createServer(({ url, headers }, response) => {
  if (url === '/sign-in') {
    const isOwn = headers.origin === 'http://' + headers.host;
    response.writeHead(isOwn ? 303 : 403, { location: '/account', 'set-cookie': 'visitor=ada; HttpOnly' });
    return response.end();
  }
  if (url === '/look.css') {
    if (headers['if-none-match']) return response.writeHead(304).end();
    response.writeHead(200, { 'content-type': 'text/css', etag: '"1"', 'cache-control': 'max-age=60' });
    return response.end('h1 { color: rgb(200, 0, 80) }');
  }
  response.setHeader('content-type', 'text/html');
  response.setHeader('x-frame-options', 'DENY');
  const signIn = "fetch('/sign-in', { method: 'POST' }).then(({ url }) => { location = url })";
  const title = require('fs').readFileSync('title.txt');
  response.end(
    '<!doctype html><link rel="stylesheet" href="/look.css"><h1>' + title + '</h1><button onclick="' + signIn +
      '">Sign in</button><p>Cookies: [' + (headers.cookie || '') + ']</p>',
  );
}).listen(process.env.PORT)`;

test('an app goes from a wish to its running page, and is changed there by pointing and by hand', async () => {
  const agents = fakeAgents({ only: ['claude'] });
  const app = await launchApp({ path: [agents.bin] });
  const { page } = app;
  const { project } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.goto(new URL(`/projects/${project}/home`, page.url()).href);

  // Its code doesn't arrive at first. The app is there all the same, and isn't made twice.
  const busy = { status: 503, body: { error: { message: 'Busy.' } }, times: 1 };
  // Fails just one upload, so that the first attempt shows "Busy." and trying again gets through.
  app.cloud.faults.add({ method: 'PUT', path: '/quarn/app-folders', ...busy });
  await page.getByRole('main').getByRole('button', { name: 'New app' }).click();
  await page.getByRole('button', { name: /^Web app/ }).click();
  await page.keyboard.type('Cake shop');
  await page.keyboard.press('Enter');
  const naming = page.getByRole('dialog');
  await naming.getByText('Busy.').waitFor();
  await naming.getByRole('button', { name: 'Try again' }).click();
  await page.waitForURL(/\/quarn\/studio\?/);
  const sidebar = page.getByRole('complementary', { name: 'Sidebar' });
  await sidebar.getByRole('link', { name: 'Cake shop' }).waitFor();
  // A second app from the retry would show as a second link. Counting doesn't wait, so the link is
  // awaited first.
  expect(await sidebar.getByRole('link', { name: 'Cake shop' }).count()).toBe(1);

  // Checking only parses the server's code, so the build passes without starting a second server
  // or installing anything.
  const scripts = { dev: 'node server.js', build: 'node --check server.js' };
  const manifest = JSON.stringify({ scripts, brimlet: { verify: ['npm run build'] } });
  // npm keeps a file of that name in node_modules once it has installed. The walkthrough lists a
  // bare path and a path with a caption, which are the two pages photographed later, the second as
  // "2. Your orders — /account".
  agents.turn('claude', [
    write('package.json', manifest),
    write('node_modules/.package-lock.json', '{}'),
    write('server.js', SERVER),
    write('title.txt', 'Cakes'),
    write('walkthrough.json', '["/", {"route": "/account", "caption": "Your orders"}]'),
    say('The shop is open.'),
  ]);
  await page.getByRole('textbox', { name: 'Message' }).fill('Sell my cakes');
  await page.keyboard.press('Enter');
  await page.getByText('The shop is open.').waitFor();
  // The agent is started in the app's folder, so its working directory tells where the code is.
  // The folder's name is made from the app's: "Cake shop" gives cake-shop.
  const folder = agents.calls('claude').find(({ prompt }) => prompt.includes('Sell my cakes'))!.cwd;
  expect(folder).toContain('cake-shop');

  // Once there is something to run, it comes up by itself.
  const shop = page.frameLocator('iframe[title="Cake shop"]');
  await shop.getByRole('heading', { name: 'Cakes' }).waitFor();
  await page.getByRole('button', { name: 'Stop the app' }).click();
  await page.getByRole('button', { name: 'Run Cake shop' }).waitFor();

  // On a computer that has none of the app's code, its page brings it.
  await page.getByText('Nothing running').waitFor();
  // Waits for the server to be gone before its files are taken away. The retries help where a file
  // is still held for a moment.
  rmSync(folder, { recursive: true, maxRetries: 10 });
  await page.reload();
  await shop.getByRole('heading', { name: 'Cakes' }).waitFor();
  expect(await shop.getByText('Cookies').textContent()).toBe('Cookies: []');
  // The server lets in only a request whose origin is its own host, and sends it on to /account.
  // The page then goes where that request ended. A refusal would end at /sign-in, which has no
  // content, so neither the cookie nor the path below would appear. The cookie is hidden from
  // scripts, so the text shows what the server received.
  await shop.getByRole('button', { name: 'Sign in' }).click();
  await shop.getByText('Cookies: [visitor=ada]').waitFor();
  expect(await shop.locator('html').evaluate(() => location.pathname)).toBe('/account');
  // What it looks like lasts, too.
  await shop.locator('html').evaluate(() => location.reload());
  // A style asked for again with its etag gets an empty 304, so the colour appears only if the
  // browser's own copy is put to use.
  const colour = () => shop.getByRole('heading').evaluate((heading) => getComputedStyle(heading).color);
  await expect.poll(colour).toBe('rgb(200, 0, 80)');

  const lifecycle = page.getByRole('navigation', { name: 'Lifecycle' });
  await lifecycle.getByRole('button', { name: 'Review' }).click();
  await page.getByRole('button', { name: 'Capture' }).click();
  await page.getByText('2 of 2 pages, photographed just now.').waitFor();
  await page.getByAltText('2. Your orders — /account').waitFor();
  await lifecycle.getByRole('button', { name: 'Build' }).click();

  // What one points at in the running app goes along with the next message, and is shown with it.
  agents.turn('claude', [write('title.txt', 'Cacennau'), say('Cacennau it is.')], {
    when: 'Say it in Welsh',
  });
  await pointAt(page, shop.getByRole('heading', { name: 'Cakes' }));
  // The keys that follow go to whatever has the focus, so the message box must have it first.
  await page.getByRole('textbox', { name: 'Message' }).and(page.locator(':focus')).waitFor();
  await page.keyboard.type('Say it in Welsh');
  await page.keyboard.press('Enter');
  const asked = () => agents.calls('claude').filter(({ prompt }) => prompt?.includes('Say it in Welsh'));
  await expect.poll(() => asked().length).toBe(1);
  // Splitting is a check as well: if the prompt lacked this description, there would be one part
  // only, and the second would be undefined. The path is this short because the heading lies
  // directly in the body.
  const [context, after] = asked()[0]!.prompt!.split(
    'Element: <h1>\nIts text: "Cakes"\nCSS path: body > h1\n',
  );
  // The end of the pattern is the end of the part, so nothing may stand between this sentence and
  // the element's description.
  expect(context).toMatch(/The user is pointing at something in the running app\.\n$/);
  expect(after).toContain('Say it in Welsh');
  await page.getByText('Say it in Welsh').waitFor();
  // The agent gets the description, but the conversation shows only what the owner typed.
  expect(await page.getByText('The user is pointing').count()).toBe(0);
  await shop.getByRole('heading', { name: 'Cacennau' }).waitFor();
  // On the page that its owner had gone to.
  expect(await shop.locator('html').evaluate(() => location.pathname)).toBe('/account');

  // Found in its code, changed there by hand, and seen at once.
  await page.getByRole('tab', { name: 'Code' }).click();
  await page.getByRole('button', { name: /^Find in folder/ }).click();
  await page.keyboard.type('Cacennau');
  // What was found for the first letters may still be there.
  await page.getByRole('region', { name: 'title.txt' }).getByRole('button', { name: 'Cacennau' }).click();
  // This class is CodeMirror's sign of focus. Keys typed earlier would miss the editor.
  await expect.poll(() => page.locator('.cm-focused').count()).toBe(1);
  // Lands before the word that was found, which makes "Mwy o Cacennau". Were the word selected,
  // typing would replace it.
  await page.keyboard.type('Mwy o ');
  await page.keyboard.press('Control+s');
  // The button is there only while something is unsaved, so its going means that the file was
  // written.
  await page.getByRole('button', { name: 'Save' }).waitFor({ state: 'detached' });
  await shop.getByRole('heading', { name: 'Mwy o Cacennau' }).waitFor();

  // Going back names what its owner has done by hand since.
  await lifecycle.getByRole('button', { name: 'Publish' }).click();
  await page.getByRole('tab', { name: 'Versions' }).click();
  // Going back here returns to before the Welsh message. That undoes the agent's change and the
  // later one by hand, so the title is "Cakes" again.
  const before = page.getByRole('listitem').filter({ hasText: 'Say it in Welsh' });
  await before.getByRole('button', { name: 'Go back' }).click();
  await page.getByText('This also took back changes that weren’t your agent’s: title.txt.').waitFor();
  await shop.getByRole('heading', { name: 'Cakes' }).waitFor();

  await lifecycle.getByRole('button', { name: 'Build' }).click();
  await page.getByRole('tab', { name: 'Server' }).click();
  // The server prints nothing of its own, so what the log shows is the command that started it.
  await page.getByRole('log', { name: 'What it printed' }).getByText('node server.js').waitFor();
  await page.getByRole('region', { name: 'Server' }).getByRole('button', { name: 'Stop' }).click();
  await page.getByRole('button', { name: 'Run Cake shop' }).click();
  await shop.getByRole('heading', { name: 'Cakes' }).waitFor();

  // Ctrl+C in the terminal leaves neither the app's server nor an agent behind.
  agents.turn('claude', [hang()], { when: 'Bake bread' });
  await page.getByRole('textbox', { name: 'Message' }).fill('Bake bread');
  await page.keyboard.press('Enter');
  // The call has to have begun before quitting, or there would be no agent to stop. Until then the
  // last call is an older one, and the poll goes on.
  await expect.poll(() => agents.calls('claude').at(-1)?.prompt).toContain('Bake bread');
  await app.quit('SIGINT');
});

test('an app that an agent asks for is made, its agent works on another one, and it is deleted', async () => {
  const agents = fakeAgents({ only: ['claude'] });
  const app = await launchApp({ path: [agents.bin] });
  const { page } = app;
  const { project: projectId } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  const ask = (path: string, body: object): Promise<{ id: string; localPath: string }> =>
    page.evaluate(async (sent) => (await quarnApi.fetch(sent)).data as never, { path, body });
  const { id: webAppId } = await ask('/apps', { projectId, name: 'Cake shop', type: 'web' });
  // The folder is kept to compare with where the agent works later.
  const { localPath: folder } = await ask('/app-folders/prepare', { projectId, webAppId });
  await page.goto(new URL(`/quarn/studio?project=${projectId}&webApp=${webAppId}`, page.url()).href);
  const sidebar = page.getByRole('complementary', { name: 'Sidebar' });

  // A fenced block with this label is how the agent asks. The app is made only once the owner
  // presses the button that it turns into.
  const card = '```brimlet-ask\n{"kind": "create_app", "appType": "web", "appName": "Bakery blog"}\n```';
  agents.turn('claude', [say(card)], { when: 'Write about my cakes' });
  await page.getByRole('textbox', { name: 'Message' }).fill('Write about my cakes');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Add the app' }).click();
  await sidebar.getByRole('link', { name: 'Bakery blog' }).click();
  await page.getByText('What should Bakery blog do?').waitFor();

  // Another app that a message names is where its agent works.
  agents.turn('claude', [say('The shop links to it.')], { when: 'Link' });
  // Sent from the blog's page, while the name, written without its space, means the shop. The
  // agent must therefore start in the shop's folder and not in the blog's.
  await page.getByRole('textbox', { name: 'Message' }).fill('Link @cakeshop to this');
  await page.keyboard.press('Enter');
  await page.getByText('The shop links to it.').waitFor();
  expect(agents.calls('claude').filter(({ prompt }) => prompt?.includes('Link @'))[0]?.cwd).toBe(folder);

  await page.getByRole('button', { name: 'Manage Bakery blog' }).click();
  await page.getByRole('menuitem', { name: 'Delete this app' }).click();
  // Exact, since "Delete this app" contains the word too.
  await page.getByRole('button', { name: 'Delete', exact: true }).click();
  await page.getByText('App, repository and hosting deleted').waitFor();
  await sidebar.getByRole('link', { name: 'Bakery blog' }).waitFor({ state: 'detached' });
  // The other app has to outlast the deletion.
  await page.getByRole('button', { name: 'Manage Cake shop' }).waitFor();
});
