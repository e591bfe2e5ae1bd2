import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { loginShellSettings } from './login-shell';

afterEach(() => vi.unstubAllEnvs());

const UBUNTU_PROFILE = 'if [ -n "$BASH_VERSION" ]; then . "$HOME/.bashrc"; fi\n';
const UBUNTU_BASHRC = 'case $- in *i*) ;; *) return;; esac\n';
const OWN = 'PATH="$HOME/my tools:/usr/bin:/bin"\nexport https_proxy=http://proxy:1 EDITOR=vi\n';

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
