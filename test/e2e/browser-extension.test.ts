/*
 * Connects a second browser, standing for the owner's own, to the app through its extension, and
 * uses it as agents do, with the command line tool. A local server gives a form to work on. The
 * owner's tab holds half-typed text throughout, which shows whether agents leave it alone. Access
 * begins with the owner's consent, ends on disconnecting, and begins again only when the owner
 * connects anew.
 */
import { execFile } from 'node:child_process';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { freePort } from '@/system/loopback';
import { startOwnersBrowser } from '@/test/browser-extension/start';
import { launchApp } from '@/test/launch-app';

/**
 * Browsers offer elements with an id as global names, which is how the button reaches sent and
 * who. The same ids serve as refs for the tools.
 */
const FORM = `<title>Claims</title><input id=who><button id=send onclick="sent.textContent = who.value">Send</button>
  <p id=sent></p>`;

test('agents work in the owner’s own browser once they are let in, and until they are sent away', async () => {
  const server = createServer((_, response) => response.setHeader('content-type', 'text/html').end(FORM));
  // Port 0 lets the system pick a free one, which is why the address is read only afterwards.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  onTestFinished(() => void server.close());
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  // The app and the extension are told the same ports, so that they find each other and no other
  // running app.
  const ports = [await freePort(), await freePort()];

  const app = await launchApp({ env: { BRIMLET_EXTENSION_PORTS: ports.join() } });
  await app.signUp();
  const { page } = app;
  // biome-ignore lint/suspicious/noExplicitAny: answers of every shape.
  const tool = (name: string, params = {}): Promise<any> =>
    new Promise((done, fail) => {
      // HOME points the tool at this test's app. Without a shell in between, the JSON arrives as
      // one argument. A failure rejects with all that was printed, so that its wording can be
      // checked.
      const args = ['tool', 'run', name, '--body', JSON.stringify(params), '--json'];
      const options = { env: { ...process.env, HOME: app.home }, cwd: app.home };
      execFile(join(app.home, '.brimlet/bin/brimlet'), args, options, (error, stdout, stderr) =>
        error ? fail(new Error(stdout + stderr)) : done(JSON.parse(stdout).data),
      );
    });

  const owner = await startOwnersBrowser(ports);
  onTestFinished(owner.end);
  const [mine] = owner.context.pages();
  await mine!.goto(`${url}mine`);
  await mine!.fill('#who', 'half a letter');
  await app.desktop.answerDialog({ button: 'Connect' });
  // Until the extension is connected the tool fails, which counts as no answer yet and is tried
  // again.
  await expect.poll(() => tool('browserListTabs').catch(() => {})).toMatchObject({ count: 1 });

  // Listening starts before the tab is opened, as the event could otherwise pass unheard.
  const opened = owner.context.waitForEvent('page');
  await tool('browserOpen', { url });
  // Opening a page in the owner's tab would have lost this text.
  expect(await mine!.inputValue('#who')).toBe('half a letter');
  const agents = await opened;
  // Of a tab that the extension has opened, the test's own line to it may know neither address nor elements.
  const border = () => agents.evaluate(() => document.documentElement.getAttribute('agent-border'));
  await expect.poll(border).toBe('blue');
  await tool('browserFillRef', { ref: 'who', text: 'Ada' });
  await tool('browserClickRef', { ref: 'send' });
  expect(await tool('extractText', { selector: '#sent' })).toMatchObject({ text: 'Ada', url });
  // Not awaited yet: the command waits for the owner's answer, which comes on the next line.
  const mineStays = tool('browserCloseTab', { url: 'mine' });
  await app.desktop.answerDialog({ button: 'Keep Open' });
  await expect(mineStays).rejects.toThrow("didn't allow closing it");
  await expect(tool('browserOpen', { url: 'file:///etc/hosts' })).rejects.toThrow("can't be opened");

  await page.goto(new URL('/bridge?tab=browser', page.url()).href);
  await page.getByRole('tab', { name: 'Browser' }).click();
  await app.screenshot('browser-extension');
  await page.getByRole('button', { name: 'Disconnect' }).click();
  // It comes back by itself, and stays outside.
  await page.getByText('An extension wants to connect').waitFor();
  await app.screenshot('browser-extension-waiting');
  // The border marks a tab that agents may use, so it has to go with them.
  expect(await border()).toBeNull();
  await expect(tool('browserListTabs')).rejects.toThrow('No browser connected');
  // Exact, because "Disconnect" contains this name as well.
  await page.getByRole('button', { name: 'Connect', exact: true }).click();
  await page.getByRole('button', { name: 'Disconnect' }).waitFor();
  // The owner's tab, which was kept open, and the one the agents had opened.
  expect((await tool('browserListTabs')).count).toBe(2);
  await app.quit();
});
