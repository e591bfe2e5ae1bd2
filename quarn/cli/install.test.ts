import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, expect, it } from 'vitest';
import { fakeAgents, write } from '@/test/fake-agents';
import { installCli } from './cli-installer';
import { agentInstallStatus, connectAgent } from './connect-agent';
import { shellRcFiles } from './shell-rc';
import { injectRoles, installTeachingLayer, refreshTeachingLayer } from './teaching-layer';

const SESSION = { socketPath: '/run/quarn.sock' };

let home: string;
let resources: string;
const inHome = (path: string) => join(home, path);
const read = (path: string) => readFileSync(inHome(path), 'utf8');

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "brimlet-o'home-"));
  resources = mkdtempSync(join(tmpdir(), 'brimlet-resources-'));
  process.env.HOME = home;
  process.env.SHELL = '/bin/bash';
  mkdirSync(join(resources, 'quarn'));
  Object.assign(process, { resourcesPath: resources });
});

function shipTool(script = 'console.log(process.argv[2] === "--version" ? "1.2.3" : process.argv.length)') {
  const folder = join(resources, 'brimlet-cli');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'index.js'), script);
  writeFileSync(join(folder, 'SKILL.md'), '---\nname: brimlet\n---\nThe skill.\n');
  writeFileSync(join(folder, 'AGENTS.md'), 'Use `brimlet` — it is there.\n');
}

/** Every file below the home folder with what tells whether it was written. */
function snapshot(folder = home): string[] {
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const path = join(folder, entry.name);
    const { ino, mtimeMs, mode } = lstatSync(path);
    return entry.isDirectory() ? snapshot(path) : [`${path} ${ino} ${mtimeMs} ${mode}`];
  });
}

describe('the brimlet command', () => {
  it('runs from every place an agent looks in, and a second install writes nothing', async () => {
    shipTool();
    mkdirSync(inHome('.local/bin'), { recursive: true });
    symlinkSync('/bin/true', inHome('.local/bin/brimlet'));
    const result = await connectAgent('claude', SESSION);
    expect(result).toMatchObject({
      sessionFile: inHome('.brimlet/session.json'),
      cli: { installed: true, version: '1.2.3', inAppPathReady: true, agentShims: [{ ok: true }] },
      teaching: { copied: true, kind: 'skill', to: inHome('.claude/skills/brimlet/SKILL.md') },
    });
    expect(statSync(result.sessionFile).mode & 0o777).toBe(0o600);
    expect(lstatSync(inHome('.local/bin/brimlet')).isFile()).toBe(true);
    const shell = (command: string) =>
      execFileSync('env', ['-i', `HOME=${home}`, 'PATH=/usr/bin:/bin', 'bash', '-c', command], {
        encoding: 'utf8',
      });
    expect(shell('. ~/.bashrc; brimlet "a  b" c')).toBe('4\n');
    expect(shell('~/.local/bin/brimlet --version')).toBe('1.2.3\n');
    expect(agentInstallStatus()).toEqual({
      cliInstalled: true,
      binPath: inHome('.brimlet/bin/brimlet'),
      inAppPathReady: true,
      shellRcPatched: true,
      shellRcFiles: [inHome('.bashrc')],
      sessionPresent: true,
      teaching: { claude: true },
    });

    const before = snapshot();
    await installCli();
    refreshTeachingLayer();
    expect(snapshot()).toEqual(before);
  });

  it('says when it cannot be installed or does not start, and leaves the handshake all the same', async () => {
    expect(await connectAgent('codex', SESSION)).toMatchObject({
      cli: { installed: false, note: expect.stringMatching(/^Bundled CLI not found/) },
      teaching: { error: 'Teaching layer skipped because CLI installation failed' },
    });
    expect(read('.brimlet/session.json')).toContain('quarn.sock');
    shipTool('console.error("node: version GLIBC_2.28 not found"); process.exit(1)');
    expect(await installCli()).toMatchObject({ installed: false, error: expect.stringContaining('GLIBC') });
  });

  it('comes from a registry only when the build names one, and survives a failed update', async () => {
    const agents = fakeAgents({ only: ['npm'] });
    process.env.BRIMLET_CLI_PACKAGE = '@example/tool';
    process.env.BRIMLET_CLI_REGISTRY = 'http://127.0.0.1:9';
    try {
      const files = {
        'dist/index.js': 'console.log("2.0.0")',
        'skills/brimlet/SKILL.md': 'skill',
        'AGENTS.md': 'agents',
        'package.json': '{"version": "2.0.0"}',
      };
      agents.script(
        'npm',
        Object.entries(files).map(([path, text]) => write(`node_modules/@example/tool/${path}`, text)),
      );
      expect(await installCli()).toMatchObject({ installed: true, version: '2.0.0' });
      expect(agents.calls('npm')[0]?.args.join(' ')).toContain(
        'install @example/tool@latest --registry http://127.0.0.1:9',
      );
      const { ensureNpmCli } = await import('./npm-cli');
      agents.script('npm', [], { exitCode: 1 });
      expect(await ensureNpmCli()).toMatchObject({
        installed: true,
        version: '2.0.0',
        error: 'npm ended with code 1',
      });
    } finally {
      delete process.env.BRIMLET_CLI_PACKAGE;
      delete process.env.BRIMLET_CLI_REGISTRY;
      agents.remove();
    }
  });
});

