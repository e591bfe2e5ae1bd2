import { EventEmitter } from 'node:events';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type PageCaller, setPageChannels } from '@/system/page-channels';
import { partsWith } from '@/test/daemon-parts';
import { onPlatform } from '@/test/on-platform';
import { cleanupTerminalIPC, setupTerminalIPC } from './terminal-ipc';

/**
 * A real emitter, so that a test can fire the page events on which `endWithPage` ends terminals.
 * Its id equals the `pageId` of `page`.
 */
const contents = Object.assign(new EventEmitter(), { id: 1 });
const window = Object.assign(new EventEmitter(), { webContents: contents, isDestroyed: () => false });
vi.mock('@/desktop/runtime', () => ({ BrowserWindow: { getAllWindows: () => [window] } }));

/** Also the home folder: where installers put programs is known as soon as the modules are loaded. */
const folder = await vi.hoisted(async () => {
  const { mkdtempSync, realpathSync } = await import('node:fs');
  const { tmpdir } = await import('node:os');
  // Links are resolved because `pwd` in the shell is compared with this path.
  process.env.HOME = realpathSync(mkdtempSync(`${tmpdir()}/brimlet-terminals-`));
  return process.env.HOME;
});
const page: PageCaller = { pageId: 1, url: '' };
const answers = new Map<string, (caller: PageCaller, ...args: unknown[]) => unknown>();
/**
 * Being async, it turns what a handler throws at once, as `running` does for an unknown id, into a
 * rejection that `rejects` can catch.
 */
const ask = async (channel: string, ...args: unknown[]) => answers.get(channel)!(page, ...args);
const open = async (cwd = folder) => ((await ask('terminal:create', cwd)) as { id: string }).id;
const printed = new Map<string, string>();
const ended: unknown[] = [];

beforeAll(() => {
  process.env.SHELL = '/bin/sh';
  setPageChannels({
    handle: (channel, answer) => {
      answers.set(channel, answer as never);
      return () => {};
    },
    broadcast: (channel, payload) => {
      if (channel === 'terminal:exit') ended.push(payload);
      if (channel !== 'terminal:data') return;
      const { id, data } = payload as { id: string; data: string };
      // Output comes in pieces of any size; joined per terminal, a pattern may span several.
      printed.set(id, (printed.get(id) ?? '') + data);
    },
    sendTo: () => {},
  });
  setupTerminalIPC(partsWith({ call: vi.fn() }).outbox);
});
afterAll(async () => {
  // Waits until the shells have exited, before the folder they work in is removed.
  await cleanupTerminalIPC();
  rmSync(folder, { recursive: true });
});

test('A shell works in its folder, at its size, in no mode of ours, and tells how it ended', async () => {
  const id = await open();
  // Zero columns are raised to 1 before they reach the pty. The next call sets 101, and `stty
  // size` names rows first: `33 101`.
  await ask('terminal:resize', id, 0, 33);
  await ask('terminal:resize', id, 101, 33);
  await ask('terminal:write', id, 'pwd; stty size; echo $TERM/$NODE_ENV.\r');
  await vi.waitFor(() =>
    expect(printed.get(id)).toMatch(new RegExp(`${folder}\\s+33 101\\s+xterm-256color/\\.`)),
  );
  await ask('terminal:write', id, 'exit 7\r');
  await vi.waitFor(() => expect(ended).toEqual([{ id, exitCode: 7 }]));
  await expect(ask('terminal:write', id, 'x')).rejects.toThrow(`Terminal ${id} not found`);
});

