/*
 * Runs real dev servers in a temporary home and checks which page errors are blamed on a turn and
 * which are only mentioned. Each app helper marks a restore point, may look at the page before the
 * turn, changes a file and then asks for the verdict. A fake window supplies the errors, so the
 * server's own answer doesn't matter. The restore point must be marked before either look, because
 * both compare against it.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startDevServer, stopAllDevServers } from '@/quarn/daemon/apps/dev-servers';
import type { Desktop } from '@/quarn/daemon/server/types';
import { filesNow, recordTurn } from '@/quarn/daemon/shipping/turn-record';
import { markRestorePoint } from '@/quarn/daemon/shipping/undo';
import { appWithOwnPort } from '@/test/own-app-port';
import { checkTurnPage, lookBeforeTurn } from './turn-page';

const home = mkdtempSync(join(tmpdir(), 'turn-page-'));
beforeAll(() => void vi.stubEnv('HOME', home));
afterAll(async () => {
  // The servers run inside the temporary home, so they stop before it is deleted.
  await stopAllDevServers();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

const never = new AbortController().signal;
const SERVER = `require('http').createServer((_, response) => response.end()).listen(process.env.PORT)`;

/** A page that says these errors. */
const saying = (...errors: string[]) => {
  // The errors are reported while the page loads, through the same console event a real window
  // would use.
  const openPageWindow: Desktop['openPageWindow'] = (_size, events) => ({
    async load() {
      for (const text of errors) events?.console?.({ level: 'error', text, source: '', line: 1 });
    },
    loadFile: async () => {},
    title: () => '',
    capture: async () => Buffer.from(''),
    close() {},
  });
  return { dataFolder: home, desktop: { openPageWindow } };
};

async function appWith(files: Record<string, string>) {
  const webAppId = await appWithOwnPort();
  const folder = join(home, 'code', webAppId);
  const lay = (name: string, text: string) => writeFileSync(join(folder, name), text);
  // Being recursive, this creates the app's folder too, so it precedes the first `lay`.
  mkdirSync(join(folder, 'node_modules'), { recursive: true });
  // The page check finds an app's folder by the `appId` in its marker.
  lay('.brimlet-app', JSON.stringify({ appId: webAppId }));
  for (const [name, text] of Object.entries(files)) lay(name, text);
  let begin = '';
  return {
    lay,
    run: () => startDevServer({ webAppId, kind: 'web', cwd: folder }),
    begins: async () => {
      begin = (await markRestorePoint(folder, 'a change'))!.ref;
    },
    isLookedAt: (...errors: string[]) =>
      lookBeforeTurn(saying(...errors), webAppId, [{ folder, begin }], never),
    async ends(...errors: string[]) {
      await recordTurn(folder, begin, (await filesNow(folder))!);
      const work = { webAppId, touched: [{ folder, begin, files: ['page.html'] }], since: 0 };
      // Without a running server the check returns undefined and this destructuring throws, so
      // `run` comes first.
      const { ok, issues } = (await checkTurnPage(saying(...errors), work, never))!;
      return [ok, ...issues.map(({ text }) => text)];
    },
  };
}

const FILES = { 'package.json': '{"scripts": {"start": "node server.js"}}', 'server.js': SERVER };

test('what was wrong with a page that somebody brought along is only mentioned, and what an agent broke is not', async () => {
  const seen = await appWith(FILES);
  await seen.run();
  await seen.begins();
  await seen.isLookedAt('old at :1');
  seen.lay('page.html', '1');
  // Digits are levelled before comparing, so "old at :1" and "old at :2" count as one known issue
  // and only "new" remains.
  expect(await seen.ends('old at :2', 'new')).toEqual([false, 'new']);
  // It stays their fault for the next one.
  await seen.begins();
  // A list is already stored for this folder, so this look returns early and "new" isn't excused.
  await seen.isLookedAt('old at :2', 'new');
  seen.lay('page.html', '2');
  expect(await seen.ends('old at :2', 'new')).toEqual([false, 'new']);
  // With nothing but known issues left, the verdict turns to ok yet still lists them.
  expect(await seen.ends('old at :2')).toEqual([true, 'old at :2']);

  // An agent that was quicker may have brought it about; nobody knows.
  const quick = await appWith(FILES);
  await quick.run();
  await quick.begins();
  quick.lay('page.html', '1');
  // The file has changed since the restore point, so "broken" isn't noted; the first `ends` below
  // stores "slow" as the older issue instead.
  await quick.isLookedAt('broken');
  expect(await quick.ends('slow')).toEqual([true, 'slow']);
  expect(await quick.ends('slow', 'broken')).toEqual([false, 'broken']);

  const made = await appWith({});
  // The restore point precedes the app's files, so the app counts as made by the agent and nothing
  // is excused.
  await made.begins();
  for (const [name, text] of Object.entries(FILES)) made.lay(name, text);
  await made.run();
  expect(await made.ends('new')).toEqual([false, 'new']);
}, 60_000);
