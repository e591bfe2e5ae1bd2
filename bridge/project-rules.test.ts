import { mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, sep } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { CapabilityParams } from '@/common/bridge/bridge-types';
import { defaultSecurityPolicy } from '@/common/bridge/security-defaults.pure';
import type { ConfigurationView } from '@/common/channels/bridge';
import { type PageCaller, setPageChannels } from '@/system/page-channels';
import { BridgeSecurity } from './bridge-security';
import { shellCapability } from './capabilities/shell';
import { resolveToolCall, type Workshop } from './command-pipeline';
import { registerConfigurationChannels } from './configuration-ipc';
import { ConfigurationStore } from './configuration-store';

const ada = { userId: 'ada', projectId: 'shop' };
let home: string;
let store: ConfigurationStore;
let page: (channel: string, ...args: unknown[]) => Promise<ConfigurationView>;
let refusal: (tool: string, params: CapabilityParams, projectId?: string) => string | undefined;

beforeEach(async () => {
  // The real path, because folders are compared by where links lead and the system's temporary
  // folder may itself be a link. HOME points here too, so that `~` in an entry means this folder.
  home = realpathSync(mkdtempSync(join(tmpdir(), 'project-rules-')));
  process.env.HOME = home;
  for (const folder of ['Documents', 'Work', 'Work/kept', '.ssh']) mkdirSync(join(home, folder));
  const policy = { ...defaultSecurityPolicy(home, sep), rateLimitPerMinute: 1000 };
  store = await ConfigurationStore.open(join(home, 'configurations.json'));
  // Collects the answers that registerConfigurationChannels hands over, so `page` can call them
  // directly. The fake has to be in place before that registration.
  const handlers = new Map<string, (caller: PageCaller, ...args: never[]) => unknown>();
  setPageChannels({
    handle: (channel, answer) => {
      handlers.set(channel, answer as never);
      return () => {};
    },
    broadcast: () => {},
    sendTo: () => {},
  });
  registerConfigurationChannels(store, () => policy);
  page = async (channel, ...args) =>
    handlers.get(`configuration:${channel}`)!(
      { pageId: 1, url: '' },
      ...(args as never[]),
    ) as Promise<ConfigurationView>;
  // Reads `store` and `policy` anew at each call, so a setting saved in between, or another store
  // put in the variable, counts at once. Undefined means only that the call was not refused; it
  // may still wait for an approval.
  refusal = (tool, params, projectId = 'shop') => {
    const workshop: Workshop = {
      capabilities: { getHandler: () => async () => {} } as never,
      approvals: {} as never,
      security: new BridgeSecurity(policy),
      settingsOf: (id) => ({ ...store.of({ userId: 'ada', projectId: id }), projectId: id }),
    };
    const call = resolveToolCall(tool, params, workshop, projectId);
    return call.status === 'error' ? call.reason : undefined;
  };
});
afterEach(() => setPageChannels(undefined));

test('refuses what the owner forbade in a project, and only there', async () => {
  const before = refusal('runCommand', { command: 'git push origin main' });
  const { terminal } = await page('blockCommand', ada, 'git push');
  // Spreads the terminal settings that blockCommand returned: saving the older ones would drop the
  // `git push` entry again.
  await page('save', ada, {
    terminal: {
      ...terminal,
      safety: { allowSudo: false, allowElevatedPrivileges: false },
      commandAccessControl: { ...terminal.commandAccessControl, mode: 'allowlist' },
    },
    desktop: { controls: { mouseControl: false, screenCapture: false, confirmBeforeActions: true } },
  });
  const blocked = 'Command contains blocked pattern: git push';
  expect([before, refusal('runCommand', { command: 'GIT PUSH' })]).toEqual([undefined, blocked]);
  expect(refusal('runCommand', { command: 'git push' }, 'other')).toBeUndefined();
  expect(refusal('runPython', { code: 'os.system("sudo ls")' })).toMatch(/use sudo/);
  // The saved allowlist is empty, which would refuse this command as well, so the test also fixes
  // the order: the more exact reason comes first. `ls sudoku` gets as far as the list, since
  // `sudo` there is only the start of a longer word.
  expect(refusal('runCommand', { command: 'su -c ls' })).toMatch(/as another user/);
  expect(refusal('runCommand', { command: 'ls sudoku' })).toMatch(/that list is empty/);
  expect(refusal('mouseClick', { x: 1, y: 1 })).toMatch(/use the mouse/);
  expect(refusal('takeScreenshot', {})).toMatch(/see the screen/);
  // Only a switch that is saved as false takes something away. `keyboardControl` was left out
  // above, and asking for the size of the screen doesn't count as seeing it.
  for (const [tool, params] of [
    ['keyboardPress', { keys: 'a' }],
    ['getScreenSize', {}],
  ] as const) {
    expect(refusal(tool, params)).toBeUndefined();
  }
  // Signed out, or read again by the next start of the app, the rules still stand.
  const again = await ConfigurationStore.open(join(home, 'configurations.json'));
  expect(again.of({ projectId: 'shop' })).toEqual(store.of(ada));
});

