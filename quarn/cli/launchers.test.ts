import { execFileSync } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { launchersFor, scriptRuntime, windowsLauncherSource } from './script-runtime.pure';

/**
 * The files that `cmd.exe` looks for as it runs a batch file, all of which are there. It takes bytes for the console's
 * letters, until the file changes those, and variables as they are.
 */
function pathsIn(source: string, env: Record<string, string>): string[] {
  const paths: string[] = [];
  let letters = 'ibm866';
  let label = '';
  for (const line of Buffer.from(source).toString('latin1').split('\r\n')) {
    if (label && line !== label) continue;
    label = '';
    const text = new TextDecoder(letters).decode(Buffer.from(line, 'latin1'));
    if (text.startsWith('chcp')) letters = text.includes('65001') ? 'utf-8' : 'ibm866';
    const [, path, next] = /^if exist "(.*)" goto (\S+)/.exec(text) ?? [];
    if (!path) continue;
    label = next!;
    paths.push(path.replace(/%%|%(\w+)%/g, (_all, name) => (name ? env[name]! : '%')));
  }
  return paths;
}

test.each([
  ['Ann (work)', 'C:\\Program Files\\Brimlet', false],
  ['100%sure', 'C:\\Program Files\\Brimlet', false],
  ['Jörg', 'C:\\Users\\Jörg\\AppData\\Local\\Programs\\Brimlet', false],
  ['Юля', 'c:\\users\\юля\\AppData\\Local\\Programs\\Brimlet', false],
  ['ann', 'D:\\Программы\\Brimlet', true],
  ['Jörg', 'C:\\Users\\Jörg\\Prögramme', true],
  ['Jörg', 'C:\\Users\\Jörgen\\Brimlet', true],
])('the command starts for %s with the app in %s', (user, folder, changesLetters) => {
  const home = `C:\\Users\\${user}`;
  const env = { USERPROFILE: home, LOCALAPPDATA: `${home}\\AppData\\Local` };
  const script = `${home}\\.brimlet\\bin\\brimlet.js`;
  const command = `${folder}\\Brimlet.exe`;
  const source = windowsLauncherSource({ command, env: { MODE: '1' } }, script, env);
  const read = pathsIn(source, env);
  expect(read.map((path) => path.toLowerCase())).toEqual([script, command].map((path) => path.toLowerCase()));

  // Whoever called it gets back both the console's letters and the tool's own status.
  const ends = source.split('\r\n').filter((line) => line.includes('exit /b %'));
  expect(source.match(/^chcp %LETTERS%/gm) ?? []).toHaveLength(changesLetters ? 3 : 0);
  expect(ends.every((line) => line.includes('%STATUS%') === changesLetters)).toBe(true);
});

test('Bash on Windows finds a launcher of its own, with paths that it can read', () => {
  const runtime = { command: 'C:\\Apps\\Brimlet.exe', env: { MODE: '1' } };
  const launchers = launchersFor('brimlet', runtime, 'C:\\Users\\Jörg\\brimlet.js', 'win32');
  expect(Object.keys(launchers)).toEqual(['brimlet.cmd', 'brimlet']);
  expect(launchers.brimlet).toContain('export BRIMLET_BASH_ROOT\n');
  expect(launchers.brimlet).toContain(`MODE='1' exec 'C:/Apps/Brimlet.exe' 'C:/Users/Jörg/brimlet.js' "$@"`);
  expect(Object.keys(launchersFor('brimlet', runtime, '/brimlet.js', 'linux'))).toEqual(['brimlet']);
});

test.skipIf(process.platform === 'win32')(
  'what a developer sets for Node.js keeps no command from starting',
  () => {
    const script = join(mkdtempSync(join(tmpdir(), 'launcher-')), 'tool.js');
    writeFileSync(script, 'console.log(process.argv[2])');
    const { brimlet = '' } = launchersFor('brimlet', scriptRuntime(process.execPath, true), script);
    const env = { ...process.env, NODE_OPTIONS: '--of-another-version' };
    expect(execFileSync('sh', ['-c', brimlet, 'brimlet', 'hello'], { env, encoding: 'utf8' })).toBe(
      'hello\n',
    );
  },
);
