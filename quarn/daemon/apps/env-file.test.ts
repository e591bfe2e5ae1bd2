/*
 * Checks two promises of the settings code: a value is redacted from the moment an agent's call to
 * write it is seen, and a `.env` that is a pipe is neither read nor written. The first test feeds
 * calls to `keepWrittenSecret` and looks at the result through `redact`; the second works on a
 * real folder.
 */
import { execFileSync, spawn } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { clearKnownSecrets, redact } from '@/quarn/daemon/server/redact.pure';
import { keepWrittenSecret, readAppEnv, writeAppEnv } from './env-file';

// Known secrets outlive a test: left in place, `summer-24x` from the first case would be redacted
// in the last two, which expect it in clear.
afterEach(clearKnownSecrets);

test.each([
  ['a file', { files: ['/shop/.env.local'], input: { content: 'MODE=dark\nDOOR="summer-24x"' } }, true],
  ['a command', { files: [], command: `echo "DOOR=summer-24x" >> ./.env.local` }, true],
  ['several lines', { files: [], command: `cat > '.env' <<EOF\nDOOR=summer-24x\nEOF` }, true],
  // Code has assignments as well.
  ['code', { files: ['/shop/app.py'], input: { content: 'load(".env")\nDOOR=summer-24x' } }, false],
  ['an example', { files: [], command: 'echo DOOR=summer-24x > .env.example' }, false],
])('what an agent writes among the settings is secret at once: %s', (_, call, isSecret) => {
  // Has to run before `redact`, which learns the value from this call.
  expect(keepWrittenSecret(call)).toBe(isSecret);
  const told = 'The door is summer-24x, the mode is dark.';
  expect(redact(told)).toBe(isSecret ? told.replace('summer-24x', '[redacted]') : told);
});

// Needs `mkfifo` and `sh`, which Windows lacks.
test.skipIf(process.platform === 'win32')(
  'settings behind a pipe are left to the program that serves them',
  () => {
    const folder = mkdtempSync(join(tmpdir(), 'brimlet-env-'));
    const pipe = join(folder, '.env');
    execFileSync('mkfifo', [pipe]);
    writeFileSync(join(folder, '.env.local'), 'OWN=1\n');
    // Whoever reads it all the same gets something.
    const server = spawn('sh', ['-c', 'while :; do echo SERVED=1 > "$0"; done', pipe]);
    try {
      expect(readAppEnv(folder).map(({ key }) => key)).toEqual(['OWN']);
      // `node` makes `.env` the file to write, so the write meets the pipe; without a framework it
      // would go to `.env.local`.
      const write = () => writeAppEnv(folder, [{ key: 'A', value: '1' }], { framework: 'node' });
      expect(write).toThrow('filled in by another program');
    } finally {
      // The shell loops for ever and would outlive the test.
      server.kill('SIGKILL');
    }
  },
);
