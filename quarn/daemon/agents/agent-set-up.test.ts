/*
 * Checks what the daemon prepares around a run of an agent's command-line tool: edits to the
 * tool's permission file, the wiring of MCP servers, a configuration that may only look, and the
 * handover of a prompt that cannot travel as an argument. The tests write real files, mostly into
 * temporary folders that stand in for the user's home, then read back what the helpers left there.
 * Many cases call a helper with settings the user already has, because those settings must
 * survive.
 */
import { spawnSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { McpConnection } from '@/common/agents/agent-config';
import { ROLE_AGENTS } from '@/common/agents/agent-ids.pure';
import { AGENT_TOOLS } from '@/common/agents/tools';
import { onPlatform } from '@/test/on-platform';
import {
  cursorConfigPath,
  ensureCursorAllowsBrimlet,
  ensureOpencodeAllowsBrimlet,
  opencodeConfigPaths,
} from './agent-permissions';
import { promptFor } from './long-prompt';
import { mergeOpencodeConfig, wireMcpFor } from './mcp-wiring';
import { lookingOnly } from './opencode-plan';

describe("the tools' own permission files", () => {
  let home = '';
  const xdg = process.env.XDG_CONFIG_HOME;
  beforeEach(() => {
    home = mkdtempSync(join(tmpdir(), 'brimlet-permissions-'));
    // A set XDG_CONFIG_HOME would take the place of the home's own config folder, so it is removed
    // to keep the paths under the temporary home.
    delete process.env.XDG_CONFIG_HOME;
  });
  afterEach(() => {
    // Assigning undefined to an environment variable stores the text "undefined", so the value is
    // put back only if there was one.
    if (xdg !== undefined) process.env.XDG_CONFIG_HOME = xdg;
    rmSync(home, { recursive: true });
  });
  // A string goes to disk as it is, which lets a test write text that isn't JSON; other values are
  // serialized first.
  const put = (path: string, value: unknown) => {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, typeof value === 'string' ? value : JSON.stringify(value));
  };
  const get = (path: string) => JSON.parse(readFileSync(path, 'utf8'));
  // The index goes to at(), so 0 is the first candidate path and -1 the last.
  const opencode = (index = 0) => opencodeConfigPaths(home).at(index) ?? '';

  it('gains the product command in Cursor, unless the user denied it', () => {
    ensureCursorAllowsBrimlet(home);
    // With no Cursor file present, none is created. OpenCode differs: its file is made when
    // missing.
    expect(existsSync(cursorConfigPath(home))).toBe(false);
    const config = { model: 'm', permissions: { allow: ['Shell(ls)'], deny: [] }, notify: { on: true } };
    put(cursorConfigPath(home), config);
    ensureCursorAllowsBrimlet(home);
    const permissions = { allow: ['Shell(ls)', 'Shell(brimlet)'], deny: [] };
    expect(get(cursorConfigPath(home))).toEqual({ ...config, permissions });

    // A deny entry for the same command must keep the allow entry from being added, so the file
    // reads back equal.
    const denied = { permissions: { deny: ['Shell(brimlet)'] } };
    put(cursorConfigPath(home), denied);
    ensureCursorAllowsBrimlet(home);
    expect(get(cursorConfigPath(home))).toEqual(denied);
  });

  it('makes the file of OpenCode once, and then leaves it alone', () => {
    ensureOpencodeAllowsBrimlet(home);
    const { $schema, permission } = get(opencode());
    expect($schema).toMatch(/^https:/);
    // This pins the number of shell rules in a new file; adding or dropping a rule means changing
    // it here too.
    expect(Object.keys(permission.bash)).toHaveLength(18);
    // Nanoseconds as a bigint reveal even a rewrite that falls within the same millisecond as the
    // first.
    const written = statSync(opencode(), { bigint: true }).mtimeNs;
    ensureOpencodeAllowsBrimlet(home);
    expect(statSync(opencode(), { bigint: true }).mtimeNs).toBe(written);
  });

  /** What OpenCode decides: the last rule that matches. */
  function decision(bash: Record<string, string>, command: string) {
    // Everything special to a regular expression is escaped except the star, which becomes ".*".
    // So 'rm *' turns into ^rm .*$ and matches "rm -rf x" but not a bare "rm".
    const matches = (pattern: string) =>
      new RegExp(`^${pattern.replace(/[.+?^${}()|[\]\\]/g, '\\$&').replaceAll('*', '.*')}$`).test(command);
    // Entries come in the order they were written, so position decides. With '*' denied first and
    // 'ls *' set to ask after it, "ls a" matches both and gets ask.
    return Object.entries(bash).findLast(([pattern]) => matches(pattern))?.[1];
  }

  // Each row pairs the user's permission setting with the decision expected per command. The
  // setting may be a map of rules, one word for the whole shell, or one word for everything; a
  // user's broad refusal still leaves the product command allowed, while a rule that names the
  // product command wins.
  it.each([
    [{ bash: { 'rm *': 'deny' } }, { 'rm -rf x': 'deny', 'npm test': 'allow', 'brimlet task show': 'allow' }],
    [{ bash: { 'cat /etc/*': 'deny' } }, { 'cat /etc/passwd': 'deny', 'cat a.md': 'allow' }],
    [{ bash: { 'brimlet *': 'deny' } }, { 'brimlet deploy': 'deny', 'ls -l': 'allow' }],
    [
      { bash: { '*': 'deny', 'ls *': 'ask' } },
      { 'cat a': 'deny', 'ls a': 'ask', 'brimlet task show': 'allow' },
    ],
    [{ bash: 'deny' }, { 'npm test': 'deny', 'brimlet task show': 'allow' }],
    ['ask', { 'npm test': 'ask', 'git status': 'allow', 'brimlet task show': 'allow' }],
  ])('lets the user win: %j', (permission, decisions) => {
    const others = { model: 'm', provider: { p: {} } };
    put(opencode(), { ...others, permission });
    ensureOpencodeAllowsBrimlet(home);
    const written = get(opencode());
    expect(written).toMatchObject(others);
    for (const [command, expected] of Object.entries(decisions)) {
      // The command is part of both pairs so that a failure shows which one was decided wrongly.
      expect([command, decision(written.permission.bash, command)]).toEqual([command, expected]);
    }
    // A second call must change nothing, or rules would pile up with each start.
    const text = readFileSync(opencode(), 'utf8');
    ensureOpencodeAllowsBrimlet(home);
    expect(readFileSync(opencode(), 'utf8')).toBe(text);
  });

  it('edits the file that is there, and none it does not understand', () => {
    // Only the last candidate exists here, so it gets the rules and the first must not appear
    // beside it.
    put(opencode(-1), {});
    ensureOpencodeAllowsBrimlet(home);
    expect([existsSync(opencode()), get(opencode(-1)).permission.bash['brimlet *']]).toEqual([
      false,
      'allow',
    ]);
    // An array, broken text and an empty file offer no object to add rules to, so they have to
    // stay exactly as they were.
    for (const text of ['[1]', 'not json', '']) {
      put(opencode(), text);
      ensureOpencodeAllowsBrimlet(home);
      expect(readFileSync(opencode(), 'utf8')).toBe(text);
    }
    put(opencode(), {});
    // A file without write permission must not make the call throw.
    chmodSync(opencode(), 0o444);
    expect(() => ensureOpencodeAllowsBrimlet(home)).not.toThrow();
  });
});

