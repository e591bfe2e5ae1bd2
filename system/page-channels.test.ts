/*
 * Compares source texts: the channels declared under `common/channels` must be mentioned in the
 * code of the desktop process, and those that are not are listed by the failing check.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { root } from '@/scripts/tools/run.mjs';

/** The folders of the desktop process, where pages are answered and told. */
const PROCESS = ['bridge', 'collab', 'main', 'quarn', 'system', 'workflow', 'workspace'];

const read = (file: string) => readFileSync(join(root, file), 'utf8');
/**
 * Tests are left out, or a channel named only in one would count as answered.
 */
const code = PROCESS.flatMap((folder) =>
  readdirSync(join(root, folder), { recursive: true, encoding: 'utf8' })
    .filter((file) => file.endsWith('.ts') && !file.endsWith('.test.ts'))
    .map((file) => read(join(folder, file))),
).join('\n');

test('each family of page channels is answered somewhere', () => {
  const [, extended = ''] =
    /interface PageRequests\s+extends ([^{]+)/.exec(read('common/channels/index.ts')) ?? [];
  const families = extended.split(',').map((name) => name.trim());
  expect(families).toContain('QuarnRequests');
  expect(families.filter((family) => !code.includes(`answerPages<${family}>(`))).toEqual([]);
});

test('what pages listen for is sent somewhere', () => {
  const listened = [...read('common/channels/window-api.ts').matchAll(/push\('([^']+)'\)/g)];
  const channels = listened.map(([, channel = '']) => channel);
  // An expression that matched nothing would give an empty list, and the next check would pass
  // without having compared anything.
  expect(channels).toContain('quarn:changed');
  expect(channels.filter((channel) => !code.includes(`'${channel}'`))).toEqual([]);
});
