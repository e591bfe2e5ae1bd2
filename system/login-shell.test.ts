/*
 * Runs real shells on temporary home folders with start-up files written for the case, and checks
 * which PATH, proxy and tools come out. The Windows reader is given printed text instead, so it
 * needs no registry.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { execLoginShell, loginShellSettings, pathInRegistry } from './login-shell';

afterEach(() => vi.unstubAllEnvs());

const UBUNTU_PROFILE = 'if [ -n "$BASH_VERSION" ]; then . "$HOME/.bashrc"; fi\n';
/**
 * Leaves a shell without `i` in `$-` before it reaches what follows, so only the question asked
 * with `-i` sees the settings behind it.
 */
const UBUNTU_BASHRC = 'case $- in *i*) ;; *) return;; esac\n';
/**
 * The blank in the folder's name must survive, and `EDITOR` is exported too, to show that only
 * network variables are picked out.
 */
const OWN = 'PATH="$HOME/my tools:/usr/bin:/bin"\nexport https_proxy=http://proxy:1 EDITOR=vi\n';

// In the last case the interactive shell exits before it prints a mark, so the answer comes from
// the second try, with `-l` alone.
test.each([
  ['whatever else they print', '/bin/sh', { '.profile': `echo Welcome\n${OWN}echo done\n` }],
  [
    'also where only a terminal would read them',
    '/bin/bash',
    { '.profile': UBUNTU_PROFILE, '.bashrc': UBUNTU_BASHRC + OWN },
  ],
  [
    'also when they end where there is none',
    '/bin/bash',
    { '.profile': `${OWN}case $- in *i*) exit 1;; esac\n` },
  ],
])('reads the PATH and the proxy that start-up files name, %s', async (_case, shell, files) => {
  const home = mkdtempSync(join(tmpdir(), 'shell-'));
  for (const [name, text] of Object.entries(files)) writeFileSync(join(home, name), text);
  vi.stubEnv('HOME', home);
  vi.stubEnv('SHELL', shell);
  const path = `${home}/my tools:/usr/bin:/bin`;
  const found = await loginShellSettings();
  expect(found).toMatchObject({ path, network: { https_proxy: 'http://proxy:1' } });
  expect(found?.network).not.toHaveProperty('EDITOR');
});

test('a command line finds the tools that were found before, also where start-up files set the PATH anew', async () => {
  const home = mkdtempSync(join(tmpdir(), 'shell-'));
  const folderWith = (name: string, ...tools: string[]) => {
    mkdirSync(join(home, name));
    for (const tool of tools)
      writeFileSync(join(home, name, tool), `#!/bin/sh\necho ${name}`, { mode: 0o755 });
    return join(home, name);
  };
  const chosen = folderWith('chosen', 'node');
  const system = folderWith('system', 'node', 'ruff');
  const further = folderWith('further', 'ruff', 'pytest');
  const own = folderWith('own', 'uv');
  // The first shell ends without an answer.
  const once = '[ -e "$HOME/seen" ] || { touch "$HOME/seen"; exit 1; }';
  writeFileSync(join(home, '.profile'), `${once}\nPATH="${own}:${system}:/usr/bin:/bin"`);
  const PATH = [chosen, system, '/usr/bin', '/bin', further].join(':');
  const found = async () => {
    const env = { HOME: home, SHELL: '/bin/bash', PATH };
    return (await execLoginShell('node; ruff; pytest; uv', { env })).stdout.trim().split('\n');
  };
  // The question got no answer, so the line ran unchanged on the PATH of `.profile`: `pytest` is
  // not found and prints nothing to stdout.
  expect(await found()).toEqual(['system', 'system', 'own']);
  // The failed answer was not kept, so the shell is asked again. `chosen` stood before the first
  // folder that both PATHs share and returns in front; `further` returns behind. The PATH is then
  // chosen, own, system, /usr/bin, /bin, further, and `ruff` still comes from `system`.
  expect(await found()).toEqual(['chosen', 'system', 'further', 'own']);
});

test('on Windows it reads the PATH that new terminals have', () => {
  const printed = [
    '',
    'HKEY_LOCAL_MACHINE\\SYSTEM\\CurrentControlSet\\Control\\Session Manager\\Environment',
    '    Path    REG_EXPAND_SZ    %SystemRoot%\\system32;C:\\Program Files\\nodejs\\',
    '',
    'HKEY_CURRENT_USER\\Environment',
    '    Path    REG_SZ    C:\\Users\\Jörg Maier\\tools;%OTHER%\\bin',
    '',
  ].join('\r\n');
  // The system's folders come first. `%OTHER%` is not in the given environment and stays as
  // written.
  expect(pathInRegistry(printed, { SystemRoot: 'C:\\Windows' }).split(';')).toEqual([
    'C:\\Windows\\system32',
    'C:\\Program Files\\nodejs\\',
    'C:\\Users\\Jörg Maier\\tools',
    '%OTHER%\\bin',
  ]);
});
