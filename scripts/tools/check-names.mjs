import { fileURLToPath } from 'node:url';
import { sources } from './sources.mjs';

const EXPORT =
  /^export (?:declare )?(?:async )?(?:abstract )?(?:const|function\*?|class|interface|type) (\w+)/gm;

/** Names that the page server and the desktop runtime give, and the short words in which tests are written. */
const GIVEN = /^(?:src\/app|stand-ins\/desktop|test)\//;
/** An action of pages is one thing in two modules: what they call, and what the page server then does. */
const oneOfTwo = (file) => file.replace('src/actions/server/', 'src/actions/');

/** One line for each exported name that two modules give to different things: search and auto-import would offer the wrong one. */
export function checkNames(files) {
  const places = new Map();
  for (const [file, text] of files) {
    if (GIVEN.test(file)) continue;
    for (const [, name] of text.matchAll(EXPORT)) {
      places.set(name, (places.get(name) ?? new Set()).add(oneOfTwo(file)));
    }
  }
  return [...places]
    .filter(([, found]) => found.size > 1)
    .map(
      ([name, found]) =>
        `${[...found].join(' and ')} both export ${name}. Say in one of them what it is about.`,
    );
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const faults = checkNames(sources());
  for (const fault of faults) console.error(fault);
  if (faults.length > 0) process.exitCode = 1;
}
