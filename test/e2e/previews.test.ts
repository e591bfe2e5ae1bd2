/*
 * Lets a fake agent write a small shop whose page tries twelve ways of reaching a server, and
 * reads the results out of the preview. The shop starts three servers: the page on the port it is
 * given, and an API on a free port of each address family. The page's server starts last, because
 * the page has to name the ports of the other two. The first part of a path picks the headers that
 * allow other origins, and the second picks the answer.
 */
import { expect, test } from 'vitest';
import { fakeAgents, say, write } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';

/** A page with an API of its own on another port, which allows pages as such servers do. */
const SERVER = `const { createServer } = require('http');
const { createHash } = require('crypto');
const own = 'http://localhost:' + process.env.PORT;
const allowed = {
  listed: () => ({ 'access-control-allow-origin': own }),
  asked: (origin) => (origin === own ? { 'access-control-allow-origin': origin, 'access-control-allow-credentials': 'true' } : {}),
  any: () => ({ 'access-control-allow-origin': '*' }),
};
const answer = (request, response) => {
  const [, who, what] = request.url.split('/');
  const headers = (allowed[who] || (() => ({})))(request.headers.origin);
  if (request.method === 'OPTIONS')
    return response.writeHead(204, { ...headers, 'access-control-allow-headers': 'content-type', 'access-control-allow-methods': 'PUT' }).end();
  if (what === 'module') return response.writeHead(200, { ...headers, 'content-type': 'text/javascript' }).end('export default "module"');
  if (what === 'events') return response.writeHead(200, { ...headers, 'content-type': 'text/event-stream' }).write('data: first\\n\\n');
  if (what === 'sign-in') return response.writeHead(200, { ...headers, 'set-cookie': 'visitor=ada' }).end('signed in');
  if (what === 'me') return response.writeHead(200, headers).end(request.headers.cookie || 'nobody');
  response.writeHead(200, headers).end(request.method);
};
const greet = (request, socket) => {
  if (request.headers.origin !== own) return socket.end('HTTP/1.1 403 Forbidden\\r\\n\\r\\n');
  const key = createHash('sha1').update(request.headers['sec-websocket-key'] + '258EAFA5-E914-47DA-95CA-C5AB0DC85B11').digest('base64');
  socket.write('HTTP/1.1 101 Switching Protocols\\r\\nUpgrade: websocket\\r\\nConnection: Upgrade\\r\\nSec-WebSocket-Accept: ' + key + '\\r\\n\\r\\n');
  socket.write(Buffer.from([0x81, 5, ...Buffer.from('hello')]));
};
const page = (api, six) => \`<!doctype html><h1>Shop</h1><script type="module">
const api = 'http://localhost:\${api}';
const text = (address, options) => fetch(address, options).then((reply) => reply.text());
const first = (source) => new Promise((done, fail) => { source.onmessage = ({ data }) => { done(data); source.close(); }; source.onerror = fail; });
const withCookies = { credentials: 'include' };
const tried = {
  'a fixed address': () => text(api + '/listed/'),
  'a fixed address, with a question before': () => text(api + '/listed/', { method: 'PUT', headers: { 'content-type': 'application/json' }, body: '{}' }),
  'the address that asks': () => text(api + '/asked/'),
  'any address': () => text(api + '/any/'),
  'nobody': () => text(api + '/nobody/'),
  'cookies': () => text(api + '/asked/sign-in', withCookies).then(() => text(api + '/asked/me', withCookies)),
  'a module': () => import(api + '/listed/module').then((made) => made.default),
  'its own events': () => first(new EventSource('/any/events')),
  'events of the API': () => first(new EventSource(api + '/listed/events')),
  'a socket that only the page may open': () => first(new WebSocket(api.replace('http', 'ws'))),
  'itself by its usual name': () => text('\${own}/nobody/'),
  'a server of the newer family': () => text('http://localhost:\${six}/any/'),
};
for (const [name, run] of Object.entries(tried)) {
  const line = document.body.appendChild(document.createElement('p'));
  run().catch(() => 'refused').then((result) => { line.textContent = name + ': ' + result; });
}
</script>\`;
const api = createServer(answer).on('upgrade', greet).listen(0, '127.0.0.1', () => {
  const six = createServer(answer).listen(0, '::1', () => {
    createServer((request, response) => {
      if (request.url !== '/') return answer(request, response);
      response.writeHead(200, { 'content-type': 'text/html' }).end(page(api.address().port, six.address().port));
    }).listen(process.env.PORT, '127.0.0.1');
  });
});`;

test('an app in a preview reaches other servers as it does in a browser tab', async () => {
  const agents = fakeAgents({ only: ['claude'] });
  const app = await launchApp({ path: [agents.bin] });
  const { page } = app;
  const { project } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.goto(new URL(`/quarn/dashboard?project=${project}`, page.url()).href);
  await page.getByRole('button', { name: 'New app' }).click();
  await page.getByRole('button', { name: /^Web app/ }).click();
  // No field is focused by the test, so the dialog has to put the focus into the name.
  await page.keyboard.type('Shop');
  await page.keyboard.press('Enter');
  await page.waitForURL(/\/quarn\/studio\?/);
  // The turn has to be in place before the message is sent. The server uses nothing but Node's own
  // modules, so the project needs no packages, and it takes its port from the environment of the
  // dev script.
  agents.turn('claude', [
    write('package.json', JSON.stringify({ scripts: { dev: 'node server.js' } })),
    write('node_modules/.package-lock.json', '{}'),
    write('server.js', SERVER),
    say('The shop is open.'),
  ]);
  await page.getByRole('textbox', { name: 'Message' }).fill('Sell my cakes');
  await page.keyboard.press('Enter');
  // The frame bears the name that was typed for the app.
  const shop = page.frameLocator('iframe[title="Shop"]');
  await shop.getByRole('heading', { name: 'Shop' }).waitFor();
  // The page adds a paragraph for each attempt before its result is known, so they keep their
  // order however long one takes. Those still empty are left out, and the poll goes on until
  // twelve are filled.
  const results = async () => (await shop.locator('p').allTextContents()).filter(Boolean);
  await expect
    .poll(results)
    .toEqual([
      'a fixed address: GET',
      'a fixed address, with a question before: PUT',
      'the address that asks: GET',
      'any address: GET',
      'nobody: refused',
      'cookies: visitor=ada',
      'a module: module',
      'its own events: first',
      'events of the API: first',
      'a socket that only the page may open: hello',
      'itself by its usual name: GET',
      'a server of the newer family: GET',
    ]);
  await app.quit();
  agents.remove();
});
