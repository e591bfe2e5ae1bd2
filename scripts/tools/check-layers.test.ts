/*
 * Gives checkLayers small invented trees and compares only how each fault begins, so the advice
 * after it can be reworded freely.
 */
import { expect, test } from 'vitest';
import { checkLayers } from './check-layers.mjs';

/**
 * Floors are listed from the lowest up. Folders in an inner list share a floor: core and extras
 * may import each other, but not shell.
 */
const rules = {
  floors: {
    '': ['common', ['core', 'extras'], 'shell'],
    core: ['server', 'runs', 'routes'],
    unsorted: [],
  },
  programs: { pages: 'Pages use channels' },
  tools: ['test'],
};
const check = (files: Record<string, string>) => checkLayers(Object.entries(files), rules);
const importing = (...targets: string[]) => targets.map((target) => `import '@/${target}';`).join('\n');

test('imports that lead up, into another program or out of the product are told with their place', () => {
  const faults = check({
    'core/server/a.ts':
      "import {\n  one,\n  two,\n} from '@/core/runs/b';\nexport type C = import('@/shell').C;",
    'core/runs/a.ts': importing('core/server/a', 'core/routes/names', 'extras/a'),
    'extras/a.ts': "const page = () => import('@/pages/a');",
    'pages/a.ts': importing('common/a', 'pages/b', 'package.json', 'core/server/a'),
    'shell/a.ts': importing('core/routes', 'extras/a', 'test/a'),
    'test/a.ts': importing('pages/a', 'shell/a'),
  });
  expect(faults.map((fault: string) => fault.split('. ')[0])).toEqual([
    'core/server/a.ts:4 imports @/core/runs/b',
    'core/server/a.ts:5 imports @/shell',
    'core/runs/a.ts:2 imports @/core/routes/names',
    'extras/a.ts:1 imports @/pages/a',
    'pages/a.ts:4 imports @/core/server/a',
    'shell/a.ts:3 imports @/test/a',
  ]);
});

test('a folder that its list forgets is told once', () => {
  const faults = check({
    'core/serverless/deep/a.ts': '',
    'core/serverless/b.ts': '',
    'core/c.ts': '',
    'new/a.ts': '',
    'core/server/a.ts': '',
  });
  // core/serverless only begins like core/server, so it counts as forgotten, once for both its
  // files.
  expect(faults.map((fault: string) => fault.split(' ')[0])).toEqual(['core/serverless', 'core/c.ts', 'new']);
});
