/*
 * Tests how an app gets its folder on this computer, keeps it when it is moved and changes to
 * another, using the daemon's routes and real files in a test home. Most steps go through prepare:
 * without a localPath it uses or makes the app's folder, with one it connects the app to that
 * place, and adoptExisting agrees to files that are already there. All tests share one home and
 * project, so each creates its own apps.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { startComputer } from '@/test/computer';

const { home, cloud, account, daemon } = await startComputer();
const projectId = account.project;

const newApp = async (name: string): Promise<string> =>
  (await daemon.post('/v1/apps', { projectId, name, type: 'web' })).body.data.id;
const prepare = (webAppId: string, more = {}) =>
  daemon.post('/v1/app-folders/prepare', { projectId, webAppId, ...more });
const listed = async () => (await daemon.get(`/v1/app-folders?project=${projectId}`)).body.data;

test('an app gets a folder with its notes, which is found again wherever its owner moves it', async () => {
  const id = await newApp('Store Front');
  const ask = `/v1/app-folders/default?projectId=${projectId}&webAppId=${id}`;
  const proposed = (await daemon.get(ask)).body.data;
  expect(proposed).toMatchObject({ state: 'free', usable: true });
  // Asking for the default folder only proposes a path; nothing is made on the disk yet.
  expect(readdirSync(home)).not.toContain('brimlet');

  const { data } = (await prepare(id)).body;
  expect(data).toMatchObject({ localPath: proposed.path, created: true, isDefault: true });
  expect(data.docs).toContain('AGENTS.md');
  expect(data.folder).toMatchObject({ web_app_id: id, local_path: proposed.path });
  // Preparing again is harmless and reports that nothing new was made.
  expect((await prepare(id)).body.data.created).toBe(false);
  expect(await listed()).toMatchObject([{ web_app_id: id, exists: true, has_source: false }]);
  // The notes that prepare wrote don't count as source, but a package.json does.
  writeFileSync(join(proposed.path, 'package.json'), '{}');
  expect(await listed()).toMatchObject([{ has_source: true }]);

  const moved = join(dirname(proposed.path), 'my shop');
  // The daemon isn't told of the new name; the next list has to find the folder by itself.
  renameSync(proposed.path, moved);
  expect(await listed()).toMatchObject([{ web_app_id: id, local_path: moved, exists: true }]);

  // The cloud's list of folders fails once, and the app is still listed with its folder.
  cloud.faults.add({ path: '/quarn/app-folders', status: 503, times: 1 });
  expect(await listed()).toMatchObject([{ web_app_id: id, local_path: moved, has_source: true }]);

  // A deleted app's folder stays as it is, and nobody is given it.
  await daemon.remove(`/v1/apps/${id}`);
  // The app is gone from the list while its files remain.
  expect(await listed()).toEqual([]);
  expect(readdirSync(moved)).toContain('package.json');
});

test("a folder with somebody's files is only used once the owner says so", async () => {
  const id = await newApp('Notes');
  const localPath = join(home, 'mine');
  mkdirSync(localPath);
  writeFileSync(join(localPath, 'letter.txt'), 'Dear');
  const refused = await prepare(id, { localPath });
  expect(refused.status).toBe(409);
  expect(refused.body.error).toMatchObject({ code: 'folder_unavailable', details: { adoptable: true } });
  // The refusal came before anything was written, so the folder holds just the letter.
  expect(readdirSync(localPath)).toEqual(['letter.txt']);

  const install = (path: string) => daemon.post('/v1/app-folders/install', { localPath: path });
  expect((await install(localPath)).body.error.message).toBe("That folder isn't set up yet.");
  // A path that isn't absolute is refused as a bad request.
  expect((await install('mine')).status).toBe(400);

  const { data } = (await prepare(id, { localPath, adoptExisting: true })).body;
  expect(data).toMatchObject({ localPath, created: false, isDefault: false });
  expect(readdirSync(localPath)).toContain('letter.txt');
  // Every page that needs the app's folder asks for it like this.
  expect((await prepare(id)).body.data).toMatchObject({ localPath, created: false });
  // Besides the letter there are only the files from prepare, so no tool has anything to install.
  // That still counts as ok.
  expect((await install(localPath)).body.data).toEqual({ ok: true, ran: false, tool: null });

  // Two apps would write into each other's settings.
  const other = await newApp('Diary');
  // Even adoptExisting doesn't help while the folder belongs to another existing app. With
  // adoptable false, the answer says that agreeing would change nothing.
  const { body } = await prepare(other, { localPath, adoptExisting: true });
  expect(body.error).toMatchObject({ code: 'folder_unavailable', details: { adoptable: false } });
  expect(body.error.message).toContain('Notes');
  const link = { projectId: account.project, webAppId: other, localPath };
  // Linking the folder directly meets the same refusal as preparing it.
  expect((await daemon.put('/v1/app-folders', link)).body.error).toEqual(body.error);
  // Published, they would carry the code of every app along.
  const project = dirname((await prepare(other)).body.data.localPath);
  // The project's folder, the one above it and the home all have apps' folders inside them.
  for (const around of [project, dirname(project), home]) {
    const { error } = (await prepare(other, { localPath: around, adoptExisting: true })).body;
    expect(error).toMatchObject({ code: 'folder_unavailable', details: { adoptable: false } });
  }
  // One folder too early. Code of its own around an app is another matter.
  const around = join(home, 'code-of-mine');
  await prepare(await newApp('Recipes'), { localPath: join(around, 'recipes') });
  // So far the folder holds nothing but another app's folder, so it can't be adopted. A server.js
  // makes it a place with code of its own, and then the owner may agree to it.
  const early = async () => (await prepare(other, { localPath: around })).body.error.details;
  expect(await early()).toEqual({ adoptable: false });
  writeFileSync(join(around, 'server.js'), '');
  expect(await early()).toEqual({ adoptable: true });

  await daemon.remove(`/v1/apps/${id}`);
  const marker = () => readFileSync(join(localPath, '.brimlet-app'), 'utf8');
  // With its app deleted the folder can be taken over, but not silently: the marker names the old
  // app until a call with adoptExisting replaces it.
  expect((await prepare(other, { localPath })).body.error.details).toEqual({ adoptable: true });
  expect(marker()).toContain(id);
  expect((await prepare(other, { localPath, adoptExisting: true })).status).toBe(200);
  expect(marker()).toContain(other);
});

test('the code that an app had before its owner chose another folder is never taken for the app', async () => {
  const id = await newApp('Blog');
  const usual = (await prepare(id)).body.data.localPath;
  // Stands for the code from before the change, by which the usual folder is recognized further
  // down.
  writeFileSync(join(usual, 'old.html'), '');
  const localPath = join(home, 'code', 'blog');
  mkdirSync(localPath, { recursive: true });
  expect((await prepare(id, { localPath })).status).toBe(200);
  // It is moved, or on a drive that was taken out.
  renameSync(localPath, join(home, 'code', 'moved'));
  // The link is kept although its folder is missing.
  expect(await listed()).toContainEqual(expect.objectContaining({ web_app_id: id, exists: false }));
  // The usual folder is free to reach but holds the earlier code, so a new folder is made and the
  // old one stays untouched.
  const { data } = (await prepare(id)).body;
  expect([data.created, readdirSync(data.localPath).includes('old.html')]).toEqual([true, false]);
  expect(readdirSync(usual)).toContain('old.html');
  // The new folder is now the app's own, and asking again doesn't make another.
  expect((await prepare(id)).body.data).toMatchObject({ localPath: data.localPath, created: false });
  // Chosen again and moved again.
  writeFileSync(join(data.localPath, 'old.html'), '');
  expect((await prepare(id, { localPath: join(home, 'code', 'moved') })).status).toBe(200);
  renameSync(join(home, 'code', 'moved'), localPath);
  // The folder from the round before isn't reused, since the app has had another since then. The
  // next one has the same path with "-2" added.
  expect((await prepare(id)).body.data).toMatchObject({ localPath: `${data.localPath}-2`, created: true });
});

test('how an app ended says nothing of the code that its owner brings along afterwards', async () => {
  const id = await newApp('Bakery');
  const broken = (await prepare(id)).body.data.localPath;
  // This server listens on the port it is given and exits after 300 ms with code 3; the last
  // argument of setTimeout is handed to process.exit.
  const dev = `node -e "require('http').createServer((_, r) => r.end()).listen(process.env.PORT); setTimeout(process.exit, 300, 3)"`;
  writeFileSync(join(broken, 'package.json'), JSON.stringify({ scripts: { dev } }));
  expect((await daemon.post('/v1/dev-server', { projectId, webAppId: id })).status).toBe(200);
  const ended = async () => (await daemon.get(`/v1/dev-server?webAppId=${id}`)).body.data.ended;
  // The exit comes only after the start was answered, so it is waited for.
  await expect.poll(ended).toMatchObject({ exitCode: 3 });
  // Whoever only looks at the app has it prepared as well.
  await prepare(id);
  expect(await ended()).toMatchObject({ exitCode: 3 });
  const localPath = join(home, 'code', 'bakery');
  mkdirSync(localPath, { recursive: true });
  await prepare(id, { localPath });
  // The exit code belonged to the code in the old folder, so it is forgotten with the change.
  expect(await ended()).toBe(null);
});

test("an agent's workspace is to be filled until something lies in it", async () => {
  const ask = `/v1/app-folders/agent?projectId=${projectId}&agentId=a1&agentName=Ann`;
  // Asking is enough to make the workspace: the file below can be written without creating a
  // folder first. Its name joins the agent's name in lower case with the id, so Ann and a1 give
  // ann-a1.
  const { path, ...state } = (await daemon.get(ask)).body.data;
  expect([path, state]).toEqual([
    expect.stringMatching(/agent-cloud\/ann-a1$/),
    { created: true, empty: true },
  ]);
  writeFileSync(join(path, 'Dockerfile'), '');
  // The folder was there already, and the Dockerfile means it is no longer empty.
  expect((await daemon.get(ask)).body.data).toEqual({ path, created: false, empty: false });
});
