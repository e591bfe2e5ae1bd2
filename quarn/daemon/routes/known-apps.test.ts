/*
 * Checks that the daemon still knows which apps belong to a caller when the cloud fails or is
 * slow. Each case sets up an app in the own project and one in another, asks for both while the
 * cloud is well, then breaks the cloud and asks again as a shell in the app's folder and as a run.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { APP_MARKER } from '@/common/daemon/folder-project.pure';
import { prepareAppFolder } from '@/quarn/daemon/apps/app-workspace';
import { type ActiveRun, activeRuns } from '@/quarn/daemon/runs/active-runs';
import { startComputer } from '@/test/computer';

const { home, cloud, account, daemon } = await startComputer();

/** An app of a project with its code in a folder, as the owner's pages know it. */
async function appIn(projectId: string, name: string) {
  const app = await account.computer('POST /quarn/apps', { projectId, type: 'web', name });
  const folder = join(home, 'code', name);
  mkdirSync(join(home, 'code'), { recursive: true });
  // Folder and record have to name the same app: one ties the code on disk to it, the other tells
  // the cloud where that code lies.
  prepareAppFolder(folder, { appId: app.id, projectId });
  await account.computer('PUT /quarn/app-folders', { projectId, webAppId: app.id, localPath: folder });
  return { id: app.id as string, folder };
}

/** Nobody waits for it that long. */
const SLOW_MS = 40_000;

test.each([
  ['out of reach', { status: 503 }],
  ['slow', { delayMs: SLOW_MS }],
])(
  'with the cloud %s, a shell and a run reach the apps that were theirs, and no other',
  async (how, fault) => {
    // Both cases share one home and one account, so the name carries the case, as in
    // `shop-out-of-reach`.
    const own = await appIn(account.project, `shop-${how.replaceAll(' ', '-')}`);
    const other = await account.page('POST /projects', {
      name: 'Elsewhere',
      organization_id: (await account.page('POST /organizations', { name: 'Second' })).id,
    });
    const theirs = await appIn(other.id, `theirs-${how.replaceAll(' ', '-')}`);
    // Put straight into the map that the daemon reads, so no agent has to be started.
    activeRuns.set('mine', {
      projectId: account.project,
      cwd: own.folder,
      startedAt: 0,
      autonomy: 'auto',
    } as ActiveRun);
    const shell = daemon.as({ cwd: own.folder });
    const run = daemon.as({ runId: 'mine' });
    // Has to come before the fault, while the cloud can still say whose app this is.
    expect((await shell.get(`/v1/apps/${own.id}/reports`)).status).toBe(200);
    // The owner's pages have seen the other one, too.
    await daemon.get(`/v1/apps?project=${other.id}`);
    await daemon.get(`/v1/app-folders?project=${other.id}`);

    // Whoever writes another app's name into a marker gains nothing by it.
    const forged = join(home, 'code', 'forged');
    mkdirSync(forged, { recursive: true });
    writeFileSync(join(forged, APP_MARKER), JSON.stringify({ appId: theirs.id, projectId: account.project }));

    cloud.faults.add({ path: '*', ...fault });
    const started = Date.now();
    expect(await shell.get(`/v1/apps/${own.id}/reports`)).toMatchObject({ status: 200 });
    expect(await shell.get(`/v1/apps/${own.id}/schedule`)).toMatchObject({ status: 200 });
    expect(await run.get(`/v1/dev-server?webAppId=${own.id}`)).toMatchObject({ status: 200 });
    // Three answers together took less than one delay, so none of them waited for the slow cloud.
    expect(Date.now() - started).toBeLessThan(SLOW_MS);
    expect((await run.get(`/v1/apps/${theirs.id}/reports`)).status).toBe(403);
    // The next case needs a working cloud to set up its apps.
    cloud.faults.remove();
  },
);
