import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { listPreviews, stopAllPreviews } from '@/quarn/creative/preview-servers';
import { resolveInWorkspace } from '@/quarn/creative/workspace-paths';
import { portOpen } from '@/system/loopback';
import { startComputer } from '@/test/computer';

/**
 * Awaited at the top level, so the computer is ready before the tests are even registered.
 */
const { account, cloud, daemon, home } = await startComputer();
const at = `/v1/projects/${account.project}/creative`;
const kind = 'video-editings';
// Preview servers are processes of their own and could outlive a failed test.
afterAll(stopAllPreviews);

test('a folder becomes the workspace of a project, and nobody else’s files are taken for ours', async () => {
  const offered = join(home, 'brimlet/desktop/creative', kind);
  const ask = async () => (await daemon.get(`${at}/workspace?kind=${kind}`)).body.data;
  expect(await ask()).toEqual({
    path: offered,
    state: 'free',
    label: '~/brimlet/desktop/creative/video-editings',
    kind,
  });
  mkdirSync(offered, { recursive: true });
  // One file is enough, even a hidden one: the folder turns from `free` to `occupied` and its path
  // is no longer offered.
  writeFileSync(join(offered, '.private'), '');
  expect(await ask()).toMatchObject({ path: null, state: 'occupied', reason: /already has files/ });

  // Nothing exists here yet; choosing the folder makes it and leaves a marker file inside.
  const chosen = join(home, 'films/summer');
  const put = (path: string) => daemon.put(`${at}/workspace`, { kind, path, name: ' Summer ' });
  const { body } = await put(chosen);
  expect(body.data).toMatchObject({ path: chosen, state: 'ours', workspace: { name: 'Summer', ordinal: 1 } });
  expect(readFileSync(join(chosen, '.brimlet-creative'), 'utf8')).toContain(`(${kind}).\nSafe to delete`);
  // From now on the chosen folder answers instead of the default, which is still occupied.
  expect(await ask()).toEqual({ path: chosen, state: 'ours', kind, chosen: true });
  const { data } = (await daemon.get(`${at}/workspaces?kind=${kind}`)).body;
  expect(data.workspaces).toMatchObject([{ local_path: chosen, onThisComputer: true }]);
  expect(data.suggested).toMatchObject({ path: offered, usable: false });

  const meant = async (mention: string) => {
    const query = new URLSearchParams({ project: account.project, mention });
    return (await daemon.get(`/v1/creative/workspaces/resolve?${query}`)).body.data?.workspace.local_path;
  };
  // A mention fits by name whatever its case, or by the kind of workspace and its ordinal, here 1.
  expect([await meant('summer'), await meant('Video-Workspace 1')]).toEqual([chosen, chosen]);
  expect(await meant('winter')).toBeUndefined();

  // Failing nine times outlasts repeated attempts, so the workspace has to be kept on this
  // computer alone. The request still succeeds and says so in `detail`.
  cloud.faults.add({ method: 'POST', path: '*/creative/workspaces', status: 500, times: 9 });
  const alone = (await put(join(home, 'films/winter'))).body.data;
  expect(alone).toMatchObject({ workspace: { name: 'video workspace 1', onThisComputer: true } });
  expect(alone.detail).toContain('Saved on this computer');

  expect((await put('films')).body.error.message).toBe('Choose a folder.');
  // The marker is a file, not a folder, so taking it fails and the error becomes a 400.
  expect((await put(join(chosen, '.brimlet-creative'))).status).toBe(400);
  expect((await daemon.get(`${at}/workspace?kind=design`)).status).toBe(400);
  expect(resolveInWorkspace(chosen, 'out/final.mp4')).toBe(join(chosen, 'out/final.mp4'));
  // Paths inside a workspace must be relative and stay in it: an empty one, one that climbs out
  // and an absolute one all give null.
  for (const path of ['', '../winter/x', '/etc/passwd']) expect(resolveInWorkspace(chosen, path)).toBeNull();
});

/** Takes the place of the tool that shows videos. */
const TOOL = `#!${process.execPath}
const port = process.argv[process.argv.indexOf('--port') + 1];
process.stdout.write('\\x1b[3');
setTimeout(() => process.stdout.write('1mStarting\\x1b[0m'), 50);
setTimeout(() => {
  if (require('fs').existsSync('broken')) process.exit(1);
  require('http').createServer((_, response) => response.end(String(process.pid))).listen(port, '127.0.0.1');
}, 200);`;

test('a workspace has one preview server, however often it is asked for, until it is stopped', async () => {
  const bin = join(home, 'tools');
  mkdirSync(bin, { recursive: true });
  // Named `npx` and placed first on PATH, the script is found before the real one.
  writeFileSync(join(bin, 'npx'), TOOL);
  chmodSync(join(bin, 'npx'), 0o755);
  vi.stubEnv('PATH', [bin, process.env.PATH].join(delimiter));
  const workspacePath = join(home, 'films/autumn');
  mkdirSync(workspacePath, { recursive: true });
  const start = async () => (await daemon.post(`${at}/preview`, { kind, workspacePath })).body.data;
  const stop = async () => (await daemon.post(`${at}/preview/stop`, { kind, workspacePath })).body.data;

  // Both requests arrive before a server is up. The second must wait for the first one's server
  // instead of starting another.
  const [first, second] = await Promise.all([start(), start()]);
  expect([first.reused, second]).toEqual([false, { url: first.url, reused: true }]);
  // The script answers with its process id, which lets the test kill it from outside; the list has
  // to notice that by itself.
  const pid = Number(await (await fetch(first.url)).text());
  process.kill(pid, 'SIGKILL');
  await vi.waitFor(() => expect(listPreviews()).toEqual([]));
  const again = await start();
  expect(again.reused).toBe(false);
  expect([await stop(), await stop()]).toEqual([{ stopped: true }, { stopped: false }]);
  // Checked right after the stop was answered, so the port must be free by then.
  expect(await portOpen(Number(new URL(again.url).port))).toBe(false);

  // Makes the script exit before it listens. It writes a colour sequence in two pieces, `\x1b[3`
  // and `1m`, so a bare `Starting` shows that they are joined before colours are removed.
  writeFileSync(join(workspacePath, 'broken'), '');
  expect(await start()).toEqual({
    url: null,
    error: "The preview server didn't come up.",
    detail: 'Starting',
  });
  expect(listPreviews()).toEqual([]);
  const gone = await daemon.post(`${at}/preview`, { kind, workspacePath: join(home, 'gone') });
  expect(gone.body.error.message).toBe('That folder no longer exists.');
  // Asking for a preview must not create the missing folder.
  expect(existsSync(join(home, 'gone'))).toBe(false);
});
