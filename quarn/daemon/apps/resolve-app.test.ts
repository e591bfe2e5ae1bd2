/*
 * Checks how an app or a project is matched to a folder: from the cloud's rows, from markers on
 * disk and from what was remembered earlier. The first tests use made-up paths and a fake backend;
 * the later ones point HOME at a temporary folder, which homedir() follows on Linux and macOS, and
 * lay marked folders there. In those the order counts, as folders made early are found by later
 * lookups.
 */
import { mkdirSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { listAppFolders } from './app-folder-links';
import { prepareAppFolder, prepareProjectFolder } from './app-workspace';
import { appsOnDisk, resolveAppFolder, resolveAppForFolder, resolveProjectWorkspace } from './resolve-app';

/**
 * Answers every path but /apps with the folder rows and ignores the query, so the code under test
 * must pick the right row itself. With 'down' the folder call throws while /apps still answers.
 */
const backend = (apps: string[], folders: [appId: string | null, path: string][] | 'down') => ({
  upstream: {
    call: async ({ path }: { path: string }) => {
      if (path === '/apps') return { ok: true, status: 200, data: apps.map((id) => ({ id })) };
      if (folders === 'down') throw new Error('down');
      return {
        ok: true,
        status: 200,
        data: folders.map(([web_app_id, local_path]) => ({ web_app_id, local_path })),
      };
    },
  } as unknown as UpstreamLike,
});

/**
 * The row without an app is the project's own folder, around both apps; api lies inside web, so
 * one path can fall in several rows.
 */
const two: [string | null, string][] = [
  ['web', '/p/web/'],
  ['api', '/p/web/api'],
  [null, '/p'],
];

// A name wins over the folder and is trimmed first, so ' api ' gives api although cwd is web's.
it.each([
  ['the app that was named', two, { webAppId: ' api ', cwd: '/p/web' }, { webAppId: 'api' }],
  ['the folder stood in', two, { cwd: '/p/web/src/routes' }, { webAppId: 'web' }],
  ['the innermost folder', two, { cwd: '/p/web/api/' }, { webAppId: 'api' }],
])('takes %s', async (_, folders, options, expected) => {
  expect(await resolveAppForFolder(backend(['web', 'api'], folders), 'p', options)).toEqual(expected);
});

it('refuses rather than guesses, unless there is only one app', async () => {
  // This path begins with the text /p/web but isn't inside that folder; only the row without an
  // app holds it, so the number of apps decides.
  const options = { cwd: '/p/web-admin', verb: 'publish' };
  expect(await resolveAppForFolder(backend(['web', 'api'], two), 'p', options)).toEqual({
    error: "Couldn't tell which app to publish. Run this from the app's folder, or say which app.",
  });
  expect(await resolveAppForFolder(backend(['web'], 'down'), 'p', options)).toEqual({ webAppId: 'web' });
  expect(await resolveAppForFolder(backend([], two), 'p', options)).toEqual({
    error: 'This project has no app yet.',
  });
});

it('knows where an app lies also while the cloud is away, and never takes another folder for it', async () => {
  expect(await resolveAppFolder(backend([], two), 'api')).toBe('/p/web/api');
  expect(await resolveAppFolder(backend([], two), 'blog')).toBeUndefined();

  const home = mkdtempSync(join(tmpdir(), 'brimlet-home-'));
  vi.stubEnv('HOME', home);
  const path = join(home, 'brimlet/org/shop/renamed');
  prepareAppFolder(path, { appId: 'web' });
  const away = {
    upstream: { call: async () => ({ ok: false, status: 502, errorMessage: "Couldn't reach Brimlet." }) },
  };
  expect(await resolveAppFolder(away as never, 'web')).toBe(path);
  // The linked folder doesn't exist, so the marker in the renamed one wins over the cloud's row.
  expect(await resolveAppFolder(backend([], [['web', join(home, 'brimlet/org/shop/old')]]), 'web')).toBe(
    path,
  );
  expect(await resolveAppFolder(away as never, 'api')).toBeUndefined();

  // Outside the usual place it is only known from when the cloud was there.
  const elsewhere = join(home, 'code/api');
  prepareAppFolder(elsewhere, { appId: 'api', projectId: 'p' });
  // Must run before the next lookup: it leaves the link on this computer for when the cloud is
  // away.
  await listAppFolders(backend(['api'], [['api', elsewhere]]).upstream, { webAppId: 'api' });
  expect(await resolveAppFolder(away as never, 'api')).toBe(elsewhere);
  const listed = await listAppFolders(away.upstream as never, { project: 'p' });
  expect(listed.data).toMatchObject([{ web_app_id: 'api', exists: true }]);
  expect(await appsOnDisk(away as never, 'other')).toEqual([]);
  expect(await resolveAppForFolder(away as never, 'p')).toEqual({ error: "Couldn't reach Brimlet." });
  vi.unstubAllEnvs();
});

it('finds the project beside its apps, and never takes a folder that holds more', async () => {
  const home = mkdtempSync(join(tmpdir(), 'brimlet-home-'));
  vi.stubEnv('HOME', home);
  const find = (parent: string) => {
    mkdirSync(parent, { recursive: true });
    const rows = ['web', 'api'].map((app): [string, string] => [app, join(parent, app)]);
    return resolveProjectWorkspace(backend([], rows), 'p');
  };
  const [older, marked, theirs] = [join(home, 'brimlet/older'), join(home, 'marked'), join(home, 'theirs')];
  prepareProjectFolder(marked, { projectId: 'p' });
  prepareProjectFolder(theirs, { projectId: 'another' });
  expect([await find(older), await find(marked)]).toEqual([older, marked]);
  // Neither home nor home/brimlet lies below home/brimlet, and the marker in theirs names another
  // project. The folder own must not exist yet, or findProjectFolder would return it here.
  for (const parent of [home, join(home, 'brimlet'), theirs]) expect(await find(parent)).toBeUndefined();

  const own = join(home, 'brimlet/org/shop');
  prepareProjectFolder(own, { projectId: 'p' });
  expect([await find(home), await resolveProjectWorkspace(backend([], []), 'p')]).toEqual([own, own]);
  vi.unstubAllEnvs();
});
