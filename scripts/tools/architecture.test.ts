/*
 * Holds ARCHITECTURE.md to the code: a path or mixed-case name in backquotes has to be a module, a
 * path on disk or a word in some source file.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { root } from './run.mjs';
import { sources } from './sources.mjs';

test('the way through the code names only folders, modules and things that are there', () => {
  const files = [...sources()];
  const modules = `\n${files.map(([file]) => `/${file.replace(/(\.pure)?\.tsx?$/, '/')}`).join('\n')}`;
  const words = new Set(files.flatMap(([, text]) => text.match(/\w+/g) ?? []));
  const isThere = (name: string) =>
    name.includes('/') ? modules.includes(`/${name}/`) || existsSync(join(root, name)) : words.has(name);

  const text = readFileSync(join(root, 'ARCHITECTURE.md'), 'utf8');
  const written = text.matchAll(/`([a-z][\w-]*(?:\/[\w-]+)+|[A-Za-z]+[a-z][A-Z]\w*)\/?`/g);
  const names = [...written].map(([, name = '']) => name);
  // A pattern that matched nothing would leave the list below empty, and the test would pass
  // unnoticed.
  expect(names.length).toBeGreaterThan(150);
  expect(names.filter((name) => !isThere(name))).toEqual([]);
});