describe('MCP servers for one run', () => {
  const server = (more: Partial<McpConnection>): McpConnection => ({
    id: 'x',
    name: 'x',
    transport: 'stdio',
    enabled: true,
    ...more,
  });
  // The first name has a dot and an argument has quotes, to exercise renaming and escaping. The
  // last is a stdio server without a command, which the wiring has to leave out.
  const servers = [
    server({ name: 'my.linear', command: 'npx', args: ['-y', 'say "hi"'], env: { KEY: 's3cret' } }),
    server({ name: 'shop', transport: 'http', url: 'https://shop.example/mcp' }),
    server({ name: 'broken' }),
  ];

  it('reach Claude Code and Copilot in a file that only the user can read', () => {
    const wiring = wireMcpFor('claude_code', servers);
    const file = wiring.configPath ?? '';
    expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({
      mcpServers: {
        'my.linear': { command: 'npx', args: ['-y', 'say "hi"'], env: { KEY: 's3cret' } },
        shop: { type: 'http', url: 'https://shop.example/mcp' },
      },
    });
    // The file keeps the name "my.linear", while the tool permission uses "my_linear".
    expect(wiring.extraArgs?.join(' ')).toContain('--allowedTools mcp__my_linear --allowedTools mcp__shop');
    // The mask keeps the nine permission bits; Windows has no equivalent, so the check is skipped
    // there.
    if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600);
    wiring.cleanup();
    expect(existsSync(dirname(file))).toBe(false);
  });

  it('reach Codex without their keys on the command line', () => {
    const { extraArgs = [], env } = wireMcpFor('codex', servers);
    expect(extraArgs.filter((arg) => arg !== '-c')).toEqual([
      'mcp_servers.my_linear.command="npx"',
      'mcp_servers.my_linear.default_tools_approval_mode="approve"',
      String.raw`mcp_servers.my_linear.args=["-y", "say \"hi\""]`,
      'mcp_servers.my_linear.env_vars=["KEY"]',
      'mcp_servers.shop.url="https://shop.example/mcp"',
      'mcp_servers.shop.default_tools_approval_mode="approve"',
    ]);
    // The value travels in the environment, and the arguments carry only the variable's name
    // through env_vars.
    expect(env).toEqual({ KEY: 's3cret' });
  });

  it('reach OpenCode beside the credential, which nothing can replace', () => {
    const { configJson } = wireMcpFor('brimlet_code', servers);
    const existing = JSON.stringify({ provider: { p: 1 }, mcp: { shop: { mine: true } } });
    // What already exists wins on both levels: the empty provider doesn't replace the user's, and
    // their "shop" entry stays, while "my_linear" is added.
    expect(JSON.parse(mergeOpencodeConfig(existing, { ...configJson, provider: {} }) ?? '')).toEqual({
      provider: { p: 1 },
      mcp: {
        my_linear: {
          type: 'local',
          command: ['npx', '-y', 'say "hi"'],
          environment: { KEY: 's3cret' },
          enabled: true,
        },
        shop: { mine: true },
      },
    });
    expect(mergeOpencodeConfig('not json', configJson)).toBe('not json');
  });

  it('stay apart where their names come out alike', () => {
    // Each name has two characters that become underscores, so both turn into "__". The first
    // keeps that and the second gets "_2" appended, giving "___2".
    const alike = ['検索', '地図'].map((name) => server({ name, command: name }));
    const { extraArgs = [] } = wireMcpFor('codex', alike);
    expect(extraArgs.filter((arg) => arg.includes('.command='))).toEqual([
      'mcp_servers.__.command="検索"',
      'mcp_servers.___2.command="地図"',
    ]);
    const { configJson } = wireMcpFor('opencode', alike);
    expect(Object.keys(configJson?.mcp ?? {})).toEqual(['__', '___2']);
  });

  it('are handed back where a tool takes none', () => {
    for (const [agent, list] of [
      ['cursor', servers],
      ['codex', [server({})]],
      ['opencode', []],
    ] as const) {
      expect(wireMcpFor(agent, list)).toMatchObject({ wired: false, servers: list });
    }
  });

  it('reach exactly the tools that pages say they reach', () => {
    for (const agent of ROLE_AGENTS) {
      const { wired, cleanup } = wireMcpFor(agent, servers);
      // Cleaning up before the comparison leaves no wiring files behind even when the comparison
      // fails.
      cleanup();
      expect([agent, wired]).toEqual([agent, AGENT_TOOLS[agent].takesMcp]);
    }
  });
});

