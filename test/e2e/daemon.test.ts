/*
 * Checks which projects can be reached through the daemon, first from the app's window and then
 * from a client that stands in for a shell. The account has two projects in two organizations. The
 * window sees both, while a client sees one: that of the marked folder it works in, or else the
 * one the window has open.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ApiFetchRequest, ApiFetchResult } from '@/common/daemon/envelope';
import { daemonClient } from '@/test/daemon-client';
import { launchApp } from '@/test/launch-app';

/**
 * Covers just the two calls used here. The functions given to evaluate run in the page, where the
 * window carries this object.
 */
interface WindowApis {
  quarnApi: {
    fetch(request: ApiFetchRequest): Promise<ApiFetchResult>;
    setActiveProject(input: { projectId: string }): Promise<unknown>;
  };
}

test('a page and a shell reach the account through the daemon, each as far as it may', async () => {
  const app = await launchApp();
  const account = await app.signUp();
  const organization = (await account.page('POST /organizations', { name: 'Second' })).id;
  const other = (await account.page('POST /projects', { name: 'Elsewhere', organization_id: organization }))
    .id;

  const page = (path: string) =>
    app.page.evaluate((request) => (window as unknown as WindowApis).quarnApi.fetch(request), {
      path,
    } as ApiFetchRequest);
  // The app signs this computer in by itself once its user is.
  await app.page.waitForURL('**/home');
  await expect
    .poll(async () => (await page('whoami')).data)
    .toMatchObject({ user: { email: 'ada@example.com' } });
  // The project from signing up and the one created above.
  expect((await page('projects')).data).toHaveLength(2);
  expect((await page('search?q=Elsewhere')).ok).toBe(true);
  expect((await page('status')).data).toMatchObject({
    project: { id: account.project },
    scope: { source: 'none' },
  });

  const session = JSON.parse(readFileSync(join(app.home, '.brimlet/session.json'), 'utf8'));
  const folder = join(app.home, 'elsewhere');
  mkdirSync(folder);
  // This file ties the folder to the second project. The two clients below share a session and
  // differ only in their working folder.
  writeFileSync(join(folder, '.brimlet-project'), JSON.stringify({ projectId: other, orgId: organization }));
  const inside = daemonClient(session, { cwd: folder });
  expect((await inside.get('/v1/status')).body.data).toMatchObject({
    project: { id: other },
    scope: { source: 'folder' },
  });
  expect((await inside.get('/v1/projects')).body.data).toMatchObject([{ id: other }]);
  // The account owns this project too, yet from inside the folder of another it is refused and not
  // just left out of the list.
  expect((await inside.get(`/v1/projects/${account.project}`)).status).toBe(403);

  // Elsewhere the project that the window has open counts.
  await app.page.evaluate(
    (projectId) => (window as unknown as WindowApis).quarnApi.setActiveProject({ projectId }),
    account.project,
  );
  const outside = daemonClient(session, { cwd: app.home });
  expect((await outside.get('/v1/status')).body.data.scope).toMatchObject({
    source: 'active',
    projectId: account.project,
  });
  expect((await outside.get('/v1/projects')).body.data).toMatchObject([{ id: account.project }]);
  await app.quit();
});
