/*
 * Checks on a real temporary disk how folders of projects, apps and agents are named, claimed by
 * marker files and found again. Each test gets its own home; several let a prepare function write
 * a marker, then rename, delete or contest something and ask whose the folder is or where it
 * should be.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, expect, it } from 'vitest';
import {
  appFolderOwner,
  defaultAppFolder,
  defaultProjectFolder,
  findProjectFolder,
  listAppsAround,
  prepareAgentFolder,
  prepareAppFolder,
  prepareProjectFolder,
  projectRootOf,
  readAppMarker,
  resolveProjectFolder,
  workspaceIsEmpty,
} from './app-workspace';
import { namedSegment, segment } from './folder-names.pure';

const PROJECT = '9d1fae0e-cd50-4829-a1d4-dd7ab7a1fe5c';
let home: string;
let root: string;
beforeEach(() => {
  // Lookups scan everything below the root for markers, so a folder left by another test could be
  // found instead.
  home = mkdtempSync(join(tmpdir(), 'brimlet-home-'));
  root = join(home, 'brimlet');
});

describe('names', () => {
  it('keep the id whole and never lead out of the root', () => {
    expect(
      defaultProjectFolder({ home }, { orgId: 'org-1', projectId: 'proj-1', projectName: 'Smart ERP' }),
    ).toBe(join(root, 'org-1/smart-erp-proj-1'));
    expect(defaultProjectFolder({ home }, { projectId: 'proj-1' })).toBe(join(root, 'no-org/proj-1'));
    expect(namedSegment('The Customer Facing Storefront And Checkout Experience', '1946902e')).toMatch(
      /^.{1,32}-1946902e$/,
    );
    // Slashes inside become dashes, case and outer spaces go, and ".." has nothing left, so the
    // fallback "x" stands in.
    expect(['../../etc', '..', 'a/b', '  ORG-1 '].map((id) => segment(id, 'x'))).toEqual([
      'etc',
      'x',
      'a-b',
      'org-1',
    ]);
  });
});

describe('project folders', () => {
  const names = { orgId: 'org-1', projectId: PROJECT, projectName: 'Website' };

  it('are found again after a rename, a lost marker or an older layout', () => {
    const folder = defaultProjectFolder({ home }, names);
    expect(prepareProjectFolder(folder, names)).toMatchObject({ ok: true, created: true });
    expect(resolveProjectFolder({ home }, { ...names, projectName: 'Shop' })).toBe(folder);
    rmSync(join(folder, '.brimlet-project'));
    // The id in the folder's name is not enough while the folder is empty: without a marker it
    // also needs a file that isn't hidden, which package.json then provides.
    expect(findProjectFolder({ home }, PROJECT)).toBeUndefined();
    writeFileSync(join(folder, 'package.json'), '{}');
    expect(findProjectFolder({ home }, PROJECT)).toBe(folder);
    const old = join(root, 'smart-erp');
    prepareProjectFolder(old, { projectId: 'p2' });
    expect(defaultAppFolder({ home }, { projectId: 'p2', appId: 'app-1' })).toBe(join(old, 'app-1'));
  });

  it('belong to the project their marker names', () => {
    // Shares its first eight characters with PROJECT, so both ids shorten to the same folder name.
    const other = `9d1fae0e${PROJECT.slice(8).replace('cd50', 'aaaa')}`;
    const folder = defaultProjectFolder({ home }, names);
    prepareProjectFolder(folder, names);
    // Leaves the marker as it is, because that already names another project.
    prepareProjectFolder(folder, { projectId: other, projectName: 'Thief' });
    expect(JSON.parse(readFileSync(join(folder, '.brimlet-project'), 'utf8'))).toMatchObject({
      projectId: PROJECT,
    });
    // The short name is taken by PROJECT, so this one gets its whole id.
    expect(defaultProjectFolder({ home }, { ...names, projectId: other })).toBe(
      join(root, 'org-1', `website-${other}`),
    );
  });
});

describe('app folders', () => {
  it('are refused while they hold somebody’s files, unless the owner agrees', () => {
    const folder = join(home, 'mine');
    mkdirSync(folder);
    writeFileSync(join(folder, 'letter.txt'), 'x');
    expect(prepareAppFolder(folder, { appId: 'a' })).toMatchObject({ ok: false, adoptable: true });
    expect(existsSync(join(folder, '.brimlet-app'))).toBe(false);
    expect(prepareAppFolder(folder, { appId: 'a' }, true)).toMatchObject({ ok: true, created: false });
    // Consent covers a folder's contents, but a file can't become a folder.
    expect(prepareAppFolder(join(folder, 'letter.txt'), { appId: 'a' }, true)).toMatchObject({ ok: false });
    expect(prepareAppFolder('relative', {}, true)).toMatchObject({ reason: 'Choose a folder.' });
  });

  it('take the first app that is named in them', () => {
    const folder = join(home, 'app');
    prepareAppFolder(folder);
    // Without an app id the marker is a plain sentence: no record can be read from it, yet the
    // folder counts as taken by nobody in particular.
    expect([readAppMarker(folder), appFolderOwner(folder)]).toEqual([undefined, '']);
    prepareAppFolder(folder, { appId: 'a' });
    prepareAppFolder(folder, { appId: 'b' });
    expect(appFolderOwner(folder)).toBe('a');
  });

  it('see the apps beside them, whatever their folders are called', () => {
    const project = join(root, 'org/p1');
    prepareProjectFolder(project, { projectId: 'p1' });
    // Web is made before Mobile, so the order expected below comes from sorting by app name; the
    // renamed "shop" still sorts as Web.
    for (const [appId, appName] of [
      ['a2', 'Web'],
      ['a1', 'Mobile'],
    ]) {
      prepareAppFolder(defaultAppFolder({ home }, { projectId: 'p1', appId, appName }), { appId, appName });
    }
    renameSync(join(project, 'web-a2'), join(project, 'shop'));
    const shop = defaultAppFolder({ home }, { projectId: 'p1', appId: 'a2' });
    expect(shop).toBe(join(project, 'shop'));
    expect(listAppsAround(shop).map((app) => app.dir)).toEqual(['mobile-a1', 'shop']);
    expect(projectRootOf(shop)).toBe(project);
    // Its parent is no project folder, so only the project id in the marker leads back, searched
    // for below the home passed in.
    const elsewhere = join(home, 'code/site');
    prepareAppFolder(elsewhere, { appId: 'a3', projectId: 'p1' });
    expect(projectRootOf(elsewhere, { home })).toBe(project);
    // Only direct subfolders are looked at, and neither "brimlet" nor "code" has an app marker
    // itself.
    expect(listAppsAround(home)).toEqual([]);
  });
});

it('offers an agent’s workspace until something is in it', () => {
  const folder = join(home, 'agent');
  expect(workspaceIsEmpty(folder)).toBe(true);
  prepareAgentFolder(folder, { agentId: 'g' });
  expect(workspaceIsEmpty(folder)).toBe(true);
  writeFileSync(join(folder, 'Dockerfile'), '');
  expect(workspaceIsEmpty(folder)).toBe(false);
  // A file can't be listed, which counts as not empty.
  expect(workspaceIsEmpty(join(folder, 'Dockerfile'))).toBe(false);
});
