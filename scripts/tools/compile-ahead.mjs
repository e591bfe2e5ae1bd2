import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * A browser compiles a function when it is first called, and the page waits for that; but one in brackets it compiles
 * as it loads the file, beside the page's own work. So every module of the built scripts gets brackets around it.
 */
export async function compileModulesAhead(folder) {
  const { default: acorn } = await import('next/dist/compiled/acorn/acorn.js');
  for (const name of readdirSync(folder).filter((name) => name.endsWith('.js'))) {
    let text = readFileSync(join(folder, name), 'utf8');
    for (const { start, end } of modulesOf(acorn.parse(text, { ecmaVersion: 'latest' })).reverse()) {
      text = `${text.slice(0, start)}(${text.slice(start, end)})${text.slice(end)}`;
    }
    writeFileSync(join(folder, name), text);
  }
}

/** The bundler writes modules as a list: the number of each, followed by its function. */
function modulesOf(node) {
  if (Array.isArray(node)) {
    return node.flatMap((part, index) => {
      const numbered = typeof node[index - 1]?.value === 'number';
      return numbered && part?.type === 'ArrowFunctionExpression' ? [part] : modulesOf(part);
    });
  }
  return node?.type ? Object.values(node).flatMap(modulesOf) : [];
}
