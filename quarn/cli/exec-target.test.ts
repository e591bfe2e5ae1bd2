import { describe, expect, it } from 'vitest';
import { batchFileLine, quoteArgv } from '@/common/text/shell-quoting.pure';
import { execTargetFor, resolveOnPath } from './exec-target.pure';

const NPM = 'C:\\Users\\Ann (work)\\npm';
const PROMPT = 'Say "hi" & list 100% of <it>';

/** A Windows machine with these files; a shim's text beside its name. */
function onWindows(files: Record<string, string>) {
  return {
    platform: 'win32' as const,
    arch: 'x64',
    env: { Path: `C:\\Windows;${NPM}`, ComSpec: 'C:\\Windows\\cmd.exe' },
    exists: (path: string) => path in files,
    readText: (path: string) => files[path] ?? '',
    runtime: { command: 'C:\\Brimlet\\Brimlet.exe', env: { ELECTRON_RUN_AS_NODE: '1' } },
  };
}

const npmShim = (script: string) =>
  [
    '@ECHO off',
    'IF EXIST "%dp0%\\node.exe" ( SET "_prog=%dp0%\\node.exe" )',
    `endLocal & "%_prog%"  "%dp0%\\${script}" %*`,
  ].join('\r\n');

const NPX = [
  'SET "NODE_EXE=%~dp0\\node.exe"',
  'SET "NPM_PREFIX_JS=%~dp0\\node_modules\\npm\\bin\\npm-prefix.js"',
  'SET "NPX_CLI_JS=%~dp0\\node_modules\\npm\\bin\\npx-cli.js"',
  '"%NODE_EXE%" "%NPX_CLI_JS%" %*',
].join('\r\n');

describe('starting a tool on Windows', () => {
  const npxScript = `${NPM}\\node_modules\\npm\\bin\\npx-cli.js`;
  const claudeScript = `${NPM}\\node_modules\\@anthropic-ai\\claude-code\\cli.js`;
  const codexPackage = `${NPM}\\node_modules\\@openai\\codex`;
  const codexNative = 'vendor\\x86_64-pc-windows-msvc\\bin\\codex.exe';
  const codexShim = { [`${NPM}\\codex.CMD`]: npmShim('node_modules\\@openai\\codex\\bin\\codex.js') };

  it.each([
    ['a program as it is', 'codex', { [`${NPM}\\codex.EXE`]: '' }, 'direct', [`${NPM}\\codex.EXE`, PROMPT]],
    [
      'the script behind an npm shim on the app itself',
      'claude',
      {
        [`${NPM}\\claude.CMD`]: npmShim('node_modules\\@anthropic-ai\\claude-code\\cli.js'),
        [claudeScript]: '',
      },
      'node-script',
      ['C:\\Brimlet\\Brimlet.exe', claudeScript, PROMPT],
    ],
    [
      'the script behind an npm shim on the computer’s own Node.js',
      'claude',
      {
        [`${NPM}\\claude.CMD`]: npmShim('node_modules\\@anthropic-ai\\claude-code\\cli.js'),
        [claudeScript]: '',
        [`${NPM}\\node.EXE`]: '',
      },
      'node-script',
      [`${NPM}\\node.EXE`, claudeScript, PROMPT],
    ],
    [
      'the script behind npx, which names others on its way there',
      'npx',
      { [`${NPM}\\npx.CMD`]: NPX, [npxScript]: '', [`${NPM}\\node.EXE`]: '' },
      'node-script',
      [`${NPM}\\node.EXE`, npxScript, PROMPT],
    ],
    [
      'a script that is named beside its Node.js',
      'yarn',
      {
        [`${NPM}\\yarn.CMD`]: '"%~dp0\\node.exe"  "%~dp0\\yarn.js" %*',
        [`${NPM}\\yarn.js`]: '',
        [`${NPM}\\node.exe`]: '',
      },
      'node-script',
      ['C:\\Brimlet\\Brimlet.exe', `${NPM}\\yarn.js`, PROMPT],
    ],
    [
      'the program a wrapper hands over to',
      'opencode',
      {
        [`${NPM}\\opencode.CMD`]: '@"%dp0%\\..\\opencode-ai\\bin\\opencode.exe"   %*',
        'C:\\Users\\Ann (work)\\opencode-ai\\bin\\opencode.exe': '',
      },
      'direct',
      ['C:\\Users\\Ann (work)\\opencode-ai\\bin\\opencode.exe', PROMPT],
    ],
    [
      'the packaged Codex in place of its script',
      'codex',
      {
        ...codexShim,
        [`${codexPackage}\\bin\\codex.js`]: '',
        [`${NPM}\\node_modules\\@openai\\codex-win32-x64\\${codexNative}`]: '',
      },
      'direct',
      [`${NPM}\\node_modules\\@openai\\codex-win32-x64\\${codexNative}`, PROMPT],
    ],
    [
      'the Codex script when its program is missing',
      'codex',
      { ...codexShim, [`${codexPackage}\\bin\\codex.js`]: '' },
      'node-script',
      ['C:\\Brimlet\\Brimlet.exe', `${codexPackage}\\bin\\codex.js`, PROMPT],
    ],
    ['nothing for an unknown name', 'kimi', {}, 'unresolved', ['kimi', PROMPT]],
  ])('takes %s', (_what, name, files, via, commandLine) => {
    const target = execTargetFor(name, [PROMPT], onWindows(files));
    expect([target.command, ...target.args]).toEqual(commandLine);
    expect(target).toMatchObject({ via, windowsVerbatimArguments: false });
  });

  it('goes through the command interpreter only for a shim it cannot read, and never with several lines', () => {
    const machine = onWindows({ [`${NPM}\\tool.CMD`]: 'call something-else' });
    expect(execTargetFor('tool', ['a b'], machine)).toMatchObject({
      command: 'C:\\Windows\\cmd.exe',
      args: ['/d', '/s', '/c', '"C:\\Users\\Ann^ ^(work^)\\npm\\tool.CMD ^^^"a b^^^""'],
      windowsVerbatimArguments: true,
    });
    expect(execTargetFor('tool', ['first\nsecond'], machine)).toMatchObject({
      via: 'unresolved',
      problem: expect.stringContaining('several lines'),
    });
  });

  it('looks a path up as it stands', () => {
    const machine = onWindows({ [`${NPM}\\opencode.EXE`]: '' });
    expect(resolveOnPath(`${NPM}\\opencode.EXE`, machine)).toBe(`${NPM}\\opencode.EXE`);
    expect(resolveOnPath('C:\\Other\\opencode.EXE', machine)).toBeUndefined();
  });
});

it('quotes arguments the way Windows programs read them back, and escapes for both readings of a shim', () => {
  expect(['plain', '', 'has space', 'C:\\my dir\\', 'say "hi"', 'a\\"b'].map(quoteArgv)).toEqual([
    'plain',
    '""',
    '"has space"',
    '"C:\\my dir\\\\"',
    '"say \\"hi\\""',
    '"a\\\\\\"b"',
  ]);
  const line = batchFileLine('C:\\bin\\tool.cmd', ['100% & more']).slice(1, -1);
  const parseOnce = (text: string) => text.replace(/\^(.)/g, '$1');
  expect(line).not.toMatch(/(?<!\^)[&%"]/);
  expect(parseOnce(line)).not.toMatch(/(?<!\^)[&%"]/);
  expect(parseOnce(parseOnce(line))).toBe('C:\\bin\\tool.cmd "100% & more"');
});
