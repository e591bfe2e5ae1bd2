/*
 * Runs the configuration manager against real files in a temporary folder, with a small fake of
 * the desktop runtime. `folder` is shared between that fake and the tests: the hook before each
 * test points it at a new directory holding a template, and a test may change it further until it
 * calls `manager()`, because the paths are fixed when the manager is constructed. What the manager
 * answers is then compared with what `onDisk()` reads back.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';

/**
 * Hoisted because `vi.mock` is moved above the imports and its factory closes over this object.
 */
const folder = vi.hoisted(() => ({ userData: '', app: '', known: {} as Record<string, string | undefined> }));
vi.mock('@/desktop/runtime', () => ({
  app: {
    isPackaged: false,
    getPath: (name: string) => {
      const path = name === 'userData' ? folder.userData : folder.known[name];
      if (!path) throw new Error(`Failed to get '${name}' path`);
      return path;
    },
    getAppPath: () => folder.app,
    getVersion: () => '2.0.0',
  },
}));

let file: string;
/**
 * Resetting the modules drops the singleton, so each call acts like a new launch: nothing in
 * memory, the file read again.
 */
async function manager() {
  vi.resetModules();
  return (await import('./config-manager')).configManager;
}
const onDisk = () => JSON.parse(readFileSync(file, 'utf8'));

beforeEach(() => {
  folder.userData = mkdtempSync(join(tmpdir(), 'brimlet-config-'));
  folder.app = folder.userData;
  file = join(folder.userData, 'brimlet-config.json');
  mkdirSync(join(folder.app, 'resources'));
  writeFileSync(join(folder.app, 'resources', 'config-template.json'), '{"SUPABASE_ANON_KEY":"key"}');
  for (const method of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, method).mockImplementation(() => {});
});

test('the first load writes every setting to a file that only its owner can read', async () => {
  const config = await (await manager()).loadConfig();
  expect(config).toMatchObject({ supabaseAnonKey: 'key', theme: 'system', version: '2.0.0' });
  expect(onDisk()).toEqual(JSON.parse(JSON.stringify(config)));
  // The mask drops the file type bits: 0o100600 becomes 0o600.
  expect(statSync(file).mode & 0o777).toBe(0o600);
});

test('agents may use the folders of a person whose system speaks another language, and never the whole home folder', async () => {
  const home = homedir();
  // Three ways to resolve a folder: documents is taken as given, desktop equals the home folder
  // and falls back to `Desktop`, downloads is unknown here, so the fake throws and `Downloads` is
  // used.
  folder.known = { documents: join(home, 'Dokumenter'), desktop: home };
  const { security } = (await (await manager()).loadConfig()).bridge;
  const folders = ['Dokumenter', 'Desktop', 'Downloads', 'Brimlet'];
  expect(security.allowedPaths).toEqual(folders.map((name) => join(home, name, '**')));
});

test('a saved file keeps its settings, but neither an old backend nor a weaker policy', async () => {
  writeFileSync(
    file,
    JSON.stringify({
      theme: 'blue',
      version: '1.0.0',
      own: 1,
      bridge: {
        serverUrl: 'wss://old',
        coreApiUrl: 'https://old',
        deviceId: '',
        authToken: 't',
        security: { requireApprovalFor: ['my.own'], rateLimitPerMinute: 10 },
      },
    }),
  );
  const { bridge, ...config } = await (await manager()).loadConfig();
  expect(config).toMatchObject({ theme: 'system', version: '2.0.0', own: 1 });
  expect(bridge.authToken).toBe('t');
  expect(bridge.deviceId).not.toBe('');
  expect(bridge.serverUrl).not.toBe('wss://old');
  expect(bridge.coreApiUrl).not.toBe('https://old');
  expect(bridge.security.rateLimitPerMinute).toBe(10);
  expect(bridge.security.requireApprovalFor.at(0)).toBe('shell.runCommand');
  expect(bridge.security.requireApprovalFor.at(-1)).toBe('my.own');
});

test('a file that is no JSON is set aside, not overwritten', async () => {
  writeFileSync(file, '{"bridge": {"authTok');
  const config = await manager();
  await config.loadConfig();
  // The file exists, so this load isn't a first one and writes nothing; only the update below
  // does.
  expect(readFileSync(file, 'utf8')).toBe('{"bridge": {"authTok');
  await config.updateConfig({ theme: 'dark' });
  expect(onDisk().theme).toBe('dark');
  const aside = readdirSync(folder.userData).find((name) => name.includes('unreadable'))!;
  expect(readFileSync(join(folder.userData, aside), 'utf8')).toBe('{"bridge": {"authTok');
});

test('updates that are issued together both last, and a reset forgets the sign-in', async () => {
  const config = await manager();
  const { bridge } = await config.loadConfig();
  // Each update loads inside the queue, so the second spreads its change over the result of the
  // first. Merging before queueing would let the later write bring back the theme `system`.
  await Promise.all([
    config.updateConfig({ theme: 'dark' }),
    config.updateConfig({ bridge: { ...bridge, authToken: 't' } }),
  ]);
  expect(onDisk()).toMatchObject({ theme: 'dark', bridge: { authToken: 't' } });

  const fresh = await config.resetConfig();
  expect(fresh.bridge.authToken).toBeUndefined();
  expect(fresh.bridge.deviceId).toBe(bridge.deviceId);
  expect(onDisk().theme).toBe('system');
});

test('a computer keeps its id, which no other of the same name has', async () => {
  const { bridge } = await (await manager()).loadConfig();
  expect((await (await manager()).loadConfig()).bridge.deviceId).toBe(bridge.deviceId);
  // With the file gone the id must come from the defaults; a value built from the computer's name
  // alone would repeat and fail here.
  rmSync(file);
  expect((await (await manager()).loadConfig()).bridge.deviceId).not.toBe(bridge.deviceId);
});

test('without a public key the load fails with its name, and a second call answers what there is', async () => {
  writeFileSync(join(folder.app, 'resources', 'config-template.json'), '{}');
  const config = await manager();
  await expect(config.loadConfig()).rejects.toThrow(
    'Configuration loading failed: Missing required configuration: supabaseAnonKey',
  );
  // `load` stores the merged settings before it validates them, so the rejected call leaves them
  // in memory and this one returns them without reading or checking again.
  expect((await config.loadConfig()).theme).toBe('system');
});
