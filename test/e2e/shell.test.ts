/*
 * Tests what the desktop shell does around its pages. The first test collects what menu, tray and
 * window tell the page, tries ways out to the browser and the file pickers, and looks at what is
 * left on disk after quitting. The second walks through a browser sign-in in its required order:
 * start, poll, approve, poll for the consume token, consume.
 */
import { existsSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { launchApp } from '@/test/launch-app';

declare const desktopApi: import('@/common/channels/window-api').DesktopApi;
declare const quarnApi: import('@/common/channels/window-api').QuarnApi;

/**
 * Answers true if something accepts a connection on the port and false on an error. The socket is
 * destroyed once connected, so that the probe leaves no open connection behind.
 */
const isTaken = (port: number) =>
  new Promise((answer) => {
    const socket = connect(port, 'localhost', () => answer(true)).on('error', () => answer(false));
    socket.on('connect', () => socket.destroy());
  });

test('the desktop around the pages: menu, tray, pickers, addresses', async () => {
  const app = await launchApp();
  const { page, desktop, home } = app;
  expect(await isTaken(51733)).toBe(false);

  // Both listeners push into one array, which keeps the order across them. It hangs on window so
  // that later evaluate calls can read it, and a reload of the page would lose it.
  await page.evaluate(() => {
    const heard: unknown[] = [];
    Object.assign(window, { heard });
    quarnApi.onNavigate((path) => heard.push(path));
    desktopApi.onFullScreenChanged((full) => heard.push(full));
  });
  const heard = () => page.evaluate(() => (window as unknown as { heard: unknown[] }).heard);
  await app.menu('Daemon', 'Open Daemon Monitor');
  await app.tray('Log in...');
  const [main] = await desktop.windows();
  await desktop.setFullScreen(main!.id, true);
  await desktop.setFullScreen(main!.id, false);
  await expect.poll(heard).toEqual(['/settings/daemon-monitor', '/bridge?tab=login', true, false]);

  // Whatever leads out of the app opens in the user's browser, and only what a browser shows.
  const { url } = main!;
  await page.evaluate(() => {
    location.href = 'https://example.com/away';
  });
  await expect
    .poll(() => desktop.opened())
    .toContainEqual({ how: 'external', target: 'https://example.com/away' });
  expect(page.url()).toBe(url);
  const opened = await page.evaluate(() =>
    Promise.all(
      ['file:///etc/passwd', 'https://example.com/'].map((address) => desktopApi.openExternalUrl(address)),
    ),
  );
  expect(opened.map(({ success }) => success)).toEqual([false, true]);

  const note = join(home, 'note.txt');
  writeFileSync(note, 'hi');
  // The answer is prepared first, because selectFile opens the dialog and waits for it.
  await desktop.answerDialog({ paths: [note] });
  expect(await page.evaluate(() => desktopApi.selectFile())).toEqual({ path: note, name: 'note.txt' });
  expect(await page.evaluate((path) => desktopApi.classifyPaths([path, '/nope']), home)).toMatchObject([
    { type: 'directory' },
    { type: 'unknown' },
  ]);

  const socket = join(home, '.brimlet/quarn.sock');
  // The socket has to exist before quitting; otherwise its absence afterwards would prove nothing
  // about cleaning up.
  await expect.poll(() => existsSync(socket)).toBe(true);
  await app.quit();
  expect([socket, join(home, '.brimlet/session.json')].filter(existsSync)).toEqual([]);
});

test('signs in through the system browser with a secret that no page sees', async () => {
  const app = await launchApp();
  const transaction = await app.page.evaluate(() => desktopApi.desktopAuthStart());
  expect(transaction).not.toHaveProperty('clientSecret');
  const { transactionId: id } = transaction;
  expect((await app.page.evaluate((id) => desktopApi.desktopAuthPoll(id), id)).status).toBe('pending');

  // Plays the part of the system browser: the approval goes from the test straight to the cloud,
  // and the app learns of it by polling.
  const approved = await fetch(`${app.cloud.url}/desktop-auth/transactions/${id}/approve`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ email: 'ada@example.com' }),
  });
  expect(approved.ok).toBe(true);
  const tokens = await app.page.evaluate(async (id) => {
    const { consumeToken } = await desktopApi.desktopAuthPoll(id);
    return desktopApi.desktopAuthConsume(id, consumeToken!);
  }, id);
  expect(tokens.accessToken).toBeTruthy();
  // Consuming uses the transaction up, so a further poll has to fail instead of handing out a
  // token again.
  await expect(app.page.evaluate((id) => desktopApi.desktopAuthPoll(id), id)).rejects.toThrow(
    'Desktop sign-in request is unavailable',
  );
  await app.quit();
});
