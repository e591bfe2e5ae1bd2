/*
 * Runs the git, checkpoint and undo routes against real folders and repositories on a test
 * computer. The first test sends and brings source from an app's folder and from the project's
 * folder above it; the second takes a folder back to earlier states and watches when the cloud
 * hears of it. Each test is one long story in which later steps build on the files and commits of
 * earlier ones, so their order matters. Both use the same project, and the active runs and the git
 * lookup they touch are shared by the whole process.
 */
import { execFileSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { type ActiveRun, activeRuns } from '@/quarn/daemon/runs/active-runs';
import { listCommandActivities } from '@/quarn/daemon/server/command-center-activity';
import { NO_GIT_MESSAGE, resetGitBinCache } from '@/quarn/daemon/shipping/git-bin';
import { keepPresent } from '@/quarn/daemon/shipping/undo';
import { startComputer } from '@/test/computer';

const { home, account, daemon } = await startComputer();
const projectId = account.project;

/** An app with its code on this computer, as its page sets it up. */
async function newApp(name: string): Promise<{ id: string; folder: string }> {
  // The order counts: the app must exist before a folder can be prepared for it, and the folder
  // before source can be seeded into it.
  const { id } = (await daemon.post('/v1/apps', { projectId, name, type: 'web' })).body.data;
  const app = { projectId, webAppId: id };
  const { localPath: folder } = (await daemon.post('/v1/app-folders/prepare', app)).body.data;
  const wanted = { ...app, localPath: folder, requireSource: true };
  const seeded = await daemon.post('/v1/app-folders/seed', wanted);
  expect(seeded.body.data).toMatchObject({ ok: true, ready: true });
  return { id, folder };
}

const sync = (verb: string, body: object) => daemon.post(`/v1/projects/${projectId}/git/${verb}`, body);

test('an agent sends the app it stands in, and from the project’s folder all of them', async () => {
  const shop = await newApp('Shop');
  const inside = join(shop.folder, 'app/cart');
  mkdirSync(inside, { recursive: true });
  writeFileSync(join(inside, 'page.tsx'), 'one');
  // Sent from `app/cart`, two levels below the app's folder, and still matched to the app; the ref
  // is a full commit id.
  expect((await sync('push', { cwd: inside })).body.data.ref).toMatch(/^[0-9a-f]{40}$/);
  const blog = await newApp('Blog');
  // The app folders lie directly in the project's folder, which by itself points to no single app.
  const project = dirname(shop.folder);
  expect((await sync('switch', { cwd: project, branch: 'main' })).body.error.message).toBe(
    "Couldn't tell which app to switch. Run this from the app's folder, or say which app.",
  );

  // Another computer has sent a change of the shop that doesn't fit the one here.
  const source = `/quarn/projects/${projectId}/source?webAppId=${shop.id}`;
  const before = await account.computer(`GET ${source}`);
  // With its history gone, the folder has no commit in common with the cloud, as if the two had
  // grown apart.
  rmSync(join(shop.folder, '.git'), { recursive: true });
  await sync('pull', { cwd: shop.folder });
  writeFileSync(join(blog.folder, 'new.txt'), '');
  const { data } = (await sync('pull', { cwd: project })).body;
  // Every app gets its own entry, and the shop's failure doesn't keep the blog from being brought.
  expect(data).toEqual([
    {
      webAppId: shop.id,
      cwd: shop.folder,
      ok: false,
      error: expect.stringMatching(/histories can't be combined/),
    },
    { webAppId: blog.id, cwd: blog.folder, ok: true },
  ]);
  // The failed pulls must leave the cloud's source where it was.
  expect((await account.computer(`GET ${source}`)).head).toBe(before.head);
  const shown = listCommandActivities(projectId, []).map(({ title, status }) => `${title}: ${status}`);
  // Sorted, because the two apps may be recorded in either order.
  expect(shown.slice(0, 2).sort()).toEqual([
    'Bring source to this computer: failed',
    'Bring source to this computer: succeeded',
  ]);
});

test('a folder goes back to a checkpoint, for whoever may work on its project', async () => {
  const { id, folder: cwd } = await newApp('Notes');
  const page = join(cwd, 'app/page.tsx');
  const first = readFileSync(page, 'utf8');
  expect((await daemon.post('/v1/undo', { cwd })).body.error.message).toBe(
    "There's nothing to undo yet for this app.",
  );
  await daemon.post('/v1/checkpoints', { cwd });
  const read = async (path: string) => (await daemon.get(`${path}?cwd=${encodeURIComponent(cwd)}`)).body.data;
  const list = () => read('/v1/checkpoints');
  // Nothing has changed since: no way leads back yet.
  expect(await read('/v1/undo')).toEqual({ points: [] });
  // Now the page differs from the checkpoint, so there is something to go back to.
  writeFileSync(page, 'broken');
  const kept = { label: 'a manual checkpoint' };
  expect(await read('/v1/undo')).toMatchObject({ points: [kept], last: kept });
  expect((await list()).points).toMatchObject([{ label: 'a manual checkpoint' }]);

  const stranger = join(home, 'elsewhere');
  mkdirSync(join(stranger, '.brimlet'), { recursive: true });
  const other = { projectId: 'other', orgId: 'other' };
  // Marks the folder as another project's, so a caller standing there is refused even though it
  // names this app's folder.
  writeFileSync(join(stranger, '.brimlet/project.json'), JSON.stringify(other));
  expect((await daemon.as({ cwd: stranger }).post('/v1/undo', { cwd })).status).toBe(403);
  expect((await daemon.post('/v1/undo', { cwd })).body.data).toMatchObject({ ok: true, filesChanged: 1 });
  expect(readFileSync(page, 'utf8')).toBe(first);
  // Two points after one checkpoint: going back also kept the state that it replaced.
  expect(await list()).toMatchObject({ points: { length: 2 }, last: { label: 'a manual checkpoint' } });

  const goBack = async (from = cwd) => (await daemon.post('/v1/undo', { cwd: from })).body.data;
  const head = () => execFileSync('git', ['rev-parse', 'HEAD'], { cwd, encoding: 'utf8' }).trim();
  const source = `GET /quarn/projects/${projectId}/source?webAppId=${id}`;
  const sent = async () => (await account.computer(source)).head;
  // Sending goes on after the undo has been answered, so the cloud's head is polled until it
  // equals the local one.
  const isSent = () => expect.poll(async () => (await sent()) === head(), { timeout: 8_000 }).toBe(true);
  // Other computers don't go on from what was taken back here.
  await isSent();
  const before = head();
  // A copy that somebody has put aside goes back by itself.
  const copy = join(home, 'notes-put-aside');
  cpSync(cwd, copy, { recursive: true });
  // Written before the checkpoint and so part of it; `new.txt` comes after, which makes it the one
  // changed file.
  writeFileSync(join(copy, 'old.txt'), '');
  await keepPresent(copy, 'Try something');
  writeFileSync(join(copy, 'new.txt'), '');
  expect(await goBack(copy)).toMatchObject({ filesChanged: 1 });

  // What an agent is in the middle of is sent when it is done.
  activeRuns.set('run', { projectId, webAppId: id, cwd } as ActiveRun);
  writeFileSync(page, 'green');
  // Keeps "green" as the state before the request, so that going back undoes just "large".
  await keepPresent(cwd, 'Make it large');
  writeFileSync(page, 'large');
  expect(await goBack()).toMatchObject({ filesChanged: 1 });
  // Whoever makes sure by going back once more keeps what was asked for before.
  expect(await goBack()).not.toHaveProperty('filesChanged');
  expect(readFileSync(page, 'utf8')).toBe('green');
  // While the run is registered, the cloud stays at the earlier head; the commit goes out once the
  // runs are cleared.
  expect(await sent()).toBe(before);
  activeRuns.clear();
  await isSent();
  // The undo in the copy must not have written into the app's own folder.
  expect(existsSync(join(cwd, 'old.txt'))).toBe(false);

  // Without any git, that is why it can't be done, and not the folder.
  const { PATH } = process.env;
  vi.stubEnv('PATH', home);
  // The git found earlier is remembered, so a changed `PATH` alone wouldn't make it go missing.
  resetGitBinCache();
  for (const way of ['undo', 'checkpoints'])
    expect((await daemon.post(`/v1/${way}`, { cwd })).body.error.message).toBe(NO_GIT_MESSAGE);
  vi.stubEnv('PATH', PATH);
  // Forgets that git was missing, so that it is looked up again with the restored `PATH`.
  resetGitBinCache();
});