it("leaves an OpenCode that only looks no way to write, whatever the user's own rules say", async () => {
  const home = mkdtempSync(join(tmpdir(), 'brimlet-looking-'));
  mkdirSync(join(home, '.brimlet'));
  vi.stubEnv('HOME', home);
  // It lets everything pass: what is left is the shell's own refusal.
  writeFileSync(join(home, 'brimlet'), '#!/bin/sh\n', { mode: 0o755 });
  const env = { ...process.env, PATH: `${home}:${process.env.PATH}` };
  // The user's blanket allow for the plan agent is the setting that must not open a way to write.
  const theirs = { provider: { p: 1 }, agent: { plan: { permission: 'allow' } } };
  const { shell = '', agent, ...others } = await lookingOnly(JSON.stringify(theirs), true);
  expect(others).toEqual({ provider: theirs.provider });
  expect(agent.plan.permission).toMatchObject({ edit: 'deny', external_directory: 'allow' });
  // The order matters because the last matching rule decides: the refusal of everything comes
  // first, the exception for the product command last.
  expect(Object.entries(agent.plan.permission.bash).at(0)).toEqual(['**', 'deny']);
  expect(Object.entries(agent.plan.permission.bash).at(-1)).toEqual(['brimlet *', 'allow']);
  // Two ways of writing are tried, a redirected subshell and a redirected end of a pipeline.
  // "Here" shows that the shell runs at all, and the folder listing shows that "made" was never
  // created.
  const { stdout } = spawnSync(shell, ['-c', 'echo Here; (ls) > made; ls | cat > made'], { cwd: home, env });
  expect([String(stdout), readdirSync(home)]).toEqual(['Here\n', ['.brimlet', 'brimlet']]);
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

it('puts a prompt that no argument can hold into a file, and any for a batch file', async () => {
  // The letter takes two bytes in UTF-8, so this is 140,000 bytes, above the 131,072 that Linux
  // allows for one argument, though only 70,000 characters.
  const long = 'ä'.repeat(70_000);
  const tool = { promptTransport: 'argument', binary: 'copilot' } as const;
  expect((await promptFor({ ...tool, promptTransport: 'stdin' }, long, {})).prompt).toBe(long);
  const { prompt, cleanup } = await promptFor(tool, long, {});
  // The replacement prompt names the file, and the pattern takes the path between "file " and the
  // full stop.
  const file = /file (\S+)\. /.exec(prompt)?.[1] ?? '';
  expect(readFileSync(file, 'utf8')).toBe(long);

  const binary = join(dirname(file), 'cursor-agent.cmd');
  writeFileSync(binary, 'powershell -File cursor-agent.ps1 %*');
  const handed = await onPlatform('win32', () =>
    promptFor({ ...tool, binary }, 'Bake bread.\nThen cake.', {}),
  );
  // The dot doesn't match a line break, so this also proves that the two-line prompt was handed
  // over as a single line.
  expect(handed.prompt).toMatch(/^Your instructions for this turn are in the file .*$/);
  await Promise.all([cleanup(), handed.cleanup()]);
  expect(existsSync(file)).toBe(false);
});
