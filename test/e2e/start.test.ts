/*
 * Covers how the app starts, starts again and fails to start, and how its session outlives a cloud
 * that is away or answers with errors. The tests launch real apps, often a second one on the home
 * folder of the first, to see what was kept. Cloud trouble is made with faults that are added and
 * removed while the page is open. The last test needs no app: it runs two plain Node processes
 * that share one local cloud, and kills the one that owns it.
 */
import { spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { SESSION_COOKIE } from '@/common/session-cookie';
import { signUpComputer } from '@/stand-ins/cloud/test-account';
import { freePort } from '@/system/loopback';
import { fakeAgents, say } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';

test('a new person meets the sign-in page, signs up, and is still there after a restart', async () => {
  const app = await launchApp();
  await app.page.getByRole('heading', { name: 'Welcome to Brimlet' }).waitFor();
  await app.screenshot('sign-in');

  // One data folder belongs to one app.
  await expect(launchApp({ home: app.home })).rejects.toThrow(
    /already running with the data folder .* Close it first/,
  );

  await app.signUp();
  await app.page.waitForURL('**/home');
  // The channel names are read from the source, so a new request() is checked without a change
  // here. The path is relative, so the tests have to run from the root of the repository.
  const windowApi = readFileSync('common/channels/window-api.ts', 'utf8');
  const channels = [...windowApi.matchAll(/request\(\s*'([^']+)'/g)].map(([, channel = '']) => channel);
  // Guards the pattern above: if it no longer matched the source, the list would be empty and the
  // next check would prove nothing.
  expect(channels).toContain('quarn:apiFetch');
  await expect.poll(() => app.desktop.unanswered(channels)).toEqual([]);
  await app.quit();

  const again = await launchApp({ home: app.home });
  await again.page.waitForURL('**/home');
  await again.quit();
});

test('an app that was started again takes work in its first second', async () => {
  const agents = fakeAgents({ only: ['claude'] });
  agents.turn('claude', [say('All renamed.')], { when: 'Rename my photos' });
  const first = await launchApp({ path: [agents.bin] });
  await first.signUp();
  await first.page.getByRole('button', { name: 'Skip for now' }).click();
  await first.page.getByRole('dialog').waitFor({ state: 'detached' });
  await first.quit();

  // As on a busy computer.
  agents.answers('claude', { '--version': { stdout: '2.0.0 (Claude Code)\n', waitMs: 5_000 } });
  // The version check now takes five seconds, so the message below is sent while the app can't yet
  // know its agent. It must be kept and worked on, not refused.
  const app = await launchApp({ home: first.home, path: [agents.bin] });
  const { page } = app;
  await page.getByRole('textbox', { name: 'Message' }).focus();
  await page.keyboard.type('Rename my photos');
  await page.keyboard.press('Enter');
  await page.waitForURL(/\/dashboard\?taskId=/);
  await page.getByText('All renamed.').first().waitFor();
  await app.quit();
});

/** Long ago, as after a night with the lid closed, unless another time is given in seconds since 1970. */
async function letSessionRunOut(page: Page, expires_at = 1_000_000_000): Promise<void> {
  const cookies = await page.context().cookies();
  // The session may be cut into several cookies whose names begin alike. Sorted by name and
  // joined, their values give one text: "base64-" followed by the JSON in base64url.
  const pieces = cookies
    .filter(({ name }) => name.startsWith(SESSION_COOKIE))
    .sort((a, b) => a.name.localeCompare(b.name));
  const kept = pieces.map(({ value }) => value).join('');
  const session = JSON.parse(Buffer.from(kept.replace('base64-', ''), 'base64url').toString());
  session.expires_at = expires_at;
  let changed = `base64-${Buffer.from(JSON.stringify(session)).toString('base64url')}`;
  for (const piece of pieces) {
    // The new text is laid into the old pieces, each as long as before. This works because one
    // ten-digit time replaces another, so the whole keeps its length. A longer text would lose its
    // end, as no piece is added.
    await page.context().addCookies([{ ...piece, value: changed.slice(0, piece.value.length) }]);
    changed = changed.slice(piece.value.length);
  }
}

test('without a connection the app says so at once, and goes on by itself when the cloud is back', async () => {
  const app = await launchApp();
  const { page } = app;
  await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  // In this order: a page that can reach the cloud renews its session at once.
  const away = app.cloud.faults.add({ path: '*', drop: true });
  await letSessionRunOut(page);
  const hint = page.getByText('Brimlet’s cloud can’t be reached right now.');
  for (const path of ['/', '/projects']) {
    await page.goto(new URL(path, page.url()).href);
    await hint.waitFor();
    // The slash becomes a dash, so the pictures are called "cloud-away-" and
    // "cloud-away-projects".
    await app.screenshot(`cloud-away${path.replace('/', '-')}`);
  }
  app.cloud.faults.remove(away.id);
  // A service that is only just back fails once more. That ends no session.
  app.cloud.faults.add({ method: 'POST', path: '/auth/v1/token*', status: 500, body: {}, times: 1 });
  // The loop ended on /projects, and nothing is clicked or loaded here: the page has to recover by
  // itself.
  await page.getByRole('heading', { name: 'Projects' }).waitFor();

  // Neither does one that fails in the middle of work, for the pages or for this computer's cloud agents.
  const { n: before = 0 } = app.cloud.requests.list().at(-1) ?? {};
  // Gives the status of each renewal since the request numbered `before`, so the failures from the
  // first half don't count.
  const renewals = () =>
    app.cloud.requests.list({ after: before, path: '/auth/v1/token' }).map(({ status }) => status);
  for (const status of [500, 429])
    app.cloud.faults.add({ method: 'POST', path: '/auth/v1/token*', status, body: {}, times: 1 });
  // A minute is left: the session hasn't run out, but it is near enough to its end to be renewed
  // while the person goes on working.
  await letSessionRunOut(page, Math.floor(Date.now() / 1000) + 60);
  await page.getByRole('link', { name: 'Home' }).first().click();
  // The order doesn't matter and more renewals may come. What counts is that both failures were
  // met and a later or other try went through.
  await expect.poll(renewals).toEqual(expect.arrayContaining([500, 429, 200]));
  await page.getByRole('link', { name: 'Settings' }).click();
  await page.getByRole('heading', { name: 'Settings' }).first().waitFor();
  // Looks at the requests of the whole test, so neither the outage nor the failed renewals may
  // have logged this computer out.
  expect(app.cloud.requests.list({ path: '/bridge/logout' })).toEqual([]);
  await app.quit();
});

test('an app that can’t start says what to do and leaves nothing behind', async () => {
  const app = await launchApp();
  await app.quit();
  const start = (env: Record<string, string>) => launchApp({ home: app.home, env });
  // /bin/false ends at once, which stands for a browser that dies while the app is starting.
  await expect(start({ DESKTOP_BROWSER: '/bin/false' })).rejects.toThrow(
    /\/bin\/false, has ended\. Start the app again/,
  );
  // A plain file stands where the settings folder should be, so no folder can be made in it,
  // whatever rights the user has.
  const file = join(app.home, 'a-file');
  writeFileSync(file, '');
  await expect(start({ XDG_CONFIG_HOME: file })).rejects.toThrow(
    /can't write its data folder .* Make it writable/,
  );
});

test('two starts at once share a local cloud; when one is killed, the other has one of its own, which ends with it', async () => {
  const url = `http://127.0.0.1:${await freePort()}`;
  // The import is resolved against the working folder, as the script comes from the command line.
  // The idle timer keeps the process alive after "ready", so that it ends only when it is killed.
  const script = `
    import { ensureLocalCloud } from './scripts/tools/cloud.mjs';
    await ensureLocalCloud('${url}', process.env);
    console.log('ready');
    setInterval(() => {}, 1000);`;
  const data = mkdtempSync(join(tmpdir(), 'cloud-'));
  const env = { ...process.env, BRIMLET_CLOUD_DATA: data, BRIMLET_CLOUD_WORKFLOW_PORT: '0' };
  // Each entry is an object that its listeners go on adding to, so later checks see text that was
  // printed after this map was done.
  const starts = [1, 2].map(() => {
    const child = spawn(process.execPath, ['--input-type=module', '-e', script], { env });
    const start = { child, said: '' };
    for (const stream of [child.stdout, child.stderr])
      stream.on('data', (text) => {
        start.said += text;
      });
    return start;
  });
  // A letter is read where the cloud was started.
  const whoseLetter = async () => {
    // Asks for a password letter and looks for the process that printed it. A failed request is
    // swallowed because there may be no cloud for a moment after the kill. The result is then -1
    // and the poll asks again.
    const body = JSON.stringify({ email: 'ada@example.com' });
    const headers = { 'content-type': 'application/json' };
    await fetch(`${url}/auth/v1/recover`, { method: 'POST', headers, body }).catch(() => {});
    return starts.findIndex(({ said }) => said.includes('Reset your password'));
  };
  try {
    for (const start of starts) await expect.poll(() => start.said).toContain('ready');
    await signUpComputer(url, 'ada@example.com');
    await expect.poll(whoseLetter).not.toBe(-1);

    // Taking the owner out leaves the other process at index 0. That is why the poll below waits
    // for 0: the survivor has to print a letter of its own, from a cloud it started itself.
    const [owner] = starts.splice(await whoseLetter(), 1);
    owner?.child.kill('SIGKILL');
    await expect.poll(whoseLetter).toBe(0);
  } finally {
    // Runs after a failed expectation, too, so that no process with an endless timer is left over.
    for (const { child } of starts) child.kill('SIGKILL');
  }
  // Any answer, even an error page, gives a Response and not "gone". So this waits until nothing
  // listens at the address any more.
  await expect.poll(() => fetch(url).catch(() => 'gone')).toBe('gone');
});
