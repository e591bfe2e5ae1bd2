import { expect, onTestFinished, test } from 'vitest';
import { fakeAgents, say, write } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';
import { processesOf } from '@/test/processes';

const SERVER = `require('http').createServer((request, response) => {
  response.setHeader('content-type', 'text/html');
  response.end(require('fs').readFileSync('index.html'));
}).listen(process.env.PORT)`;

/** Checks are programs, and a repair is followed by all of them again. */

/** With a list of its own, so that the checks don't depend on what else lies in the folder. */
const manifest = (scripts: Record<string, string>, ...verify: string[]) =>
  write('package.json', JSON.stringify({ scripts, brimlet: { verify } }));

test('work is checked before it counts as done, and its page looked at; a stop ends the checks', async () => {
  const agents = fakeAgents({ only: ['claude'] });
  // Pictures in a temporary folder aren't shown: the system would soon delete them.
  const app = await launchApp({ path: [agents.bin], env: { BRIMLET_TEMPORARY: '/nowhere' } });
  onTestFinished(async () => {
    await app.stop();
    agents.remove();
  });
  const { page } = app;
  const { project, computer } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  const task = await computer('POST /quarn/project-tasks', { title: 'Cake shop' });
  await computer(`POST /quarn/project-tasks/${task.id}/approval`, { decision: 'approved' });
  const send = async (text: string) => {
    await page.getByRole('textbox', { name: 'Message' }).fill(text);
    await page.keyboard.press('Enter');
  };
  const starts = () => agents.calls('claude').filter(({ input }) => input).length;

  agents.turn('claude', [manifest({}, 'node --check shop.js'), write('shop.js', 'sell(cakes'), say('Sold.')]);
  agents.turn('claude', [write('shop.js', 'sell(cakes)'), say('I closed the bracket.')], {
    when: 'SyntaxError',
  });
  await page.goto(new URL(`/projects/${project}/tasks?task=${task.id}`, page.url()).href);
  await send('Sell my cakes');
  const outcome = page.getByRole('region', { name: 'Outcome' });
  await outcome.getByText('1/1 checks passed').waitFor();
  // What was said of the request stays its answer.
  await page.getByText('Sold.').waitFor();
  await page.getByRole('button', { name: /1 failure/ }).click();
  await page
    .getByRole('button', { name: /Verify the work/ })
    .first()
    .click();
  await page.getByText('SyntaxError: missing )').waitFor();
  expect(starts()).toBe(2);

  agents.turn('claude', [manifest({}, 'sleep 301'), say('Slowly.')], { when: 'Take your time' });
  await send('Take your time');
  await expect.poll(() => processesOf(app.home).join()).toContain('sleep 301');
  await page.getByRole('log').getByRole('button', { name: 'Stop' }).click();
  await expect.poll(() => processesOf(app.home).join()).not.toContain('sleep 301');
  expect(starts()).toBe(3);

  await page.goto(new URL(`/projects/${project}/home`, page.url()).href);
  const sidebar = page.getByRole('complementary', { name: 'Sidebar' });
  await sidebar.getByRole('button', { name: 'New app' }).click();
  await page.getByRole('button', { name: /^Web app/ }).click();
  await page.keyboard.type('Cake shop');
  await page.keyboard.press('Enter');
  await page.waitForURL(/\/quarn\/studio\?/);
  const scripts = manifest({ dev: 'node server.js', build: 'node --check server.js' }, 'npm run build');
  const files = [write('node_modules/.package-lock.json', '{}'), write('server.js', SERVER)];
  const shows = (html: string) => write('index.html', `<h1>Cakes</h1>${html}`);
  agents.turn('claude', [scripts, ...files, shows(''), say('There they are.')], { when: 'Show my cakes' });
  agents.turn('claude', [shows('<script>order(1)</script>'), say('Order!')], { when: 'Let people order' });
  agents.turn('claude', [shows('<p>Order by phone'), say('By phone.')], { when: 'order is not defined' });
  await send('Show my cakes');
  await outcome.getByText('2/2 checks passed').waitFor();
  // In an app's talk there is no manager.
  const answer = page.getByRole('article').filter({ hasText: 'There they are.' });
  expect(await answer.innerText()).toMatch(/^Claude Code\n/);
  await app.screenshot('app-talk');
  await page.frameLocator('iframe[title="Cake shop"]').getByRole('heading', { name: 'Cakes' }).waitFor();
  await send('Let people order');
  await outcome.getByText('Opened with no errors').waitFor();
  await outcome.getByAltText('Screenshot of the running app').waitFor();
  // Closed once the work is over: what went wrong on the way can be looked up.
  await page.getByRole('button', { name: 'Made 2 changes, checked it works', expanded: false }).click();
  await page
    .getByRole('button', { name: /Look at the app/ })
    .first()
    .click();
  await page.getByText('1 issue on the page').waitFor();
  await app.quit();
}, 400_000);
