/*
 * Runs dev servers of small made-up apps through their whole life, mostly as real child processes
 * on real ports, and checks the helpers around them with plain values. The usual path is that
 * `appFolder` writes an app, `appWithOwnPort` gives an id, `startDevServer` runs it, a
 * `noteChanged…` call or a mere write to the disk changes it, and `stopDevServer` ends it.
 * `serverAfterChange` waits until such a change has taken effect, so an answer can be read right
 * after it without polling. The tests share one home folder, one table of servers and one list of
 * records. Several expect the table and the records to be empty, so a test has to stop what it
 * started.
 */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { starterFiles } from '@/stand-ins/cloud/catalog/starters';
import { MARK, newMark } from '@/system/leftovers';
import { writeWholeFile } from '@/system/whole-file';
import { onPlatform } from '@/test/on-platform';
import { appWithOwnPort } from '@/test/own-app-port';
import { expectedAppPort, preferredAppPort, resolveAppPort } from './app-port';
import { lackedNetwork, scriptBinary } from './dev-installs';
import { planFor } from './dev-server-plan';
import { listRecords, reapOrphans, remember } from './dev-server-registry';
import { evictForNewServer, register, registeredEntry } from './dev-server-table';
import {
  devServerOutput,
  findAgentServer,
  getDevServer,
  getLiveDevServer,
  lastEnd,
  letGoOfData,
  listDevServers,
  noteChangedCode,
  noteChangedSettings,
  serverAfterChange,
  startDevServer,
  startIdleSweep,
  stopAllDevServers,
  stopDevServer,
  urlLive,
} from './dev-servers';
import { tunnelUrlFrom } from './dev-start';
import { parseNextDevLock, runningElsewhereFrom } from './next-dev-lock';

/**
 * Made while the module loads, since `appFolder` and the stubbed HOME both need it. Ports and
 * records of the servers land below it and not in the home of whoever runs the tests.
 */