test('keeps file operations to the project’s folders, and changes to those it may change', async () => {
  const at = (...parts: string[]) => join(home, ...parts);
  symlinkSync(at('.ssh'), at('Work', 'link'));
  mkdirSync(at('Work/linked'));
  symlinkSync(at('Work/linked'), at('way'));
  // Nothing is saved for the project yet, so this is still the policy's own refusal, in the
  // policy's words.
  expect(refusal('readFile', { path: at('Work/a') })).toMatch(/not in allowed list/);
  const { filesystem } = await page('allowFolder', ada, '~/Work');
  expect(filesystem.allowedDirectories.map(({ path }) => path)).toContain(at('Documents'));
  const folder = (path: string, permission: 'read_only' | 'read_write') => ({ id: path, path, permission });
  // `~/Work` is open for changes, with read-only folders inside it. `both` and `linked` each have
  // two entries that contradict each other but lead to the same place, so neither is nearer than
  // the other and the read-only one must win.
  const allowedDirectories = [
    folder('~/Work', 'read_write'),
    folder(at('Work/kept'), 'read_only'),
    folder(at('Work/shop/archive'), 'read_only'),
    // The same folder once more, and once by a link to it.
    folder('~/Work/both/**', 'read_write'),
    folder(at('Work/both'), 'read_only'),
    folder('~/Work/linked', 'read_write'),
    folder('~/way', 'read_only'),
  ];
  await page('save', ada, {
    filesystem: { storage: { tempDirectory: '', maxFileSizeMb: 1 }, allowedDirectories },
  });
  // One byte more than 1 MB, counted as 1024 × 1024.
  writeFileSync(at('Work/large'), Buffer.alloc(2 ** 20 + 1));
  // For a change the nearest folder decides: `Work/kept/a` lies in both `Work` and `Work/kept`,
  // and the longer path, read-only, wins. `Work/shop` may be changed but holds the listed
  // `archive`, so moving it would carry that folder away. `Work/link/id` looks as if it were in
  // `Work` but leads into `.ssh`, which stays protected whatever the project allows.
  const cases: [tool: string, params: CapabilityParams, reason: RegExp | undefined][] = [
    [
      'readFile',
      { path: at('Documents/a') },
      /doesn't let agents into this folder.*Allowed in this project: ~\/Work/,
    ],
    ['listDirectory', { path: '~/Work' }, undefined],
    ['writeFile', { path: at('Work/new/a'), content: '' }, undefined],
    ['deleteFile', { path: at('Work') }, /it stays/],
    ['moveFile', { source: at('Work/shop'), destination: at('Work/new') }, /it stays: .*archive/],
    ['readFile', { path: at('Work/kept/a') }, undefined],
    ['writeFile', { path: at('Work/both/a'), content: '' }, /only read here/],
    ['writeFile', { path: at('Work/linked/a'), content: '' }, /only read here/],
    ['moveFile', { source: at('Work/kept/a'), destination: at('Work/a') }, /only read here/],
    ['readFile', { path: at('Work/link/id') }, /Path is blocked/],
    ['readFile', { path: at('Work/large') }, /exceeds limit of 1MB/],
    ['readFile', { path: at('Work/../x') }, /doesn't let agents into/],
  ];
  for (const [tool, params, reason] of cases) {
    if (reason) expect(refusal(tool, params), JSON.stringify(params)).toMatch(reason);
    else expect(refusal(tool, params), JSON.stringify(params)).toBeUndefined();
  }
  // For the policy an empty list of folders sets no limit; once saved for a project, it lets
  // agents in nowhere.
  await page('save', ada, { filesystem: { ...filesystem, allowedDirectories: [] } });
  expect(refusal('readFile', { path: at('Work/a') })).toMatch(/Allowed in this project: none/);
});

test('an entry for Brimlet’s own folder holds for the projects in it, unless they have one of their own', async () => {
  const projects = join(home, 'brimlet');
  mkdirSync(projects);
  const { filesystem } = await page('read', ada);
  const own = filesystem.allowedDirectories.find(({ path }) => path.endsWith('Brimlet'))!;
  // Only `brimlet` is made here, yet the entry that ends in `Brimlet` has to be reported as
  // existing.
  expect(await page('checkFolders', [own.path])).toEqual([
    { path: own.path, exists: true, accessible: true },
  ]);
  const allow = (...allowedDirectories: (typeof own)[]) =>
    page('save', ada, { filesystem: { ...filesystem, allowedDirectories } });
  const write = () => refusal('writeFile', { path: join(projects, 'shop/a.ts'), content: '' });
  await allow(own);
  expect([write(), refusal('deleteFile', { path: projects })]).toEqual([
    undefined,
    expect.stringMatching(/it stays/),
  ]);
  // The projects' folder now has an entry of its own, so it no longer takes over the write
  // permission of `own`.
  await allow(own, { id: 'projects', path: '~/brimlet', permission: 'read_only' });
  expect(write()).toMatch(/only read here/);
  await allow();
  expect(write()).toMatch(/doesn't let agents into/);
});

test('runs commands as the terminal page says', async () => {
  const { terminal } = await page('read', ada);
  process.env.SECRET_OF_ADA = 'x';
  const settings = {
    terminal: {
      ...terminal,
      shell: {
        ...terminal.shell,
        defaultShell: '/bin/sh',
        workingDirectory: '~/Work',
        maxConcurrentCommands: 1,
        inheritSystemEnvironment: false,
      },
    },
  };
  // Not awaited yet, so it still counts as running when the second command asks for the only
  // place.
  const first = shellCapability.runCommand({ command: 'echo "$0 $PWD [$SECRET_OF_ADA]"' }, settings);
  await expect(shellCapability.runCommand({ command: 'true' }, settings)).rejects.toThrow(
    /at once are running \(1\)/,
  );
  // `$0` shows the shell, `$PWD` that `~` was resolved, and the empty brackets that the variable
  // set above was not inherited.
  expect((await first).stdout.trim()).toBe(`/bin/sh ${join(home, 'Work')} []`);
  delete process.env.SECRET_OF_ADA;
});

test('a shell or folder that doesn’t exist is named before it is saved', async () => {
  const check = (defaultShell: string, workingDirectory = '') =>
    page('checkShell', { defaultShell, workingDirectory });
  expect(await check('/bin/nonsense')).toMatch(/no shell “\/bin\/nonsense”/);
  expect(await check('/bin/sh', '~/no/such')).toMatch(/no folder “~\/no\/such”/);
  for (const shell of ['', 'sh', '/bin/sh']) expect(await check(shell, '~')).toBe(null);
});

test('what can’t be read of a saved rule forbids, and what was never saved doesn’t', async () => {
  const { terminal, filesystem } = await page('read', ada);
  const path = join(home, 'configurations.json');
  // Writes the file past the store's own saving, to get contents the page would not send, then
  // replaces the store that `refusal` reads.
  const refusalOf = async (saved: object, [tool, params]: readonly [string, CapabilityParams]) => {
    writeFileSync(path, JSON.stringify({ ada: { shop: saved } }));
    store = await ConfigurationStore.open(path);
    return refusal(tool, params);
  };
  const { commandAccessControl, ...withoutCommands } = terminal;
  const { safety, ...withoutSafety } = terminal;
  const command = ['runCommand', { command: 'sudo ls' }] as const;
  const file = ['readFile', { path: join(home, 'Documents/a') }] as const;
  // Each saved section lacks a part or holds one of the wrong kind, and must forbid what that part
  // governs. The first case keeps `safety`, which lets `sudo` through, so the refusal comes from
  // the missing command rules, read as an empty allowlist.
  for (const [saved, call, reason] of [
    [{ terminal: withoutCommands }, command, /that list is empty/],
    [{ terminal: withoutSafety }, command, /use sudo/],
    [{ terminal: 'blocklist' }, command, /use sudo/],
    [{ desktop: {} }, ['takeScreenshot', {}], /see the screen/],
    [{ desktop: { controls: { mouseControl: 'off' } } }, ['mouseClick', { x: 1, y: 1 }], /use the mouse/],
    [{ filesystem: { storage: filesystem.storage } }, file, /Allowed in this project: none/],
  ] as const) {
    expect(await refusalOf(saved, call), JSON.stringify(saved)).toMatch(reason);
  }
  // Here `controls` can be read and merely lacks `screenCapture`, so the screen stays open, unlike
  // with `desktop: {}` above. The unknown section has to come back from the store unchanged.
  const half = { desktop: { controls: { mouseControl: false } }, of_tomorrow: { dusk: true } };
  expect(await refusalOf(half, ['takeScreenshot', {}])).toBeUndefined();
  expect(store.of(ada)).toEqual(half);
});
