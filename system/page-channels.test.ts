import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { root } from '@/scripts/tools/run.mjs';

/** The folders of the desktop process, where pages are answered. */
const PROCESS = ['bridge', 'collab', 'main', 'quarn/host', 'workflow', 'workspace'];

test('each family of page channels is answered somewhere', () => {
  const index = readFileSync(join(root, 'common/channels/index.ts'), 'utf8');
  const [, extended = ''] = /interface PageRequests\s+extends ([^{]+)/.exec(index) ?? [];
  const families = extended.split(',').map((name) => name.trim());
  expect(families).toContain('QuarnRequests');
  const code = PROCESS.flatMap((folder) =>
    readdirSync(join(root, folder), { recursive: true, encoding: 'utf8' })
      .filter((file) => file.endsWith('.ts'))
      .map((file) => readFileSync(join(root, folder, file), 'utf8')),
  ).join('\n');
  expect(families.filter((family) => !code.includes(`answerPages<${family}>(`))).toEqual([]);
});
