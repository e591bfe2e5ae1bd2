/*
 * Takes one app through publishing, a failed build, quick changes, a restart and removal, with
 * real builds and real requests to its addresses. Each stage starts from what the one before left
 * online, so their order matters. The helpers read the current cloud when they are called, which
 * lets them go on working after the restart replaces it.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Deployer } from './deployer';
import { Repositories } from './repositories';
import { Store } from './store';
import { setVariable } from './variables';

/**
 * The page is the greeting itself, so its text tells which value a build was given.
 */
const BUILD = `
  const { GREETING } = process.env;
  if (GREETING === 'broken') {
    console.error('No greeting');
    process.exit(1);
  }
  require('node:fs').mkdirSync('dist');
  require('node:fs').writeFileSync('dist/index.html', GREETING);
`;

test('what is online starts again with a changed variable while nobody looks, also after a restart', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'cloud-deployer-'));
  const repositories = new Repositories(join(folder, 'repositories'));
  // A second call opens the same folder, so it finds the records of the first.
  const start = () => {
    const store = new Store(join(folder, 'cloud.db'));
    const deployer = new Deployer(store, repositories, join(folder, 'deployments'), false);
    // The store closes last, because builds that are ending may still use it.
    const close = () => deployer.close().then(() => store.close());
    return { store, deployer, close };
  };
  let cloud = start();
  const complaints = vi.spyOn(console, 'error');
  onTestFinished(async () => {
    await cloud.close();
    rmSync(folder, { recursive: true });
  });

  const app = cloud.store.insert('app', '', { name: 'Greeter', type: 'web' });
  const scripts = { build: 'node build.js' };
  await repositories.prepare(app.id, { 'package.json': JSON.stringify({ scripts }), 'build.js': BUILD });
  const shown = () => {
    const { preview_url, production_url } = cloud.store.get('app', app.id)!;
    const read = async (url?: string | null) => (url ? (await fetch(url)).text() : null);
    return Promise.all([read(preview_url), read(production_url)]);
  };
  const shows = (...texts: (string | null)[]) =>
    vi.waitFor(async () => expect(await shown()).toEqual(texts), { timeout: 30_000, interval: 50 });
  const greet = (value: string) => {
    setVariable(cloud.store, app.id, 'GREETING', value);
    cloud.deployer.redeploy(app, 'env');
  };

  setVariable(cloud.store, app.id, 'GREETING', 'Hello');
  await cloud.deployer.preview(app, 'Ann');
  await shows('Hello', null);
  await cloud.deployer.production(app, 'Ann');
  await shows('Hello', 'Hello');

  greet('broken');
  const failed = () => cloud.store.list('deployment', { under: app.id, where: { status: 'error' } });
  // Two failures, as redeploy starts one build for the preview and one for production.
  await vi.waitFor(() => expect(failed()).toHaveLength(2), { timeout: 30_000 });
  expect(failed()[0]!.error_message).toContain('No greeting');
  expect(await shown()).toEqual(['Hello', 'Hello']);

  greet('One');
  // Cancels the builds for 'One' if they still go on, so the test waits for 'Two' alone.
  greet('Two');
  await shows('Two', 'Two');

  greet('Three');
  // Closing aborts the builds without an outcome. Their records stay open, and resume() starts
  // them over.
  await cloud.close();
  cloud = start();
  await cloud.deployer.resume();
  await shows('Three', 'Three');

  // Whoever still looks at a deleted app doesn't start its build again.
  greet('Four');
  await cloud.deployer.remove(app);
  // The two newest are the preview and production builds for 'Four'.
  const left = cloud.store.list('deployment', { under: app.id, order: 'newest', limit: 2 });
  const seen = await Promise.all(left.map((deployment) => cloud.deployer.look(deployment)));
  expect(seen.map(({ status }) => status)).toEqual(['cancelled', 'cancelled']);
  expect(complaints).not.toHaveBeenCalled();
});