test.each([
  [
    'A closed terminal',
    async (id: string) => {
      await ask('terminal:destroy', id);
      await ask('terminal:destroy', id);
    },
  ],
  ['The terminal of a page that was loaded anew', async () => void contents.emit('did-navigate')],
  ['The terminal of a page that has crashed', async () => void contents.emit('render-process-gone')],
])('%s ends what runs in it and says no more', async (_, close) => {
  const id = await open();
  // The terminal echoes the typed line too, but `pid $$` has no digits there, so only the shell's
  // own answer matches.
  await ask('terminal:write', id, 'echo "pid $$"; sleep 1000\r');
  const pid = await vi.waitFor(() => {
    const found = /pid (\d+)/.exec(printed.get(id) ?? '')?.[1];
    if (!found) throw new Error('not yet');
    return Number(found);
  });
  const before = ended.length;
  await close(id);
  // Signal 0 only asks whether the process group led by the shell still exists; it throws once
  // that is gone.
  await vi.waitFor(() => expect(() => process.kill(-pid, 0)).toThrow());
  // `end` drops the exit listener before it kills, so no exit is broadcast.
  expect(ended).toHaveLength(before);
});

test('On a Mac a shell finds what was installed, also in an app that was opened from the Dock', async () => {
  const { PATH } = process.env;
  process.env.PATH = '/usr/bin:/bin';
  writeFileSync(join(folder, '.profile'), 'PATH="/opt/homebrew/sbin:$PATH"\n');
  const id = await onPlatform('darwin', open);
  // The shell got its environment when it was spawned, so restoring the PATH here no longer
  // affects it.
  process.env.PATH = PATH;
  await ask('terminal:write', id, 'echo "has $PATH"\r');
  await vi.waitFor(() => expect(printed.get(id)).toMatch(/has \S*\/opt\/homebrew\/sbin/));
});

test('A shell in which an agent is set up finds it in the folder that its installer has just made', async () => {
  const { id } = (await ask('terminal:create', folder, { injectBrimletPath: true })) as { id: string };
  const install = 'mkdir -p ~/.local/bin && cp /bin/echo ~/.local/bin/just-installed';
  // The sum keeps the echoed command from matching: `42 times` appears only when the copied
  // program runs.
  await ask('terminal:write', id, `${install}; just-installed $((40 + 2)) times\r`);
  await vi.waitFor(() => expect(printed.get(id)).toContain('42 times'));
});

test.each([
  ['closed', 'into .npm-global'],
  ['chosen', 'into its own'],
])('An agent can be installed where npm’s folder is %s', async (prefix, place) => {
  const bin = join(folder, `node-${prefix}`);
  // Prints `its own` where the variable is unset, otherwise its value without the home folder:
  // `into .npm-global`.
  const told = `echo "into \${npm_config_prefix-its own}" | sed 's|${folder}/||'`;
  const npm = `#!/bin/sh\nif [ "$1" = prefix ]; then echo ${folder}/${prefix}; else ${told}; fi\n`;
  mkdirSync(bin);
  // `closed` is a file, so access below it fails with another code than ENOENT and the own prefix
  // is set. `chosen` doesn't exist: `isOpenTo` climbs to the writable home folder and nothing is
  // set.
  writeFileSync(join(bin, 'npm'), npm, { mode: 0o755 });
  // Nobody makes a folder in a file, not even an administrator.
  writeFileSync(join(folder, 'closed'), '');
  vi.stubEnv('PATH', `${bin}:${process.env.PATH}`);
  vi.stubEnv('npm_config_prefix', undefined);
  const { id } = (await ask('terminal:create', folder, { injectBrimletPath: true })) as { id: string };
  vi.unstubAllEnvs();
  await ask('terminal:write', id, 'npm install -g agent\r');
  await vi.waitFor(() => expect(printed.get(id)).toContain(place));
});

test('A missing folder is named', async () => {
  const id = await open();
  const gone = join(folder, 'gone');
  // The number is taken before the folder is checked: after `terminal-8`, the failure uses 9 and
  // the next shell is `terminal-10`.
  await expect(open(gone)).rejects.toThrow(`Failed to create terminal: There is no folder ${gone}`);
  // The failed one has used its number.
  expect(await open()).toBe(`terminal-${Number(id.split('-')[1]) + 2}`);
});
