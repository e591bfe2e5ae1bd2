import { execFileSync, spawn } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { readAppEnv, writeAppEnv } from './env-file';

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
      const write = () => writeAppEnv(folder, [{ key: 'A', value: '1' }], { framework: 'node' });
      expect(write).toThrow('filled in by another program');
    } finally {
      server.kill('SIGKILL');
    }
  },
);
