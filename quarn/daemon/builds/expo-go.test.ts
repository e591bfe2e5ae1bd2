/*
 * Runs the real install job in a temporary folder, with the network and the phone replaced. The
 * stubbed fetch answers the version question with JSON, and a client address with an archive that
 * the system's tar packs on the spot; it notes each of those downloads in `loaded`. The helper
 * `install` starts a job and polls it to its end, so that the tests can compare the outcome, the
 * steps taken and what is left in the cache.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getExpoGoJob, startExpoGoInstall } from './expo-go';

let folder: string;
let loaded: string[];
/** What the downloaded archive holds. */
let content: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'expo-go-'));
  loaded = [];
  content = 'Info.plist';
  const client = { iosClientUrl: 'https://clients.test/54', iosClientVersion: '54.0.7' };
  // The project's range ~54.0.10 becomes 54.0.0, which is a key here. The fallback 57.0.0 has no
  // entry, so a lost match fails instead of passing with another client.
  const data = { expoGoSdkVersion: '57.0.0', sdkVersions: { '54.0.0': client } };
  vi.stubGlobal('fetch', async (url: string) => {
    if (!url.includes('clients.test')) return Response.json({ data });
    loaded.push(url);
    writeFileSync(join(folder, content), 'plist');
    return new Response(execFileSync('tar', ['-czf', '-', '-C', folder, content]));
  });
  writeFileSync(join(folder, 'package.json'), '{"dependencies":{"expo":"~54.0.10"}}');
});
afterEach(() => {
  vi.unstubAllGlobals();
  rmSync(folder, { recursive: true });
});

async function install(refusal?: string) {
  const steps: string[] = [];
  const { jobId } = startExpoGoInstall(
    { dataFolder: folder },
    {
      platform: 'ios',
      deviceId: 'phone',
      cwd: folder,
      install: async (artifact) => {
        steps.push(readFileSync(join(artifact, 'Info.plist'), 'utf8'));
        return refusal ? { ok: false, error: refusal } : { ok: true };
      },
      // push returns the new length, so this notes the step and is ok at the same time.
      open: async () => ({ ok: steps.push('open') > 0 }),
    },
  );
  const job = await vi.waitFor(() => {
    const current = getExpoGoJob(jobId);
    expect(current?.status).toMatch(/succeeded|failed/);
    return current;
  });
  return { job, steps };
}

test('the client of the project’s version is loaded down once, and again after a phone refused it', async () => {
  const first = await install();
  expect(first.job).toMatchObject({ status: 'succeeded', clientVersion: '54.0.7', matchedProjectSdk: true });
  expect(first.steps).toEqual(['plist', 'open']);
  expect(readdirSync(join(folder, 'expo-go'))).toEqual(['ios-54.0.7']);
  expect((await install('No space left')).job).toMatchObject({ status: 'failed', error: 'No space left' });
  // The second run used the cached client. Its refusal deleted that, so the third has to download.
  expect(loaded).toHaveLength(1);
  await install();
  expect(loaded).toHaveLength(2);
});

test('what is no client is neither installed nor kept', async () => {
  content = 'error.html';
  const { job, steps } = await install();
  expect(job).toMatchObject({ status: 'failed', error: "The Expo Go download didn't finish." });
  expect([steps, existsSync(join(folder, 'expo-go/ios-54.0.7'))]).toEqual([[], false]);
});
