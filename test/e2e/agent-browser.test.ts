/*
 * Serves a small form from this computer and lets two callers work on it: the installed command,
 * as a local agent runs it, and the cloud, through the bridge. The command fills in the name and
 * the cloud adds the file, and the page writes both in one line, which can only come out right if
 * they share one browser. Closing is tried twice, by the tool and by quitting the app.
 */
import { execFile } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { launchApp } from '@/test/launch-app';

declare const desktopApi: import('@/common/channels/window-api').DesktopApi;

const FORM = `<title>Claims</title><label>Name <input id=who></label>
  <input type=file onchange="sent.textContent = who.value + ': ' + this.files[0].name"><p id=sent></p>`;

test('agents here and in the cloud work in one browser, and it ends with them', async () => {
  const server = createServer((_, response) => response.setHeader('content-type', 'text/html').end(FORM));
  // Port 0 lets the system pick a free one, and its number is known only once the server listens.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  onTestFinished(() => void server.close());
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;

  const app = await launchApp();
  const { page: cloud } = await app.signUp();
  const { page } = app;
  /** As an agent on this computer calls it. */
  // biome-ignore lint/suspicious/noExplicitAny: answers of every shape.
  const tool = (name: string, params = {}): Promise<any> =>
    new Promise((done, fail) => {
      // A failed command rejects with what it printed, so a refusal can be matched by its words.
      const args = ['tool', 'run', name, '--body', JSON.stringify(params), '--json'];
      const options = { env: { ...process.env, HOME: app.home }, cwd: app.home };
      execFile(join(app.home, '.brimlet/bin/brimlet'), args, options, (error, stdout, stderr) =>
        error ? fail(new Error(stdout + stderr)) : done(JSON.parse(stdout).data),
      );
    });

  // A failed call becomes undefined, which doesn't match, so the poll tries again until the
  // command answers.
  await expect
    .poll(() => tool('browserOpen', { url }).catch(() => {}))
    .toMatchObject({
      title: 'Claims',
    });
  const { snapshot } = await tool('browserSnapshot');
  const [, ref] = /\[(@e\d+)\] textbox "Name"/.exec(snapshot)!;
  await tool('browserFillRef', { ref, text: 'Ada' });

  // Only the cloud may hand files to a page, and only those that policy lets it have.
  await expect(tool('uploadFile', { filePath: '~/Documents/bill.pdf' })).rejects.toThrow("isn't available");
  const bridge = () => page.evaluate(() => desktopApi.bridgeGetStatus());
  await expect.poll(async () => (await bridge())?.state).toBe('connected');
  const { deviceId } = (await bridge())!;
  const upload = (filePath: string) =>
    cloud(`POST /bridge/devices/${deviceId}/commands`, {
      capability: 'browser',
      action: 'uploadFile',
      params: { filePath },
    });
  mkdirSync(join(app.home, 'Documents'), { recursive: true });
  writeFileSync(join(app.home, 'Documents/bill.pdf'), '1');
  // Refused before any answer to a dialog is given, though the owner is asked about the bill
  // below.
  expect(await upload('~/.ssh/id_rsa')).toMatchObject({ status: 'denied' });
  await app.desktop.answerDialog({ button: 'Allow Once' });
  expect(await upload('~/Documents/bill.pdf')).toMatchObject({ status: 'success' });
  // The name came from the command and the file from the cloud.
  expect(await tool('extractText', { selector: '#sent' })).toMatchObject({ text: 'Ada: bill.pdf' });

  expect(await tool('closeBrowser')).toMatchObject({ message: 'Browser session closed' });
  // One that is still open ends with the app.
  await tool('browserOpen', { url });
  await app.quit();
});
