/*
 * Tries the trial start on shell scripts in place of Electron, and the choice of proxy on bare
 * environments, so nothing is downloaded.
 */
import { chmodSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { whyNotRunning, withProxy } from './electron.mjs';

const HELPER =
  '[99:0101/12.3:FATAL:sandbox/linux/setuid_sandbox_host.cc:158] The SUID sandbox helper is not configured correctly.';

// The line with FATAL is chosen over the stack line after it, and loses its bracketed prefix. A
// silent failure and a program that outlasts the time limit get the same general answer. With
// exec, sleep takes the shell's own process, so no child is left over.
test.each([
  ['exit 0', undefined],
  [
    `echo '${HELPER}' >&2; echo '#0 0x5581'; exit 133`,
    'The SUID sandbox helper is not configured correctly.',
  ],
  [
    'echo "electron: error while loading shared libraries: libnss3.so" >&2; exit 127',
    expect.stringContaining('libnss3'),
  ],
  ['exit 1', 'it gives no sign of life.'],
  ['exec sleep 60', 'it gives no sign of life.'],
])('what comes of a trial start: %s', async (script, reason) => {
  const program = join(mkdtempSync(join(tmpdir(), 'electron-')), 'electron');
  writeFileSync(program, `#!/bin/sh\n${script}\n`);
  chmodSync(program, 0o755);
  expect(await whyNotRunning(program, 3_000)).toEqual(reason);
});

test('the download goes through the proxy that the computer or npm names', () => {
  expect(withProxy({ PATH: '/bin' })).toEqual({ PATH: '/bin' });
  for (const name of ['HTTPS_PROXY', 'https_proxy', 'npm_config_https_proxy']) {
    const env = withProxy({ [name]: 'http://proxy:1' });
    expect(env).toMatchObject({ HTTPS_PROXY: 'http://proxy:1', ELECTRON_GET_USE_PROXY: '1' });
  }
});