const home = mkdtempSync(join(tmpdir(), 'dev-servers-'));
beforeAll(() => {
  vi.stubEnv('HOME', home);
  vi.stubEnv('BRIMLET_TEST_SECRET', 'not for apps');
});
// The servers go first, because their working folders lie inside the folder that is removed last.
afterAll(async () => {
  await stopAllDevServers();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

/** An app whose files are these. `node_modules` is there, so nothing is installed. */
function appFolder(files: Record<string, string | object>): string {
  // Each call gets a new folder, so two apps with the same files never share a lock, a build or
  // settings.
  const folder = mkdtempSync(join(home, 'app-'));
  mkdirSync(join(folder, 'node_modules'));
  for (const [name, content] of Object.entries(files)) {
    // `..` after the name leads to the folder that the file lies in: `api/index.py` needs `api`,
    // and for `package.json` it is the app folder itself, which `recursive` accepts although it
    // exists.
    mkdirSync(join(folder, name, '..'), { recursive: true });
    // Text is written as it stands, so a case can also have a `package.json` that can't be parsed.
    // Anything else becomes JSON.
    writeFileSync(join(folder, name), typeof content === 'string' ? content : JSON.stringify(content));
  }
  return folder;
}

/**
 * Answers with two variables of its environment, so a test can read from outside what the process
 * was given. One that is missing shows as the word `undefined` after a greeting. It listens at
 * PORT alone and ignores its arguments.
 */
const SERVER = `
  const { PORT, GREETING, BRIMLET_TEST_SECRET } = process.env;
  require('node:http').createServer((_, response) => response.end(GREETING + BRIMLET_TEST_SECRET))
    .listen(PORT, () => console.log('It is up'));`;

// The settings file is awkward on purpose: the greeting has escaped quotes and a space at its end,
// and the PATH has a quote that is never closed. The script still has to find `node`, and the
// greeting has to arrive unharmed.
test('an app runs once, with its own settings, until it is stopped for good', async () => {
  const cwd = appFolder({
    'package.json': { scripts: { dev: 'node server.js' } },
    'server.js': SERVER,
    '.env.local': 'GREETING="\\"Good\\" day "\nPATH="unclosed\n',
  });
  const webAppId = await appWithOwnPort();
  const start = () => startDevServer({ webAppId, kind: 'web', cwd });
  // Both calls are made before either has ended. The second has to join the first and report
  // `reused`, otherwise two processes would compete for one port.
  const started = await Promise.all([start(), start()]);
  const port = expectedAppPort(webAppId);
  expect(started).toMatchObject([
    { ok: true, reused: false, server: { port, url: `http://localhost:${port}` } },
    { ok: true, reused: true },
  ]);
  expect(listDevServers()).toHaveLength(1);
  expect(devServerOutput(webAppId)).toContain('It is up');
  // `undefined` stands where the secret would be: the daemon has it in its own environment, but
  // doesn't hand it on to the app.
  expect(await (await fetch(`http://localhost:${port}`)).text()).toBe('"Good" day undefined');
  expect(await listRecords()).toMatchObject([{ webAppId, port, cwd }]);

  // The variable in the script itself wins over the one in `.env.local`, so the answer turns from
  // `"Good" day ` to `Hello`, each followed by `undefined`.
  writeFileSync(join(cwd, 'package.json'), '{"scripts": {"dev": "GREETING=Hello node server.js"}}');
  noteChangedCode(cwd);
  // A refused connection becomes a text as well, which simply doesn't match yet while the server
  // is between two starts.
  const greeting = () => fetch(`http://localhost:${port}`).then((answer) => answer.text(), String);
  await expect.poll(greeting).toBe('Helloundefined');
  await vi.waitFor(() => expect(getDevServer(webAppId)).toBeTruthy());
  // Nobody asked for the next start, but whoever looks at the app wants to know why it is off.
  writeFileSync(join(cwd, 'package.json'), '{"scripts": {"dev": "node -e \\"throw Error(7)\\" --"}}');
  noteChangedCode(cwd);
  await vi.waitFor(() => expect(lastEnd(webAppId)?.said).toContain('Error: 7'));

  await stopDevServer(webAppId);
  expect(await urlLive(`http://localhost:${port}`)).toBe(false);
  expect([getDevServer(webAppId), await listRecords()]).toEqual([null, []]);
  // Stopping ends the process but not the claim to the port: the app gets the same one at its next
  // start.
  expect(await resolveAppPort(webAppId)).toBe(port);
  // The file must name this app alone, which holds only as long as no earlier test in here has
  // reserved a port.
  expect(JSON.parse(readFileSync(join(home, '.brimlet/ports.json'), 'utf8'))).toEqual({ [webAppId]: port });
});

test('an app that doesn’t notice its own changes begins anew with them, and one that does is left alone', async () => {
  // The text is put between single quotes in the source of the server, so it can also break out of
  // them. `says("' + late + '")` gives `answer.end('' + late + '')`, which answers with the value
  // of a variable as text.
  const says = (text: string) =>
    `require('node:http').createServer((_, answer) => answer.end('${text}')).listen(process.env.PORT)`;
  const run = async (webAppId: string, dev: string) => {
    // What a server writes with each start is no change, such as a token that it renews.
    const writes = `for (const made of ['made.js', '.env']) require('fs').writeFileSync(made, 'TOKEN=' + Math.random());`;
    const cwd = appFolder({ 'package.json': { scripts: { dev } }, 'server.js': writes + says('open') });
    await startDevServer({ webAppId, kind: 'web', cwd });
    const answer = () =>
      fetch(`http://localhost:${expectedAppPort(webAppId)}`).then((it) => it.text(), String);
    return { cwd, answer };
  };
  // `node server.js` has no watcher, so here the daemon has to start the process anew. The other
  // app further down runs with `--watch` and mostly takes care of itself.
  const plain = await appWithOwnPort();
  const { cwd, answer } = await run(plain, 'node server.js');
  // Neither call may lead to a new start: the first names a folder that isn't this app's, and the
  // settings of the second are only those that the server wrote itself while it started.
  noteChangedCode(join(home, 'another'));
  noteChangedSettings(cwd);
  expect(getDevServer(plain)).not.toHaveProperty('codeAt');
  // Nobody has to say so.
  writeFileSync(join(cwd, 'server.js'), says('closed'));
  await expect.poll(answer).toBe('closed');
  await vi.waitFor(() => expect(getDevServer(plain)).toHaveProperty('codeAt'));

  writeFileSync(join(cwd, 'server.js'), 'throw Error(8)');
  await vi.waitFor(() => expect(devServerOutput(plain)).toContain('Error: 8'));
  // Whoever looks meanwhile reads why, and it still waits for the repair.
  expect([await getLiveDevServer(plain), lastEnd(plain)?.said, listDevServers()]).toEqual([
    null,
    expect.stringContaining('Error: 8'),
    [],
  ]);
  // A repair that fails as well leaves it waiting, and no page has to start it.
  writeFileSync(join(cwd, 'server.js'), 'throw Error(9)');
  // `changed` stays unset because this server is being retried without anybody's help. An app
  // whose very first start failed gets it set to true instead, as a later test shows, and then has
  // to be started by whoever looks.
  noteChangedCode(cwd);
  expect(lastEnd(plain)?.changed).toBeUndefined();
  await vi.waitFor(() => expect(lastEnd(plain)?.said).toContain('Error: 9'));
  writeFileSync(join(cwd, 'server.js'), says('again'));
  await expect.poll(answer).toBe('again');
  expect([(await getLiveDevServer(plain))?.webAppId, lastEnd(plain)]).toEqual([plain, null]);

  // Of its data only those know who have changed it.
  writeFileSync(join(cwd, 'hours.json'), '"late"');
  writeFileSync(join(cwd, 'server.js'), `const late = require('./hours.json'); ${says("' + late + '")}`);
  await expect.poll(answer).toBe('late');
  // The server has read this file at its start and holds the old value, so without the note below
  // it would go on answering `late`.
  writeFileSync(join(cwd, 'hours.json'), '"early"');
  noteChangedCode(cwd);
  // No polling here: once this resolves, the new process must already be the one that answers.
  const { server } = await serverAfterChange(plain, 0);
  expect([server?.webAppId, await answer()]).toEqual([plain, 'early']);
  // As a build does right before somebody looks.
  writeFileSync(join(cwd, 'server.js'), says('built'));
  await serverAfterChange(plain, 0);
  expect(await answer()).toBe('built');
  // An empty file isn't valid JSON, so the new start fails while it loads it. The error has to
  // come back through `serverAfterChange` and name the file.
  writeFileSync(join(cwd, 'server.js'), "require('./hours.json')");
  writeFileSync(join(cwd, 'hours.json'), '');
  noteChangedCode(cwd);
  expect((await serverAfterChange(plain, 0)).error).toContain('hours.json');

  const other = await appWithOwnPort();
  const watching = await run(other, 'node --watch server.js');
  // The time of the start tells whether the daemon has replaced its process. A restart that Node's
  // own watcher does leaves it as it is.
  const { startedAt } = getDevServer(other)!;
  writeFileSync(join(watching.cwd, 'server.js'), says("' + process.env.HOURS + '"));
  // Whoever looks now doesn't see the old code.
  noteChangedCode(watching.cwd);
  await serverAfterChange(other, 0);
  expect(await watching.answer()).toBe('undefined');
  // Nobody but the server has written settings so far, so both notes together must leave the
  // process alone, and `startedAt` stays the same.
  noteChangedSettings(watching.cwd);
  noteChangedCode(watching.cwd);
  expect(getDevServer(other)?.startedAt).toBe(startedAt);
  // It may have its database open, which is another file by now.
  noteChangedCode(watching.cwd, { withData: true });
  expect((await serverAfterChange(other, 0)).server?.startedAt).toBeGreaterThan(startedAt);
  // Or lets go of it before it is replaced.
  const startAgain = await letGoOfData(watching.cwd);
  expect(getDevServer(other)).toBeNull();
  // Between `letGoOfData` and this call the app has no server at all, so its data can be replaced.
  // Whoever took it away has to call the function that came back, which starts the app again.
  startAgain();
  expect((await serverAfterChange(other, 0)).server?.webAppId).toBe(other);
  // Also one that notices its changes has the settings that it was started with.
  for (const folder of [watching.cwd, cwd]) writeFileSync(join(folder, '.env.local'), 'HOURS=late');
  // A process gets its environment when it is started, so a watcher that merely reloads code can't
  // bring in `HOURS`. Here the daemon has to start even this app anew.
  noteChangedSettings(watching.cwd);
  await expect.poll(watching.answer).toBe('late');
  // The settings of this app were written above without a note. The change of its code leads to a
  // new start, and that one reads them too.
  writeFileSync(join(cwd, 'server.js'), says("' + process.env.HOURS + '"));
  await expect.poll(answer).toBe('late');
  writeFileSync(join(cwd, '.env.local'), 'HOURS=early');
  noteChangedSettings(cwd);
  await expect.poll(answer).toBe('early');
  // One that can't do without a setting has it as soon as it is there.
  writeFileSync(join(cwd, 'server.js'), `if (!process.env.KEY) throw Error('No key'); ${says('paid')}`);
  await vi.waitFor(() => expect(devServerOutput(plain)).toContain('No key'));
  // Puts the setting well after the failed attempt, so that it is the arrival of the file that
  // brings the server up and not an attempt still under way.
  await sleep(1_000);
  writeFileSync(join(cwd, '.env.local'), 'KEY=1');
  await expect.poll(answer).toBe('paid');
  await Promise.all([other, plain].map(stopDevServer));
});

test('an app that Node itself watches runs what lies on the disk, however often its files are replaced', async () => {
  const webAppId = await appWithOwnPort();
  const says = (text: string) => `module.exports = '${text}'`;
  // `server.js` adds a dot to the file `starts` before it loads anything else, so a start that
  // fails in `bread.js` is counted too.
  const cwd = appFolder({
    'package.json': { scripts: { dev: 'node --watch server.js' } },
    'server.js': `require('fs').appendFileSync('starts', '.');
      const bread = require('./bread');
      require('node:http').createServer((_, answer) => answer.end(bread)).listen(process.env.PORT)`,
    'bread.js': says('rye'),
  });
  const starts = () => readFileSync(join(cwd, 'starts'), 'utf8').length;
  const answer = () => fetch(`http://localhost:${expectedAppPort(webAppId)}`).then((it) => it.text(), String);
  // Replaces a file, says so and waits for the server that results, like a tool that edits the app
  // and then looks at it.
  const save = async (name: string, content: string) => {
    await writeWholeFile(join(cwd, name), content);
    noteChangedCode(join(cwd, name));
    return serverAfterChange(webAppId, 0);
  };
  await startDevServer({ webAppId, kind: 'web', cwd });
  expect(await answer()).toBe('rye');
  // Each round must cause exactly one start. A second one, by the daemon in addition to Node's
  // watcher, would show in the count below.
  for (const bread of ['spelt', 'wheat', 'oat']) {
    await save('bread.js', says(bread));
    expect(await answer()).toBe(bread);
  }
  // What it holds in its memory goes with each start.
  await save('page.css', 'p { color: brown }');
  await save('page.js', 'bake()');
  // One first start and three kinds of bread make four. The two page files are never loaded by
  // `server.js`, so saving them must add nothing.
  expect(starts()).toBe(4);

  // It goes on when its server has ended, and nobody waits for that.
  const begun = Date.now();
  expect((await save('bread.js', 'throw Error("No flour")')).error).toContain('No flour');
  // With `--watch` the outer process stays alive after the server in it has failed, so waiting for
  // its exit would take forever. The failure has to be recognised in another way, and soon.
  expect(Date.now() - begun).toBeLessThan(10_000);
  await save('bread.js', says('barley'));
  expect(await answer()).toBe('barley');
  await stopDevServer(webAppId);

  // One that is broken from the start is tried once.
  await writeWholeFile(join(cwd, 'bread.js'), 'throw Error("No oven")');
  // Taken after the stop, because the count already contains the starts of the first half,
  // including the failed one.
  const before = starts();
  expect(await startDevServer({ webAppId, kind: 'web', cwd })).toMatchObject({ ok: false });
  expect(starts()).toBe(before + 1);
});

test('pages that refresh themselves are loaded again only for what they keep', async () => {
  const webAppId = await appWithOwnPort();
  // The server ignores the argument `vite`, but the word in the script is enough for the app to
  // count as one whose pages refresh themselves.
  const cwd = appFolder({
    'package.json': { scripts: { dev: 'node server.js vite' } },
    'server.js': SERVER,
  });
  await startDevServer({ webAppId, kind: 'web', cwd });
  // Such a page takes in changed code by itself, so `codeAt`, the sign to load it again, must not
  // appear. Only the note about pictures sets it.
  noteChangedCode(cwd);
  expect(getDevServer(webAppId)).not.toHaveProperty('codeAt');
  noteChangedCode(cwd, { withPictures: true });
  expect(getDevServer(webAppId)).toHaveProperty('codeAt');
  await stopDevServer(webAppId);
});

test('a server that fails says why; one that runs already is taken, and forgotten once it has ended', async () => {
  // Without an id the app gets a new one, so a failure that is remembered for one case can't show
  // up in another.
  const startIn = async (cwd: string, id?: string) =>
    startDevServer({ webAppId: id ?? (await appWithOwnPort()), kind: 'web', cwd });
  // The `--` at the end is needed because the port is appended to the script. Without it, `--port`
  // would be read by Node as an option of its own and refused, and the test would see that error
  // instead of the lost module.
  const broken = appFolder({ 'package.json': { scripts: { dev: 'node -e "require(\'./lost\')" --' } } });
  const brokenApp = await appWithOwnPort();
  const failed = await startIn(broken, brokenApp);
  expect(failed).toMatchObject({ ok: false, error: expect.stringContaining("Cannot find module './lost'") });
  // Where Node itself was by then is of no use to anybody, and would push the reason out of sight.
  expect(failed).not.toMatchObject({ error: expect.stringContaining('at Module._') });
  expect([listDevServers(), await listRecords()]).toEqual([[], []]);
  // Whoever looks at it tries again as soon as it may have been put right, also where nothing could be run at all.
  const [empty, emptyApp] = [appFolder({}), await appWithOwnPort()];
  // Nothing in an empty folder says how to run it, so no process exists whose end could be kept.
  // The failure still has to be remembered, or `changed` could not be set below.
  await startIn(empty, emptyApp);
  const known = () => [brokenApp, emptyApp].map((id) => lastEnd(id)?.changed);
  expect(known()).toEqual([undefined, undefined]);
  for (const folder of [broken, empty]) noteChangedCode(folder);
  expect(known()).toEqual([true, true]);

  // What its packages lack is the reason, and the server itself only says that it is not there.
  const incomplete = appFolder({
    'package.json': { scripts: { dev: 'lost-server' }, dependencies: { lost: 'file:./lost.tgz' } },
  });
  const incompleteApp = await appWithOwnPort();
  const lost = await startDevServer({ webAppId: incompleteApp, kind: 'web', cwd: incomplete });
  // With the flag `s` the dot also matches line breaks, so the name of the package and the reason
  // may stand on different lines.
  expect(lost).toMatchObject({ ok: false, error: expect.stringMatching(/lost\.tgz.*not found/s) });
  expect(devServerOutput(incompleteApp)).toBe('');

  // Nothing is expected to listen at the address of this registry, so the download is refused at
  // once, without any need of a network. Without retries npm gives up immediately.
  const offline = appFolder({
    'package.json': { scripts: { dev: 'lost-server' }, dependencies: { lost: '1' } },
    '.npmrc': 'registry=http://127.0.0.1:9\nfetch-retries=0\n',
  });
  expect(await startIn(offline)).toMatchObject({
    ok: false,
    error: expect.stringMatching(/^The packages of this app couldn’t be downloaded\..*ECONNREFUSED/s),
  });

  const unreached =
    "WARNING: Retrying (Retry(total=0)) after connection broken by 'NewConnectionError()': /simple/fastapi/\n";
  const unknown = 'ERROR: No matching distribution found for fastapi>=0.115\n';
  // Both logs end with the same complaint that no distribution was found. Only the broken
  // connection before it tells a missing network from a package that really doesn't exist.
  const asked = [unreached + unknown, unknown].map((log) => lackedNetwork({ ran: true, ok: false, log }));
  expect(asked).toEqual([true, false]);

  const webAppId = await appWithOwnPort();
  const cwd = appFolder({});
  // The folder has nothing to run, so this start fails. The same call succeeds below only because
  // something listens at the port by then.
  expect(await startDevServer({ webAppId, kind: 'web', cwd })).toMatchObject({ ok: false });
  const port = await resolveAppPort(webAppId);
  const theirs = createServer().listen(port);
  expect(await startDevServer({ webAppId, kind: 'web', cwd })).toMatchObject({
    ok: true,
    server: { adopted: true, port },
  });
  expect(await getLiveDevServer(webAppId)).toMatchObject({ url: `http://localhost:${port}` });
  // The listener belongs to the test process, so it is closed here and not through
  // `stopDevServer`, which ends the process of an adopted server.
  await new Promise((done) => theirs.close(done));
  // `getDevServer` only reads the table and still has the entry. `getLiveDevServer` looks at the
  // port, finds nobody and removes it. The order in the array below matters, as the second look
  // must come after that removal.
  expect(getDevServer(webAppId)).not.toBe(null);
  expect([await getLiveDevServer(webAppId), getDevServer(webAppId)]).toEqual([null, null]);
});

test('a Python app runs with what was just installed for it', async () => {
  const webAppId = await appWithOwnPort();
  const bin = mkdtempSync(join(home, 'bin-'));
  // This text ends up between double quotes in the shell script below, so it must not contain any
  // itself.
  const server = `require('node:http').createServer((_, answer) => answer.end(process.env.BY)).listen(process.env.PORT)`;
  // Stands in for Python: it is called as `python3 -m venv` or `python3 -m uvicorn`, so `$2` is
  // the module. For `venv` it copies itself into the app, and for `uvicorn` it becomes a Node
  // server that answers with `$0`, the path it was called by. Any other module ends well without
  // doing anything.
  const python = `#!/bin/sh
    case $2 in
      venv) mkdir -p .venv/bin && cp "$0" .venv/bin/python3 ;;
      uvicorn) BY="$0" exec '${process.execPath}' -e "${server}" ;;
    esac`;
  writeFileSync(join(bin, 'python3'), python, { mode: 0o755 });
  vi.stubEnv('PATH', `${bin}:${process.env.PATH}`);
  const cwd = appFolder({ 'api/index.py': '', 'requirements.txt': '' });
  const started = await startDevServer({ webAppId, kind: 'api', cwd });
  expect(started).toMatchObject({ ok: true });
  const answer = await fetch(`http://localhost:${expectedAppPort(webAppId)}`);
  expect(await answer.text()).toBe(join(cwd, '.venv/bin/python3'));
  await stopDevServer(webAppId);

  // Without its environment the app must get a new one, and not fall back to the `python3` of the
  // PATH, whose path would then be the answer.
  rmSync(join(cwd, '.venv'), { recursive: true });
  await startDevServer({ webAppId, kind: 'api', cwd });
  const again = await fetch(`http://localhost:${expectedAppPort(webAppId)}`);
  expect(await again.text()).toBe(join(cwd, '.venv/bin/python3'));
  await stopDevServer(webAppId);
});

test('a server that dies by itself leaves its last words until the next start', async () => {
  const webAppId = await appWithOwnPort();
  // It lives for 300 ms after it has begun to listen, long enough to count as started. Its last
  // words are coloured, and the colours must be gone from `said`, since the pattern below allows
  // nothing else on that line.
  const dies = `${SERVER} setTimeout(() => { console.error('\\x1b[31mout of cakes\\x1b[39m'); process.exit(3); }, 300);`;
  const cwd = appFolder({
    'package.json': { scripts: { dev: 'node server.js' } },
    'server.js': dies,
    '.env.local': 'PATH=/opt/mine:$PATH\n',
  });
  const start = () => startDevServer({ webAppId, kind: 'web', cwd });
  expect(await start()).toMatchObject({ ok: true });
  await vi.waitFor(() => expect(lastEnd(webAppId)).toMatchObject({ exitCode: 3 }));
  expect(lastEnd(webAppId)?.said).toMatch(/^out of cakes$/m);
  noteChangedCode(join(home, 'another'));
  expect(lastEnd(webAppId)?.changed).toBe(undefined);
  noteChangedCode(cwd);
  expect(lastEnd(webAppId)?.changed).toBe(true);
  // A new start clears the remembered end, and a stop that somebody asked for doesn't leave one.
  await start();
  await stopDevServer(webAppId);
  expect(lastEnd(webAppId)).toBe(null);
});

test('why an app doesn’t start stands near the end of what it said, however long the way to its folder is', async () => {
  const webAppId = await appWithOwnPort();
  // The failure lies two files deep, so Node adds a list of the files that led there, with full
  // paths. They have to come out relative to the app, as in `- orders.js`.
  const cwd = appFolder({
    'package.json': { scripts: { dev: 'node server.js' } },
    'server.js': "require('./orders');",
    'orders.js': "require('./prices');",
  });
  const { error } = (await startDevServer({ webAppId, kind: 'web', cwd })) as { error: string };
  expect(error).not.toContain(cwd);
  const lines = error.split('\n');
  // If the line is missing this is -1, and `slice(-1)` then holds only the last line, so the next
  // check fails instead of passing by chance.
  const reason = lines.indexOf("Error: Cannot find module './prices'");
  expect(lines.slice(reason)).toContain('- orders.js');
  expect(lines.length - reason).toBeLessThan(10);
});

test('an app runs as it was changed while it started, and lives on while its server begins anew', async () => {
  const webAppId = await appWithOwnPort();
  // After each answer this server closes its port for 1.5 seconds while its process lives on, much
  // like a tool that reloads itself.
  const restarts = `const server = require('node:http').createServer((_, response) => {
    response.writeHead(200, { connection: 'close' }).end('Hello', () => {
      server.close(() => setTimeout(() => server.listen(process.env.PORT), 1500));
      server.closeAllConnections();
    });
  }).listen(process.env.PORT)`;
  const dev = (command: string) => JSON.stringify({ scripts: { dev: command } });
  // Looks every 50 ms whether `server.js` exists and then ends with code 0, without ever having
  // listened. The start that is under way must carry on with the new script instead of reporting
  // this end as a failure.
  const waits = `node -e "setInterval(() => fs.existsSync('server.js') && process.exit(), 50)" --`;
  const cwd = appFolder({ 'package.json': dev(waits) });
  const starting = startDevServer({ webAppId, kind: 'web', cwd });
  // npm prints the command before it runs it, so this text shows that the old script has been
  // taken.
  await vi.waitFor(() => expect(devServerOutput(webAppId)).toContain('setInterval'));
  // The script has to be changed before `server.js` is written, since the arrival of that file
  // ends the waiting process.
  writeFileSync(join(cwd, 'package.json'), dev('node server.js'));
  writeFileSync(join(cwd, 'server.js'), restarts);
  expect(await starting).toMatchObject({ ok: true });
  const address = `http://localhost:${expectedAppPort(webAppId)}`;
  // This request sets off the pause. It may itself fall into one that an earlier look at the port
  // has caused, so its failure doesn't matter.
  await fetch(address).catch(() => {});
  await vi.waitUntil(async () => !(await urlLive(address)));
  // The port is closed at this moment, so a server judged by one look would be forgotten here. It
  // has to be given time while its process lives.
  expect(await getLiveDevServer(webAppId)).toBeTruthy();
  const again = await fetch(address);
  expect(again.status).toBe(200);
  await stopDevServer(webAppId);
});

test('an app that is up at a port of its own is not said to have failed', async () => {
  const webAppId = await appWithOwnPort();
  // Port 0 lets the system choose any free one, so the server is up but never at the port that the
  // daemon waits for.
  const dev = `node -e "require('node:net').createServer().listen(0, () => console.log('It is up'))" --`;
  const starting = startDevServer({
    webAppId,
    kind: 'web',
    cwd: appFolder({ 'package.json': { scripts: { dev } } }),
  });
  // The command that npm prints contains the same words, but not at the start of a line, hence the
  // `^`.
  await vi.waitFor(() => expect(devServerOutput(webAppId)).toMatch(/^It is up/m));
  const soon = Date.now();
  // Moves the clock 200 seconds ahead, so the waiting start finds its time used up. Only
  // `Date.now` is replaced, and timers go on as usual.
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => soon + 200_000);
  const { error } = (await starting) as { error: string };
  clock.mockRestore();
  expect(error).toContain(`didn’t answer at port ${await resolveAppPort(webAppId)}`);
  expect([listDevServers(), await listRecords()]).toEqual([[], []]);
});

test('an app whose script takes no options is told its port all the same', async () => {
  const webAppId = await appWithOwnPort();
  // Any argument makes this server fail, so the usual `--port` ends the first attempt. The app can
  // only come up if it is tried without options and reads PORT.
  const refuses = `if (process.argv[2]) throw Error('Unknown: ' + process.argv.slice(2).join(' '));`;
  const cwd = appFolder({
    'package.json': { scripts: { dev: 'node server.js' } },
    'server.js': refuses + SERVER,
  });
  expect(await startDevServer({ webAppId, kind: 'web', cwd })).toMatchObject({ ok: true });
  await stopDevServer(webAppId);
});

test('an app that nobody has built yet is built before it starts, or says why it can’t be', async () => {
  const webAppId = await appWithOwnPort();
  const build = `node -e "fs.cpSync('server.js', 'dist/server.js')"`;
  const cwd = appFolder({
    'package.json': { scripts: { build, start: 'node dist/server.js' } },
    'server.js': SERVER,
  });
  const start = () => startDevServer({ webAppId, kind: 'web', cwd });
  expect(await start()).toMatchObject({ ok: true });
  // The checks of a change build it again, long after its code was written.
  writeFileSync(join(cwd, 'dist/server.js'), SERVER.replace('GREETING +', '"Built anew" +'));
  // Nobody has noted a change, yet the new output of the build must be what runs once this
  // resolves. The text differs only in the greeting, which `SERVER` uses once before a plus sign.
  const { server } = await serverAfterChange(webAppId, 0);
  expect(await (await fetch(server!.url)).text()).toContain('Built anew');
  await stopDevServer(webAppId);
  // One that is built says itself what is wrong.
  writeFileSync(join(cwd, 'dist/server.js'), 'throw Error("No key")');
  expect(await start()).toMatchObject({ ok: false, error: expect.stringContaining('No key') });
  // Without `dist` the app has to be built again, and without `server.js` there is nothing to
  // copy, so the failure must come from the build and not from the start.
  rmSync(join(cwd, 'dist'), { recursive: true });
  rmSync(join(cwd, 'server.js'));
  expect(await start()).toMatchObject({ ok: false, error: expect.stringMatching(/not be built.+ENOENT/s) });
  expect([listDevServers(), await listRecords()]).toEqual([[], []]);
});

test('a start that is given up leaves nothing behind', async () => {
  const webAppId = await appWithOwnPort();
  // Prints one line and then stays alive without ever listening, so the start would remain pending
  // until its time is up.
  const dev = `node -e "console.log('building'); setTimeout(() => {}, 1e6)" --`;
  const cwd = appFolder({ 'package.json': { scripts: { dev } } });
  const starting = startDevServer({ webAppId, kind: 'web', cwd });
  await vi.waitFor(() => expect(devServerOutput(webAppId)).toMatch(/^building/m));
  await stopDevServer(webAppId);
  // The pending start has to resolve with a reason. If it were left hanging or rejected, whoever
  // called it would never get the usual result.
  expect(await starting).toMatchObject({ ok: false, error: expect.stringContaining('was stopped') });
  expect([listDevServers(), await listRecords()]).toEqual([[], []]);
});

test.each([
  ['', {}],
  [', also with a home folder of its own', { HOME: '/another' }],
])(
  'a server in a terminal of its owner is found by its port and ended when the owner asks%s',
  async (_, env) => {
    const webAppId = await appWithOwnPort();
    const port = await resolveAppPort(webAppId);
    // Next names its process like this, over which some tools stumble.
    const code = `process.title = 'next-server (v1'; require('node:http').createServer().listen(${port}, () => console.log('up'))`;
    const theirs = spawn(process.execPath, ['-e', code], { cwd: home, env: { ...process.env, ...env } });
    // Listens for the end before anything is stopped, so the event can't be missed.
    const ended = once(theirs, 'exit');
    // `up` is printed once the port is open. Starting the app before that could find the port
    // free.
    await once(theirs.stdout, 'data');
    expect(await startDevServer({ webAppId, kind: 'web', cwd: home })).toMatchObject({
      server: { adopted: true },
    });
    await stopDevServer(webAppId);
    // Code null together with the signal shows that the process was ended from outside and did not
    // exit by itself.
    expect(await ended).toEqual([null, 'SIGTERM']);
  },
);

test.runIf(process.platform === 'linux')(
  'a server that an agent has started begins anew with other settings, and not where nothing else would start it',
  async () => {
    // The port goes into the source as it is, so it can be a number or the expression
    // `process.env.PORT`.
    const serve = (port: number | string) =>
      `require('node:http').createServer((_, answer) => answer.end(String(process.env.HOURS))).listen(${port}, () => console.log('up'))`;
    // Has no script, so once the agent's server was ended, nothing could bring it back. It must
    // keep running with its old environment.
    const ownWay = appFolder({});
    const cwd = appFolder({
      'package.json': { scripts: { dev: 'node server.js' } },
      'server.js': serve('process.env.PORT'),
    });
    const answers = [];
    for (const folder of [ownWay, cwd]) {
      const webAppId = await appWithOwnPort();
      const port = await resolveAppPort(webAppId);
      // The mark in the environment is how a process is recognised as started by an agent. It is a
      // new one for each server.
      const env = { ...process.env, [MARK]: newMark() };
      const server = spawn(process.execPath, ['-e', serve(port)], { cwd: folder, env });
      await once(server.stdout, 'data');
      await startDevServer({ webAppId, kind: 'web', cwd: folder });
      // The server is taken first and recognised as the agent's a little later, so this has to be
      // waited for before the settings change.
      await vi.waitFor(() => expect(registeredEntry(webAppId)?.isOfAgent).toBe(true));
      writeFileSync(join(folder, '.env'), 'HOURS=late');
      noteChangedSettings(folder);
      await serverAfterChange(webAppId, 0);
      answers.push(await (await fetch(`http://localhost:${port}`)).text());
      await stopDevServer(webAppId);
    }
    // In the order of the folders: the first server still runs without `HOURS`, and the second was
    // started anew through the script and has it.
    expect(answers).toEqual(['undefined', 'late']);
  },
);

test.runIf(process.platform === 'linux')(
  'an app whose port somebody else has taken since gets another, and never their server',
  async () => {
    const cwd = appFolder({
      'package.json': { scripts: { dev: 'node server.js' } },
      'server.js': `require('node:http').createServer((_, answer) => answer.end('mine')).listen(process.env.PORT)`,
    });
    // Runs in the root folder, so nothing ties this process to the app but the port. `by` adds
    // what makes it somebody else's.
    const theirs = (port: number, by: object) => {
      const code = `require('node:http').createServer((_, answer) => answer.end('theirs')).listen(${port}, () => console.log('up'))`;
      return spawn(process.execPath, ['-e', code], { cwd: '/', ...by });
    };
    const others: object[] = [{ env: { HOME: '/another' } }];
    // Only the system's own user can act for another one.
    if (process.getuid?.() === 0) others.push({ uid: 65_534 });
    for (const by of others) {
      const webAppId = await appWithOwnPort();
      const given = await resolveAppPort(webAppId);
      const server = theirs(given, by);
      await once(server.stdout, 'data');
      const describe = async () => ({ webAppId, kind: 'web', cwd });
      // Holding the port isn't enough to be offered as the agent's server for this app.
      expect(await findAgentServer(webAppId, describe)).toBe(null);
      expect(await startDevServer({ webAppId, kind: 'web', cwd })).toMatchObject({ ok: true, reused: false });
      const port = expectedAppPort(webAppId);
      expect([port === given, await (await fetch(`http://localhost:${port}`)).text()]).toEqual([
        false,
        'mine',
      ]);
      await stopDevServer(webAppId);
      // Stopping the app must only end its own server. The other one still answers at the port
      // that was first meant for the app.
      expect(await urlLive(`http://localhost:${given}`)).toBe(true);
      server.kill();
    }
  },
);

test('servers that nobody looked at for longest make room, and what others started stays', async () => {
  // Puts an entry without a process into the table. The time is set again after `register`, on the
  // very object that was handed over, so the order of use is the one given here whatever
  // registering does to it.
  const run = (webAppId: string, lastUsedAt: number, adopted = false) => {
    const what = { webAppId, kind: 'web', cwd: home, script: 'dev', flavor: 'web' as const, output: '' };
    const entry = { ...what, port: 1, url: '', startedAt: 0, lastUsedAt, tunnel: false, adopted };
    register(entry);
    entry.lastUsedAt = lastUsedAt;
  };
  for (const [id, usedAt] of Object.entries({ new: 4, old: 1, next: 3, older: 2 })) run(id, usedAt);
  // `old` was used longest ago, at 1, but it is the one about to start and so is spared. `older`
  // comes next with 2.
  expect(evictForNewServer('old')).toEqual(['older']);
  for (const id of ['next', 'new', 'old']) run(id, 1, true);
  run('own', 9);
  // `own` was used last of all, at 9, yet it has to go because the other three are adopted. After
  // that nothing is left that may be ended, so the second call gives an empty list.
  expect([evictForNewServer('fifth'), evictForNewServer('fifth')]).toEqual([['own'], []]);

  // Must come before `startIdleSweep`, or its interval would be a real one that
  // `advanceTimersByTime` can't move. `Date` stays real, so `used` counts as just used.
  vi.useFakeTimers({ toFake: ['setInterval'] });
  run('idle', 0);
  run('used', Date.now());
  startIdleSweep();
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  const left = listDevServers().map(({ webAppId }) => webAppId);
  // Only `idle` is gone. The adopted ones were last used at 1, just as long ago, but the sweep
  // leaves them alone.
  expect(left.sort()).toEqual(['new', 'next', 'old', 'used']);
  await Promise.all(left.map(stopDevServer));
});

test('a server that takes its time to begin anew isn’t said to have ended', async () => {
  const webAppId = await appWithOwnPort();
  const port = await resolveAppPort(webAppId);
  const what = { webAppId, kind: 'web', cwd: home, script: 'dev', flavor: 'web' as const, output: '' };
  const entry = { ...what, port, url: '', startedAt: 0, lastUsedAt: 0, tunnel: false, adopted: false };
  // A process that hasn't ended and says that it is beginning anew. That is what must keep
  // `getLiveDevServer` waiting while nobody listens at the port.
  const is = { ended: () => false, beginsAnew: () => true, exitCode: () => null };
  register({ ...entry, proc: { ...is, pid: 0, onOutput() {}, onExit() {}, kill: async () => {} } });
  const look = getLiveDevServer(webAppId);
  // The look is still pending during these seconds with the port closed. If it gave up within
  // them, it would return null and leave an end behind.
  await sleep(6_000);
  const server = createServer().listen(port);
  expect([(await look)?.webAppId, lastEnd(webAppId)]).toEqual([webAppId, null]);
  server.close();
  await stopDevServer(webAppId);
});

test('every app prefers its own port and gets another when that is taken', async () => {
  // The preferred port is worked out from the id alone. Fixed values make a change of that
  // calculation visible, which would move apps to other ports.
  expect(preferredAppPort('27edcc9f-4f89-4076-84be-bd0049a687f7')).toBe(5855);
  expect(preferredAppPort('30711f74-4bda-4be3-ab32-363b627305b2')).toBe(5888);
  const id = randomUUID();
  const busy = createServer();
  // Somebody else may have it: it is busy either way.
  await new Promise<void>((done) => {
    // Both outcomes go on: the port is taken by this listener, or the error says that it was taken
    // before.
    busy.once('error', () => done()).listen(preferredAppPort(id), '0.0.0.0', done);
  });
  // All three are asked for at once, so each must see what the others are getting, or two could
  // end up with the same port.
  const given = await Promise.all([id, randomUUID(), randomUUID()].map(resolveAppPort));
  busy.close();
  expect(given[0]).not.toBe(preferredAppPort(id));
  expect(expectedAppPort(id)).toBe(given[0]);
  expect(new Set(given).size).toBe(3);

  // The firewall of Windows asks about every program that listens to the network.
  const listen = vi.spyOn(Server.prototype, 'listen');
  await onPlatform('win32', () => resolveAppPort(randomUUID()));
  // Without this the loop below would also pass when nothing had listened at all.
  expect(listen).toHaveBeenCalled();
  for (const [options] of listen.mock.calls) expect(options).toMatchObject({ host: '127.0.0.1' });
  listen.mockRestore();
});

test.each(['web', 'mobile', 'api-hono', 'api-python'])(
  'what a new app of the kind %s begins with can be run',
  (kind) => {
    // Only the plan is checked and nothing is started: each kind needs files from which a command
    // can be found.
    expect(planFor(appFolder(starterFiles(kind, 'Sales')), kind, 8081)).not.toBe(null);
  },
);

test('the files of a folder say how it is served', () => {
  // Gives the whole command as one line, or null if there is no plan. The tunnel only shows up for
  // Expo: a Next app asked for one gets the same command as without it.
  const plan = (files: Parameters<typeof appFolder>[0], kind: string, tunnel = false) => {
    const found = planFor(appFolder(files), kind, 8081, { tunnel });
    return found && [found.command.replace(home, ''), ...found.args].join(' ');
  };
  const scripts = (scripts: object) => ({ 'package.json': { scripts } });
  // The kind decides between two scripts that could both serve: `mobile` takes the one with Expo,
  // `web` the one with Next.
  const both = { start: 'expo start', web: 'next dev' };
  // npm keeps the first `--` for itself, while yarn and pnpm need none. If the script ends in
  // another `npm run`, a second one is needed: `npm run dev -- -- --port 8081` becomes `npm run
  // page -- --port 8081`, which hands the port to `vite`. A script that already has its own `--`
  // gets just one. What a script runs counts more than its name, so `prisma migrate dev` is no
  // server although it ends in `dev`.
  const cases: [string | null, string | null][] = [
    [plan(scripts({ start: 'expo start' }), 'mobile', true), 'npm run start -- --port 8081 --go --tunnel'],
    [plan(scripts({ dev: 'next dev' }), 'web', true), 'npm run dev -- --port 8081'],
    [plan(scripts({ start: 'next start', dev: 'next dev' }), 'mobile'), 'npm run dev -- --port 8081'],
    [plan(scripts(both), 'mobile'), 'npm run start -- --port 8081 --go'],
    [plan({ ...scripts(both), 'yarn.lock': '' }, 'web'), 'yarn run web --port 8081'],
    [plan({ ...scripts({ dev: 'vite' }), 'pnpm-lock.yaml': '' }, 'web'), 'pnpm run dev --port 8081'],
    [
      plan(scripts({ 'db:migrate': 'prisma migrate dev', dev: 'tsx watch src' }), 'api'),
      'npm run dev -- --port 8081',
    ],
    [plan(scripts({ ship: 'deploy --dev', serve: 'wrangler dev' }), 'api'), 'npm run serve -- --port 8081'],
    [
      plan(scripts({ dev: 'npm run css && npm run page', css: 'tailwindcss', page: 'vite' }), 'web'),
      'npm run dev -- -- --port 8081',
    ],
    [plan(scripts({ dev: 'npm run page -- --open', page: 'vite' }), 'web'), 'npm run dev -- --port 8081'],
    [plan(scripts({ dev: 'npm run dev --workspace page' }), 'web'), 'npm run dev -- -- --port 8081'],
    [
      plan(scripts({ dev: 'NODE_ENV=test npm run page', page: 'vite' }), 'web'),
      'npm run dev -- -- --port 8081',
    ],
    [plan(scripts({ dev: 'bun --bun next dev' }), 'web'), 'npm run dev -- --port 8081'],
    [plan(scripts({ 'db:migrate': 'prisma migrate dev' }), 'api'), null],
    [
      plan({ 'api/index.py': '', 'requirements.txt': '' }, 'api'),
      'python3 -m uvicorn api.index:app --host 127.0.0.1 --port 8081 --reload',
    ],
    [plan({ 'requirements.txt': '', 'package.json': 'no json' }, 'api'), null],
  ];
  for (const [found, expected] of cases) expect(found).toBe(expected);

  const notices = (scripts: object) =>
    planFor(appFolder({ 'package.json': { scripts } }), 'web', 1)?.noticesChanges;
  // What counts is what stays running: the last command after `&&`, and with `&` or `concurrently`
  // all parts, also those reached through another script.
  expect(
    [
      { dev: 'prisma generate && next dev' },
      { dev: 'node --watch server.js' },
      { dev: 'npm run page & npm run api', page: 'vite', api: 'tsx watch api.ts' },
      { dev: 'concurrently -k "next dev" "nodemon api.js"' },
    ].map(notices),
  ).toEqual([true, true, true, true]);
  // One part that doesn't notice its changes is enough for false, or its old code would go on
  // running. `next build` ends before the server starts and so proves nothing.
  expect(
    [
      { dev: 'node server.js' },
      { dev: 'next build && node server.js' },
      { dev: 'npm run page & npm run api', page: 'vite', api: 'node api.js' },
      { dev: 'concurrently vite "node api.js"' },
    ].map(notices),
  ).toEqual([false, false, false, false]);

  // Only a plain program name at the start counts, after any variables. A chain, `npx`, a path or
  // an empty script gives null.
  const programs = ['A=1 expo start', 'next dev && echo up', 'npx expo start', './run.sh', ''].map(
    scriptBinary,
  );
  expect(programs).toEqual(['expo', null, null, null, null]);
});

test('a Next server that has the folder already is taken, and nothing else that its lock could name', async () => {
  const webAppId = await appWithOwnPort();
  const code = `require('node:http').createServer().listen(0, function () { console.log(this.address().port) })`;
  const own = appFolder({});
  const theirs = spawn(process.execPath, ['-e', code], { cwd: own });
  const ended = once(theirs, 'exit');
  // The first output of the process is the port that the system chose for it.
  const port = Number(String((await once(theirs.stdout, 'data'))[0]));
  // Writes the lock into the folder before the start, as if a Next server had left it there. The
  // folders have no scripts, so a start can only succeed by taking a server that runs.
  const start = (lock: object, cwd = own) => {
    mkdirSync(join(cwd, '.next/dev'), { recursive: true });
    writeFileSync(join(cwd, '.next/dev/lock'), JSON.stringify(lock));
    return startDevServer({ webAppId, kind: 'web', cwd });
  };

  // Left by a server that has ended since, while another program got its port.
  expect(await start({ pid: process.pid, port })).toMatchObject({ ok: false });
  // The process, port and folder are right, but the host in the address is not this machine. The
  // server is still taken, at a local address built from its port.
  const strange = { pid: theirs.pid, port, appUrl: `http://example.com:${port}` };
  // A folder that was copied has the lock of the one that it was copied from.
  expect(await start(strange, appFolder({}))).toMatchObject({ ok: false });
  expect(await start(strange)).toMatchObject({ server: { adopted: true, url: `http://localhost:${port}` } });
  await stopDevServer(webAppId);
  expect(await ended).toEqual([null, 'SIGTERM']);
});

test('where a Next server runs is read from its lock, or from the refusal of a second one', () => {
  const lock = { pid: 36282, port: 5827, url: 'http://127.0.0.1:5827' };
  expect(parseNextDevLock('{"pid":36282,"port":5827,"appUrl":"http://127.0.0.1:5827"}')).toEqual(lock);
  // An address that can't be read, names another port than the lock or isn't http is dropped, and
  // a local one with the port 4000 takes its place.
  for (const appUrl of ['nonsense', 'http://localhost:5432', 'ftp://localhost:4000'])
    expect(parseNextDevLock(JSON.stringify({ pid: 1, port: 4000, appUrl }))?.url).toBe(
      'http://localhost:4000',
    );
  // No JSON, no object with the fields, no port, and a port above 65535: without a usable process
  // and port there is nothing to take.
  for (const text of ['x', '[]', '{"pid":1}', '{"pid":1,"port":70000}'])
    expect(parseNextDevLock(text)).toBe(null);

  // The server prints such a `Local` line for itself too. Only the one after the refusal may
  // count, so this text alone gives null.
  const ready = '- Local: http://localhost:5828\nReady\n';
  const refusal = (url: string) =>
    `Another next dev server is already running.\n- Local: ${url}\n- PID: 36282`;
  expect(runningElsewhereFrom(ready + refusal(lock.url))).toEqual(lock);
  expect(runningElsewhereFrom(ready + refusal('http://example.com:5827'))).toBe(null);
  expect(runningElsewhereFrom(ready)).toBe(null);
});

test('only addresses of the tunnel service count, the last one first', () => {
  // The first address is valid but not the last valid one. In the third, `exp.direct` is only the
  // middle of a longer host name, so the second wins.
  const text =
    'exp://a-1.exp.direct old\n› exp://b.anonymous.8081.exp.direct:80\nexp://c.exp.direct.evil.com';
  expect(tunnelUrlFrom(text)).toBe('exp://b.anonymous.8081.exp.direct:80');
  expect(tunnelUrlFrom('exp://192.168.1.2:8081')).toBe(undefined);
});

test('after a crash only processes that still hold their port are ended', async () => {
  const row = { cwd: '/a', startedAt: 1 };
  // The record names the test process, but the listener at port 1 is reported as 1, so it must not
  // be ended.
  await remember({ ...row, webAppId: 'own', pid: process.pid, port: 1 });
  // Process and port have the same number, so `listeners` can confirm a process by simply
  // returning the port.
  for (const pid of [11, 12, 13]) await remember({ ...row, webAppId: `app-${pid}`, pid, port: pid });
  const killed: number[] = [];
  const stopped = await reapOrphans({
    // The port of the last one is somebody else's now.
    listeners: async (port) => [port === 13 ? 99 : port],
    kill(pid) {
      if (pid === 11) throw new Error('gone');
      killed.push(pid);
    },
    log: () => {},
  });
  // 11 holds its port but is gone when it is to be ended, so it isn't reported. 12 is ended. 13 is
  // left alone, since 99 holds its port. The records are all removed, whatever became of their
  // processes.
  expect([killed, stopped.map(({ pid }) => pid), await listRecords()]).toEqual([[12], [12], []]);
});
