/*
 * Runs Hosting with real folders, ports and a child process, and reads its answers through fetch.
 * Each test opens a port under a name, passes what arrives there to hosting.serve, and closes the
 * hosting when it is finished.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Hosting } from './hosting';
import type { DeploymentRow } from './rows';

test('an app of documents alone leads to them from its address', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'cloud-site-'));
  const hosting = new Hosting(
    () => ({}),
    () => {},
  );
  onTestFinished(() => {
    hosting.close();
    rmSync(folder, { recursive: true });
  });
  const deployment = { site: { kind: 'files', folder, isCode: true } } as DeploymentRow;
  const port = await hosting.open(
    'menu',
    (request, response) => hosting.serve(deployment, request, response),
    null,
  );
  const get = async (path: string) => {
    const answer = await fetch(`http://127.0.0.1:${port}${path}`);
    return { status: answer.status, text: await answer.text() };
  };
  // The folder is still empty, so there is neither an index page nor a document to list.
  expect(await get('/')).toMatchObject({ status: 404 });
  // Only the first is listed: AGENTS.md has the wrong ending, and .draft.pdf begins with a dot.
  for (const name of ['Menü & Karte.pdf', 'AGENTS.md', '.draft.pdf']) writeFileSync(join(folder, name), name);
  const { status, text } = await get('/');
  expect([status, text.match(/<a .*?<\/a>/g)]).toEqual([
    200,
    ['<a href="/Men%C3%BC%20%26%20Karte.pdf">Menü &amp; Karte.pdf</a>'],
  ]);
  expect(await get('/Men%C3%BC%20%26%20Karte.pdf')).toEqual({ status: 200, text: 'Menü & Karte.pdf' });
  expect(await get('/other')).toMatchObject({ status: 404 });
});

test('a program is reached at the port that its arguments name', async () => {
  const log = () => {};
  const hosting = new Hosting(() => ({}), log);
  onTestFinished(() => hosting.close());
  // The program listens on its last argument, which Hosting replaces for "$PORT" with the port it
  // chose.
  const code = `require('http').createServer((_, answer) => answer.end('Built')).listen(process.argv.at(-1), 'localhost')`;
  const args = ['-e', code, '--', '--port', '$PORT'];
  const site = { kind: 'program', folder: tmpdir(), command: process.execPath, args };
  const deployment = { id: 'bakery', site } as DeploymentRow;
  const port = await hosting.open(
    'bakery',
    (request, response) => hosting.serve(deployment, request, response),
    null,
  );
  // The first request starts the program and waits until its port opens, so no retry is needed
  // here.
  expect(await (await fetch(`http://127.0.0.1:${port}`)).text()).toBe('Built');
});
