/*
 * Tries inItsTurn on a shell script in place of apt-get, which notes each call in a file.
 */
import { chmodSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { inItsTurn } from './browser.mjs';

test('an installation that another one keeps waiting is begun again, one that fails is not', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'installer-'));
  const program = join(folder, 'apt-get');
  const runs = join(folder, 'runs');
  // Calls one and two find no more than two lines noted and complain of the lock; the third gets
  // through. The call with "other" is the fourth and fails for another reason, so it is noted
  // once.
  writeFileSync(
    program,
    `#!/bin/sh
echo "$1" >> '${runs}'
[ $(wc -l < '${runs}') -gt 2 ] || { echo 'E: Could not get lock /var/lib/dpkg/lock-frontend.' >&2; exit 100; }
[ "$1" = install ] || { echo 'E: Unable to locate package' >&2; exit 100; }
`,
  );
  chmodSync(program, 0o755);
  await inItsTurn([program, 'install'], 1);
  await inItsTurn([program, 'other'], 1);
  expect(readFileSync(runs, 'utf8').split('\n')).toEqual(['install', 'install', 'install', 'other', '']);
});
