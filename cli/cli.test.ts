import { execFile } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startCloud } from '@/stand-ins/cloud';
import { signUp, type TestAccount } from '@/stand-ins/cloud/test-account';
import { startTestDaemon, type TestDaemon } from '@/test/daemon-client';

/** The bundled tool as a program of its own, against a real daemon with a real cloud behind it. */
const home = mkdtempSync(join(tmpdir(), 'brimlet-tool-'));
const script = join(home, 'brimlet.js');
let cloud: Awaited<ReturnType<typeof startCloud>>;
let account: TestAccount;
let daemon: TestDaemon;

beforeAll(async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  await build({
    entryPoints: ['cli/index.ts'],
    bundle: true,
    platform: 'node',
    format: 'cjs',
    outfile: script,
  });
  cloud = await startCloud({ port: 0, dataFolder: join(home, 'cloud'), env: {} });
  account = await signUp(cloud.url, 'ada@example.com');
  daemon = await startTestDaemon({
    cloud: { url: cloud.url, bridgeToken: account.bridgeToken },
    projectId: account.project,
  });
  mkdirSync(join(home, '.brimlet'));
  writeFileSync(join(home, '.brimlet', 'session.json'), JSON.stringify(daemon.daemon.getSession()));
});

afterAll(async () => {
  daemon?.stop();
  await cloud?.close();
  rmSync(home, { recursive: true, force: true });
});

interface Ran {
  code: number;
  out: string;
  err: string;
}

function brimlet(args: string[], env: Record<string, string> = {}, cwd = home): Promise<Ran> {
  return new Promise((done) => {
    const child = execFile(
      process.execPath,
      [script, ...args],
      { cwd, env: { HOME: home, USERPROFILE: home, NODE_ENV: 'production', ...env } },
      (_error, out, err) => done({ code: child.exitCode ?? -1, out, err }),
    );
  });
}

test('a shell in a project folder sees its own organization and no other', async () => {
  const stranger = await signUp(cloud.url, 'eve@example.com');
  const folder = join(home, 'shop');
  mkdirSync(folder);
  expect(await brimlet(['project', 'use', account.project], {}, folder)).toEqual({
    code: 0,
    out: 'This folder now belongs to My first project.\n',
    err: '',
  });

  expect((await brimlet(['whoami'], {}, folder)).out).toMatch(/ada@example\.com[\s\S]*My first project/);
  expect((await brimlet(['status'], {}, folder)).out).toMatch(/because of this folder/);
  const projects = JSON.parse((await brimlet(['project', 'list', '--json'], {}, folder)).out);
  expect(projects).toMatchObject({ ok: true, data: [{ id: account.project }] });

  const refused = await brimlet(['project', '--project', stranger.project], {}, folder);
  expect(refused).toMatchObject({
    code: 4,
    out: '',
    err: expect.stringMatching(/works inside one organization/),
  });
});

test('says in one sentence what is wrong when the app is closed', async () => {
  const empty = mkdtempSync(join(tmpdir(), 'brimlet-tool-'));
  expect(await brimlet(['whoami'], { HOME: empty }, empty)).toEqual({
    code: 3,
    out: '',
    err: 'Brimlet is not running on this computer. Open the app, then try again.\n',
  });
});
