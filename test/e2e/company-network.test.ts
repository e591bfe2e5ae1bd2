import { once } from 'node:events';
import { createServer } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { afterAll, expect, test } from 'vitest';
import { signUpComputer } from '@/stand-ins/cloud/test-account';
import { fakeAgents, run, say } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';

const proxy = createServer((request, response) => {
  asked.add(String(request.url));
  response.writeHead(502).end();
});
/** The places that the proxy was to lead to. */
const asked = new Set<string>();
afterAll(() => {
  proxy.close();
  proxy.closeAllConnections();
});

test('where only a proxy leads out, the sign-in, the pages, the daemon, the bridge and a turn take it', async () => {
  proxy.on('connect', async (request, client) => {
    asked.add(String(request.url));
    const target = connect((await launched).cloud.port, '127.0.0.1');
    client.write('HTTP/1.1 200 OK\r\n\r\n');
    client.pipe(target).pipe(client);
    target.on('error', () => client.destroy());
    client.on('error', () => target.destroy());
  });
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  const address = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const agents = fakeAgents({ only: ['claude'] });
  agents.turn('claude', [run('brimlet whoami'), say('All renamed.')], { when: 'Rename my photos' });
  const launched = launchApp({
    path: [agents.bin],
    env: {
      http_proxy: address,
      https_proxy: address,
      BRIMLET_CORE_API_SERVICE_BASE_URL: 'http://cloud.example',
      BRIMLET_WORKFLOW_SERVICE_BASE_URL: 'http://cloud.example',
    },
  });
  const app = await launched;
  const { page, cloud } = app;
  await signUpComputer(cloud.url, 'ada@example.com');
  const [last] = cloud.requests.list().slice(-1);

  await page.getByRole('button', { name: 'Continue with Google' }).click();
  await expect.poll(() => cloud.requests.list({ path: '/desktop-auth' }).length).toBeGreaterThan(0);
  await page.reload();
  await page.getByLabel('Email').fill('ada@example.com');
  await page.keyboard.press('Enter');
  await page.getByLabel('Password').fill('secret-1');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  const bridge = () => page.evaluate(() => window.desktopApi?.bridgeGetStatus());
  const serverUrl = 'ws://cloud.example';
  await expect.poll(bridge).toMatchObject({ isLoggedIn: true, state: 'connected', serverUrl });
  await page.getByRole('textbox', { name: 'Message' }).fill('Rename my photos');
  await page.keyboard.press('Enter');
  await page.getByText('All renamed.').first().waitFor();

  const seen = cloud.requests.list({ after: last?.n });
  const hosts = seen.map(({ headers }) => headers.host);
  for (const path of ['/desktop-auth/', '/auth/v1/token', '/bridge/login', '/quarn/'])
    expect(seen.some((request) => request.path.startsWith(path))).toBe(true);
  expect(new Set(hosts)).toEqual(new Set(['cloud.example']));
  expect(asked).toContain('cloud.example:80');
  expect([...asked].filter((address) => /localhost|127\.0\.0\.1/.test(address))).toEqual([]);
  await app.quit();
});
