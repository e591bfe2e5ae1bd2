import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, vi } from 'vitest';
import { activeRuns, getActiveRun } from '@/quarn/daemon/runs/active-runs';
import { type CloudOptions, startCloud } from '@/stand-ins/cloud';
import { signUpComputer } from '@/stand-ins/cloud/test-account';
import { startTestDaemon, type TestDaemonOptions } from './daemon-client';

/**
 * A computer whose owner is signed in: an empty home folder, a cloud of its own with one account and project, and the
 * daemon. Ends by itself after the last test of the file.
 *
 *     const { home, account, daemon } = await startComputer();
 */
export async function startComputer({
  env = {},
  desktop,
}: Pick<CloudOptions, 'env'> & Pick<TestDaemonOptions, 'desktop'> = {}) {
  const home = mkdtempSync(join(tmpdir(), 'computer-'));
  vi.stubEnv('HOME', home);
  const cloud = await startCloud({ port: 0, dataFolder: join(home, 'cloud'), env, testing: true });
  const account = await signUpComputer(cloud.url, 'jane@example.com');
  const { bridgeToken, project: projectId } = account;
  const daemon = await startTestDaemon({
    cloud: { url: cloud.url, bridgeToken },
    projectId,
    desktop,
    hooks: { getActiveRun },
  });
  afterAll(async () => {
    activeRuns.clear();
    daemon.stop();
    await cloud.close();
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true, force: true });
  });
  return { home, cloud, account, daemon };
}
