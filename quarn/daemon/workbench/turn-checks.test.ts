import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { filesNow, recordTurn } from '@/quarn/daemon/shipping/turn-record';
import { markRestorePoint } from '@/quarn/daemon/shipping/undo';
import { verifyTurn } from './turn-checks';

let home: string;
let app: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'turn-checks-'));
  vi.stubEnv('HOME', home);
  app = join(home, 'brimlet/org/shop/cakes');
  lay('.brimlet-app', '{"appId": "a1"}');
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

function lay(name: string, text: string): void {
  mkdirSync(dirname(join(app, name)), { recursive: true });
  writeFileSync(join(app, name), text);
}

const checks = (...verify: string[]) => lay('package.json', JSON.stringify({ brimlet: { verify } }));
const PRICES = 'grep -q cents prices.txt';

const cloud = { call: async () => ({ ok: true, status: 200, data: {} }) } as never;
const never = new AbortController().signal;

/** A turn of an agent that makes these changes, and what its checks find. */
async function turn(change: () => void, folder = app) {
  const { ref: begin } = (await markRestorePoint(folder, 'a change'))!;
  change();
  await recordTurn(folder, begin, (await filesNow(folder))!);
  const touched = [{ folder, begin, files: ['page.html'] }];
  const { ok, ran, note = '', checks } = await verifyTurn(cloud, { folder, touched }, never);
  return { ok, ran, failed: checks.filter((check) => !check.ok).map(({ name }) => name), note };
}
const rewrite = () => lay('page.html', String(Math.random()));

test('what failed before a turn is none of its faults, and what an agent broke stays one', async () => {
  lay('prices.txt', 'euros');
  checks('true', PRICES);
  const older = { ok: true, ran: true, failed: [], note: expect.stringContaining(PRICES) };
  expect(await turn(rewrite)).toEqual(older);
  expect(await turn(rewrite)).toEqual(older);

  lay('prices.txt', 'cents');
  expect(await turn(rewrite)).toMatchObject({ ok: true, note: '' });
  const fault = { ok: false, ran: true, failed: [PRICES], note: '' };
  expect(await turn(() => lay('prices.txt', 'dollars'))).toEqual(fault);
  // Also for the next one, whoever has changed something else meanwhile.
  rewrite();
  expect(await turn(rewrite)).toEqual(fault);
  expect(await turn(() => lay('prices.txt', 'cents'))).toMatchObject({ ok: true });
  lay('prices.txt', 'pounds');
  expect(await turn(rewrite)).toEqual(older);
});

test('a new app is held to its checks from the beginning, and so is any that gets new ones', async () => {
  const fault = { ok: false, failed: [PRICES] };
  expect(await turn(() => checks(PRICES))).toMatchObject(fault);
  expect(await turn(rewrite)).toMatchObject(fault);

  // It begins with what Brimlet has put there.
  app = join(home, 'brimlet/org/shop/jam');
  lay('.brimlet-app', '{"appId": "a3"}');
  checks(PRICES);
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a', ...args], { cwd: app });
  git('init', '-q');
  git('add', '.');
  git('commit', '-qm', 'Start');
  expect(await turn(rewrite)).toMatchObject(fault);

  app = join(home, 'brimlet/org/shop/tea');
  lay('.brimlet-app', '{"appId": "a2"}');
  checks('true');
  expect(await turn(rewrite)).toMatchObject({ ok: true, note: '' });
  expect(await turn(() => checks('true', PRICES))).toMatchObject(fault);
});

test('an earlier version is checked with what was installed for it', async () => {
  lay('.gitignore', 'node_modules\n.env\n');
  lay('node_modules/bakery/index.js', 'module.exports = 7');
  lay('.env', 'OVEN=hot');
  lay('order.js', `if (require('bakery') !== 7) throw 1`);
  checks('grep hot .env && git rev-parse HEAD && node order.js');
  expect(await turn(() => lay('order.js', 'throw 2'))).toMatchObject({ ok: false });
});

test('an earlier version finds what it shares with others in a repository of its owner', async () => {
  app = join(home, 'code/packages/cakes');
  lay('../../shared.txt', 'flour');
  lay('.brimlet-app', '{"appId": "a4"}');
  lay('prices.txt', 'cents');
  checks(`grep flour ../../shared.txt && ${PRICES}`);
  for (const folder of [join(home, 'code'), app]) execFileSync('git', ['init', '-q'], { cwd: folder });
  expect(await turn(() => lay('prices.txt', 'euros'))).toMatchObject({ ok: false });
});

test('only apps in which something has changed are checked', async () => {
  const project = join(home, 'brimlet/org/shop');
  writeFileSync(join(project, '.brimlet-project'), '{"projectId": "p"}');
  checks('false');
  const touched = (...files: string[]) => ({ folder: project, touched: [{ folder: project, files }] });
  expect(await verifyTurn(cloud, touched('aunt.md'), never)).toMatchObject({ ok: true, ran: false });
  const tea = join(project, 'tea');
  mkdirSync(tea);
  writeFileSync(join(tea, 'package.json'), '{"brimlet": {"verify": ["true"]}}');
  const { checks: rows } = await verifyTurn(cloud, touched('aunt.md', 'tea/menu.md'), never);
  expect(rows.map(({ name }) => name)).toEqual(['tea: true']);
});

test('in somebody’s own folder, of which nothing is kept, what fails is only mentioned', async () => {
  const folder = join(home, 'code');
  app = join(folder, 'pies');
  checks('true', PRICES);
  const work = (file: string) => ({ folder, touched: [{ folder, files: [file] }] });
  expect(await verifyTurn(cloud, work('aunt.md'), never)).toMatchObject({ ok: true, ran: false });
  const { ok, checks: rows, note } = await verifyTurn(cloud, work('pies/menu.md'), never);
  expect([ok, rows.map(({ name }) => name), note]).toEqual([
    true,
    ['pies: true'],
    expect.stringContaining(`pies: ${PRICES}`),
  ]);
});

test('what an app’s kind promises of a script is checked once, and needs none', async () => {
  const spec = { id: 'build', name: 'It builds', kind: 'command', command: 'npm run build --if-present' };
  const kind = {
    call: async () => ({ ok: true, status: 200, data: { manifest: { verify: [spec] } } }),
  } as never;
  const work = { folder: app, webAppId: 'a1', touched: [{ folder: app, files: ['page.html'] }] };
  for (const [scripts, names] of [
    [{ build: 'true' }, ['build']],
    [{ dev: 'node server.js' }, ['It builds']],
  ] as const) {
    lay('package.json', JSON.stringify({ scripts }));
    const { ok, checks: rows } = await verifyTurn(kind, work, never);
    expect([ok, rows.map(({ name }) => name)]).toEqual([true, names]);
  }
});