describe("files that are the user's own", () => {
  const BEGIN = '# <!-- brimlet:begin -->\n';
  const END = '# <!-- brimlet:end -->\n';
  const block = (body: string) => `${BEGIN}${body}\n${END}`;
  const taught = block('Use `brimlet` — it is there.');

  it.each([
    ['text without a last line break', 'mine', `mine\n\n${taught}`],
    ['an older block between own lines', `a\n${block('old')}b\n`, `a\n${taught}b\n`],
    ['a begin marker that lost its end', `${BEGIN}mine\n`, `${BEGIN}mine\n\n${taught}`],
    ['a stray begin before a whole block', `${BEGIN}mine\n${block('old')}`, `${BEGIN}mine\n${taught}`],
    ['a stray end before a whole block', `${END}mine\n${block('old')}`, `${END}mine\n${taught}`],
    ['a marker quoted in a sentence', `See ${BEGIN}mine ${END}`, `See ${BEGIN}mine ${END}\n${taught}`],
  ])('keeps %s', (_what, before, after) => {
    shipTool();
    mkdirSync(inHome('app'));
    writeFileSync(inHome('app/AGENTS.md'), before);
    expect(installTeachingLayer('codex', inHome('app'))).toMatchObject({ copied: true, merged: true });
    expect(read('app/AGENTS.md')).toBe(after);
    expect(installTeachingLayer('codex', inHome('app')).copied).toBe(false);
  });

  it('takes the start-up file that a Mac’s bash reads already', () => {
    const file = () => shellRcFiles('darwin')[0]?.file;
    expect(file()).toBe(inHome('.bash_profile'));
    writeFileSync(inHome('.profile'), 'export PATH="$HOME/tools:$PATH"\n');
    expect(file()).toBe(inHome('.profile'));
  });

  it('keeps every byte of a start-up file in another encoding behind a link, and its mode', async () => {
    shipTool();
    const own = Buffer.from('alias gr\xfc\xdfe="echo \xe4"\n', 'latin1');
    mkdirSync(inHome('dotfiles'));
    writeFileSync(inHome('dotfiles/bashrc'), own);
    chmodSync(inHome('dotfiles/bashrc'), 0o640);
    symlinkSync('dotfiles/bashrc', inHome('.bashrc'));
    await installCli();
    const now = readFileSync(inHome('dotfiles/bashrc'));
    expect(now.subarray(0, own.length).equals(own)).toBe(true);
    expect(now.toString('latin1')).toContain('export PATH="');
    expect(lstatSync(inHome('.bashrc')).isSymbolicLink()).toBe(true);
    expect(statSync(inHome('dotfiles/bashrc')).mode & 0o777).toBe(0o640);
  });

  it('carries the team over when the skill file is renewed', () => {
    shipTool();
    installTeachingLayer('claude');
    const roles = [
      { role: 'designer', agent: 'codex' as const, instructions: `Draw.\n${END}Then stop.` },
      { role: 'qa', agent: 'claude_code' as const, enabled: false },
    ];
    expect(injectRoles('claude', roles)).toMatchObject({ changed: true, roleCount: 1 });
    writeFileSync(join(resources, 'brimlet-cli/SKILL.md'), 'A new skill.\n');
    expect(refreshTeachingLayer()).toMatchObject([{ copied: true }]);
    const skill = read('.claude/skills/brimlet/SKILL.md');
    expect(skill).toMatch(/^A new skill\.\n\n/);
    expect(skill).toContain('- designer (codex): Draw.');
    expect(skill).not.toContain('qa');
    expect(injectRoles('claude', roles).changed).toBe(false);
    // Who is in the team can't be found out now.
    expect(injectRoles('claude', undefined).changed).toBe(false);
  });

  it('is written whole for an agent that was never taught, and claims nothing of a team that nobody set up', () => {
    shipTool();
    expect(injectRoles('claude', [])).toMatchObject({ changed: true, roleCount: 0 });
    const skill = read('.claude/skills/brimlet/SKILL.md');
    expect(skill).toContain('The skill.');
    expect(skill).not.toMatch(/yourself|teammate/);
  });
});
