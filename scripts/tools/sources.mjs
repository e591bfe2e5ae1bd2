import { readdirSync, readFileSync } from 'node:fs';
import { join, sep } from 'node:path';
import { root } from './run.mjs';

const NOT_SOURCE = /^(?:\..*|node_modules|dist|release)$/;

/**
 * All code of the project but its tests, each file with its text.
 *
 * @returns {Generator<[string, string]>}
 */
export function* sources() {
  for (const top of readdirSync(root, { withFileTypes: true })) {
    if (!top.isDirectory() || NOT_SOURCE.test(top.name)) continue;
    for (const name of readdirSync(join(root, top.name), { recursive: true })) {
      if (!/(?<!\.test)\.tsx?$/.test(name)) continue;
      const file = join(top.name, name);
      yield [file.replaceAll(sep, '/'), readFileSync(join(root, file), 'utf8')];
    }
  }
}
