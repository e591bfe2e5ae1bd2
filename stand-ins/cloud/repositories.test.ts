/*
 * Checks that a repository can be removed while another process is still creating folders inside
 * it.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { Repositories } from './repositories';

test('a repository goes also while something is still being written into it', async () => {
  const repositories = new Repositories(mkdtempSync(join(tmpdir(), 'repositories-')));
  await repositories.prepare('shop', { 'index.html': 'Cakes' });
  const path = repositories.path('shop');
  // The loop stops at 200 folders, or sooner when mkdir fails because its parent is gone, so the
  // writer always ends.
  const upload = 'i=0; while [ $i -lt 200 ] && mkdir objects/$i; do : > objects/$i/pack; i=$((i+1)); done';
  const writer = spawn('sh', ['-c', upload], { cwd: path, stdio: 'ignore' });
  const ended = once(writer, 'exit');
  // Folder 10 proves that writing is under way before the removal starts.
  await vi.waitUntil(() => existsSync(join(path, 'objects/10')));
  await repositories.remove('shop');
  await ended;
  expect(existsSync(path)).toBe(false);
});
