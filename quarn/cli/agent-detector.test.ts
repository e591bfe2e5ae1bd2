/*
 * Runs the detector against fake command-line tools and checks what its lists say of them, how
 * long they wait and when the windows are told. Every test starts with a new home folder, four
 * fake tools and empty caches, since the detector remembers answers both in memory and in a file
 * under the home folder. Several tests rest on real delays, chosen to fall between the detector's
 * patience limits, so a change to those limits needs a look at the delays here.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { setPageChannels } from '@/system/page-channels';
import { type FakeAgents, fakeAgents } from '@/test/fake-agents';
import { detectAgent, detectAgents, detectAgentsAnew, invalidateAgentDetectionCache } from './agent-detector';
import { readSignIn } from './agent-sign-in';

let agents: FakeAgents;
beforeEach(() => {
  process.env.HOME = mkdtempSync(join(tmpdir(), 'brimlet-home-'));
  agents = fakeAgents({ only: ['claude', 'codex', 'opencode', 'copilot'] });
  // Clears what the module still holds in memory from the previous test; the versions kept on disk
  // are left behind with the old home folder.
  invalidateAgentDetectionCache();
});
afterEach(() => agents.remove());

describe('detectAgents', () => {
  it('names every tool with version and sign-in state, and asks none of them again while nothing changed', async () => {
    // Both calls clear the caches before either starts a tool. The second then finds the first
    // one's version run under the same file and shares its promise, so `codex` is started once.
    const [first, second] = await Promise.all([detectAgentsAnew(), detectAgentsAnew()]);
    const tools = [
      { id: 'claude', bin: 'claude', installed: true, version: '2.1.358 (Claude Code)', authed: true },
      { id: 'codex', bin: 'codex', installed: true, version: 'codex-cli 0.177.3', authed: true },
      { id: 'opencode', bin: 'opencode', installed: true, version: '1.19.5', authed: 'unknown' },
      { id: 'cursor', bin: 'cursor-agent', installed: false, authed: false },
      {
        id: 'copilot',
        bin: 'copilot',
        installed: true,
        version: 'GitHub Copilot CLI 1.0.102',
        authed: 'unknown',
      },
      { id: 'brimlet_code', bin: 'opencode', installed: true, version: '1.19.5', authed: true },
    ];
    expect(first).toEqual(expect.arrayContaining(tools));
    expect([second, await detectAgents()]).toEqual([first, first]);
    expect(agents.calls('codex')).toHaveLength(1);
  });

  it('answers without a tool that hangs or whose program is missing', async () => {
    agents.answers('codex', { '--version': { hang: true } });
    agents.answers('copilot', { '--version': { stdout: 'cannot find native binary', exitCode: 1 } });
    let hangs = true;
    // `detectAgent` has no patience limit, so this promise stays open as long as `codex` does. If
    // the flag is still true at the end, the list came without waiting for it.
    void detectAgent('codex').then(() => {
      hangs = false;
    });
    const found = async () => (await detectAgents()).filter(({ installed }) => installed).map(({ id }) => id);
    await vi.waitFor(async () => expect(await found()).toEqual(['claude', 'opencode', 'brimlet_code']));
    expect(hangs).toBe(true);
  });

  it('waits for a slow tool when the user looks again, and not for one that hangs', async () => {
    // 2.2 seconds lie between the 2 seconds that a first list waits and the 5 seconds allowed when
    // the user looks again: `detectAgents` would list this tool as missing.
    writeFileSync(join(agents.bin, 'copilot'), '#!/bin/sh\nsleep 2.2\necho 1.2.3\n');
    agents.answers('codex', { '--version': { hang: true } });
    const began = Date.now();
    const found = await detectAgentsAnew();
    expect(found.find(({ id }) => id === 'copilot')?.version).toBe('1.2.3');
    // The hanging `codex` costs the list its 5 seconds of patience; waiting for its version run to
    // time out would take 20.
    expect(Date.now() - began).toBeLessThan(10_000);
  });

  it('doesn’t take a tool for missing that was found before the app was started anew, and is slow now', async () => {
    const claude = async () => (await detectAgents()).find(({ id }) => id === 'claude');
    const startAnew = async (waitMs: number, exitCode = 0) => {
      // The list doesn't wait for the file to be written, so it must be there before the caches
      // are cleared. Clearing them leaves the file alone, as a restart would.
      await vi.waitFor(() =>
        expect(existsSync(join(process.env.HOME!, '.brimlet/agent-tools.json'))).toBe(true),
      );
      agents.answers('claude', { '--version': { stdout: '2.0.0 (Claude Code)', waitMs, exitCode } });
      invalidateAgentDetectionCache();
    };
    await detectAgents();
    await startAnew(5_000);
    // Five seconds outlast the first patience of 2, so the version comes from the file. The new
    // one appears once the tool has answered.
    expect(await claude()).toMatchObject({ installed: true, version: '2.1.358 (Claude Code)' });
    await vi.waitFor(async () => expect((await claude())?.version).toBe('2.0.0 (Claude Code)'));
    // A tool that fails at once has answered in time, so the remembered version isn't used.
    await startAnew(0, 1);
    expect(await claude()).toMatchObject({ installed: false });
  });

  it('sees a tool that was replaced, and a sign-out after a refresh', async () => {
    await detectAgents();
    // Signed out, the tool prints a proper answer and exits with 1; the sign-in check reads the
    // output whatever the exit code.
    agents.answers('claude', {
      '--version': { stdout: '3.0.0 (Claude Code)' },
      'auth status --json': { stdout: '{"loggedIn": false}', exitCode: 1 },
    });
    // Without this, the record would count for 5 seconds and the sign-in answer for a minute.
    invalidateAgentDetectionCache();
    expect(await detectAgent('claude')).toMatchObject({ version: '3.0.0 (Claude Code)', authed: false });
  });

  it('calls Codex signed out only where nothing of a login is left', async () => {
    vi.stubEnv('CODEX_API_KEY', '');
    vi.stubEnv('CODEX_HOME', mkdtempSync(join(tmpdir(), 'brimlet-codex-')));
    expect(await readSignIn('codex')).toBe(false);
    // The file holds neither a token nor a key, but its presence alone turns a certain `false`
    // into `unknown`.
    writeFileSync(join(process.env.CODEX_HOME!, 'auth.json'), '{"auth_mode":"another"}');
    expect(await readSignIn('codex')).toBe('unknown');
    vi.unstubAllEnvs();
  });

  it('finds a tool in a folder that only new terminals know, when the user looks again', async () => {
    // The login shell has answered by now, and an ordinary list won't ask it again. Only
    // `detectAgentsAnew` does, and so learns of the folder.
    await detectAgents();
    const folder = mkdtempSync(join(tmpdir(), 'brimlet-new-'));
    writeFileSync(join(folder, 'cursor-agent'), '#!/bin/sh\necho 1.0.0\n', { mode: 0o755 });
    const shell = join(folder, 'shell');
    // The loop leaves the last argument in `line`: the command that the shell was asked to run,
    // which then sees the longer PATH.
    writeFileSync(shell, `#!/bin/sh\nfor line; do :; done\nPATH="$PATH:${folder}"\neval "$line"\n`, {
      mode: 0o755,
    });
    vi.stubEnv('SHELL', shell);
    const found = await detectAgentsAnew();
    vi.unstubAllEnvs();
    expect(found.find(({ id }) => id === 'cursor')?.version).toBe('1.0.0');
  });

  it('tells the windows when a tool was found or lost, also one that the list didn’t wait for', async () => {
    const broadcast = vi.fn();
    setPageChannels({ handle: () => () => {}, broadcast, sendTo: () => {} });
    const cursor = join(agents.bin, 'cursor-agent');
    // Empties the record of calls as it reads them, so each check sees only what was sent since
    // the one before.
    const told = () => broadcast.mock.calls.splice(0).map(([, { kind }]) => kind);
    writeFileSync(cursor, '#!/bin/sh\nsleep 3\necho 1.0.0\n', { mode: 0o755 });
    // With these four answered beforehand, `cursor` is the only one of the fake tools that can
    // outlast the list's 2 seconds and cause a message.
    await Promise.all(['claude', 'codex', 'opencode', 'copilot'].map(detectAgent));
    const early = await detectAgents();
    expect([early.find(({ id }) => id === 'cursor')?.installed, told()]).toEqual([false, []]);
    await vi.waitFor(() => expect(told()).toEqual(['agent-tools', 'team']));
    rmSync(cursor);
    // The loss is noticed because `detectAgentsAnew` copies the last list before it clears the
    // caches, and compares each new answer with that copy.
    await detectAgentsAnew();
    expect(told()).toEqual(['agent-tools', 'team']);
    await detectAgentsAnew();
    expect(told()).toEqual([]);
    setPageChannels(undefined);
  });
});

it('looks for programs in the newest Node.js first, where the shell chooses none', async () => {
  const versions = ['v9.1.0', 'v22.4.0', 'v20.9.0'];
  const bin = (version: string) => join(process.env.HOME!, '.nvm/versions/node', version, 'bin');
  for (const version of versions) mkdirSync(bin(version), { recursive: true });
  // The folders are read once, when `agent-path` loads, so it must load again after they exist.
  // The new copy has no answer from a shell yet either.
  vi.resetModules();
  const { furtherBinDirs } = await import('./agent-path');
  const found = furtherBinDirs().filter((folder) => folder.includes('.nvm'));
  // Compared as plain text, `v9.1.0` would count as the newest; the numbers have to be compared as
  // numbers.
  expect(found).toEqual(['v22.4.0', 'v20.9.0', 'v9.1.0'].map(bin));
});
