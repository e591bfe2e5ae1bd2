/*
 * Lets a scripted agent build a small HTTP service, then uses it as its owner would: run it, send
 * requests, read the answers and export a report. FILES is what the agent writes, with SERVER as
 * the program among them, and ROWS is what it reports. The service describes itself at
 * /openapi.json, and the names looked for in the page, such as the summary and the limit field,
 * come from that description. Changing one side means changing the other.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { fakeAgents, run, say, write } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';

/** Orders for whoever has its key, with a description of how to ask for them. */
const SERVER = `const description = {
  info: { title: 'Orders' },
  paths: {
    '/orders': {
      get: {
        summary: 'List the orders',
        security: [{ Key: [] }],
        parameters: [{ in: 'query', name: 'limit', schema: { type: 'integer' }, description: 'How many at most' }],
      },
      post: {
        summary: 'Place an order',
        requestBody: {
          content: { 'application/json': { schema: { properties: { cake: { type: 'string', example: 'Sacher' } } } } },
        },
      },
    },
  },
  components: { securitySchemes: { Key: { type: 'apiKey', in: 'header', name: 'X-Shop-Key' } } },
};
require('http').createServer((request, response) => {
  const { pathname, searchParams } = new URL(request.url, 'http://x');
  const json = (value, status = 200) =>
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value));
  if (pathname === '/openapi.json') return json(description);
  if (pathname === '/orders') {
    if (request.headers['x-shop-key'] !== 'open-sesame') return json({ error: 'Who are you?' }, 401);
    return json({ orders: ['Sacher', 'Linzer', 'Esterházy'].slice(0, searchParams.get('limit') || 9), key: request.headers['x-shop-key'] });
  }
  json({}, 404);
}).listen(process.env.PORT)`;

/**
 * The key in .env must equal the one that the server compares with, or the prefilled request would
 * be refused. The saved request carries a name and a path, but no key.
 */
const FILES = {
  'package.json': JSON.stringify({ scripts: { dev: 'node server.js', build: 'node --check server.js' } }),
  'node_modules/.package-lock.json': '{}',
  'server.js': SERVER,
  '.env': 'SHOP_KEY=open-sesame\n',
  'api/requests.json': JSON.stringify([{ name: 'The newest order', path: '/orders?limit=1' }]),
};
/**
 * Zero and missing are different things here: May counts as a figure and is exported as 0, June
 * has none and is exported as an empty cell. That gives 1 of 3 rows without a figure.
 */
const ROWS = [{ month: 'April', sales: 1200 }, { month: 'May', sales: 0 }, { month: 'June' }];

test('an owner asks a service something, and reads and keeps what its agent found out', async () => {
  const agents = fakeAgents({ only: ['claude'] });
  const app = await launchApp({ path: [agents.bin] });
  const { page } = app;
  const { project } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.goto(new URL(`/projects/${project}/home`, page.url()).href);
  const sidebar = page.getByRole('complementary', { name: 'Sidebar' });
  await sidebar.getByRole('button', { name: 'New app' }).click();
  await page.getByRole('button', { name: /^Backend service/ }).click();
  await page.keyboard.type('Orders');
  await page.keyboard.press('Enter');
  await page.getByText('What should Orders do?').waitFor();
  // Laid down before the message is sent, since the message starts the turn. The rows go to the
  // shell in single quotes, so their text mustn't contain one.
  agents.turn('claude', [
    ...Object.entries(FILES).map(([path, text]) => write(path, text)),
    run(`brimlet report write "Sales of the spring" --source orders.csv --rows '${JSON.stringify(ROWS)}'`),
    say('The shop takes orders.'),
  ]);
  await page.getByRole('textbox', { name: 'Message' }).fill('Sell my cakes');
  await page.keyboard.press('Enter');
  await page.getByText('The shop takes orders.').waitFor();

  await page.getByRole('navigation', { name: 'Lifecycle' }).getByRole('button', { name: 'Review' }).click();
  const answer = page.getByRole('region', { name: 'Answer' });
  const send = page.getByRole('button', { name: 'Send', exact: true });
  await page.getByRole('button', { name: 'Run Orders' }).click();
  await page.getByRole('button', { name: /List the orders/ }).click();
  await page.getByText("Prefilled from SHOP_KEY in the app's .env.").waitFor();
  // The server cuts its list with this value. With 2 it returns Sacher and Linzer; without a limit
  // it would fall back to 9 and return the third cake too.
  await page.getByLabel('limit').fill('2');
  await send.click();
  await answer.getByText('It worked · 200 OK').waitFor();
  expect(await answer.textContent()).toMatch(/Sacher[\s\S]*Linzer/);
  // The server repeats the key in its reply, so its absence from the answer shows that the page
  // hides it, not that it never arrived.
  expect(await answer.textContent()).not.toMatch(/Esterházy|open-sesame/);
  await page.getByRole('textbox', { name: 'X-Shop-Key' }).fill('wrong');
  await send.click();
  await answer.getByText('It refused the request · 401').waitFor();
  // A wrong key was typed just before and refused. This request can succeed only if the right one
  // is sent with it again.
  await page.getByRole('button', { name: /The newest order/ }).click();
  await send.click();
  await answer.getByText('It worked').waitFor();

  await page.getByRole('tab', { name: 'Reports' }).click();
  await page.getByText('1 of 3 rows have no figure yet').waitFor();
  // The wait begins before the click, because a download that starts earlier than its listener
  // would be missed.
  const saved = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Export' }).click();
  const file = await (await saved).path();
  expect([(await saved).suggestedFilename(), readFileSync(file, 'utf8')]).toEqual([
    'Sales-of-the-spring.csv',
    'month,sales\nApril,1200\nMay,0\nJune,',
  ]);
});
