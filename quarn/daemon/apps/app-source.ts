import { readdirSync } from 'node:fs';
import { AGENT_MARKER, APP_MARKER } from '@/quarn/daemon/server/folder-markers';

/**
 * All names that begin like this, but for those with one of these endings, as patterns for git: its pathspecs know no
 * exceptions. `end` is the part of an ending that was looked at, from behind.
 */
function beginningWith(start: string, endings: readonly string[], end = ''): string[] {
  if (endings.includes('')) return [];
  const letters = [...new Set(endings.map((ending) => ending.slice(-1)))];
  const more = letters.flatMap((letter) => {
    const rest = endings.filter((ending) => ending.endsWith(letter)).map((ending) => ending.slice(0, -1));
    return beginningWith(start, rest, letter + end);
  });
  return [start + end, `${start}*[!${letters.join('')}]${end}`, ...more];
}

/** Examples have no values in them: they are documentation, also as ".env.local.example". */
const EXAMPLES = ['.example', '.sample', '.template'];

/** Environment files and all that is made of them, whatever somebody called it. */
export const SECRETS: readonly string[] = [
  // On many computers ".ENV" is the same file.
  ...beginningWith('.[eE][nN][vV]', EXAMPLES),
  '.dev.vars*',
];

/** What leaves the code even where somebody has committed it: what is installed or built from it, and secrets. */
export const NEVER_TRACKED: readonly string[] = [
  'node_modules/',
  '.pnpm-store/',
  '.venv/',
  'venv/',
  '__pycache__/',
  '.next/',
  '.nuxt/',
  '.svelte-kit/',
  '.output/',
  '.expo/',
  '.turbo/',
  'dist/',
  ...SECRETS,
  '.DS_Store',
  // Other branches that an agent works on at the same time, and what it may do on this computer without asking.
  '.claude/worktrees/',
  '.claude/settings.local.json',
];

/**
 * What lies in an app's folder without being its code, as git names it. None of it is ever committed, sent, or touched when
 * other code comes in. Only a log that somebody has committed, such as one that tests read, stays in the code as it is.
 */
export const NEVER_BUNDLE: readonly string[] = [...NEVER_TRACKED, '*.log'];

/** What getting an app's folder ready leaves in it, also when its code could not be fetched, and each version renews. */
export const BESIDE_CODE: readonly string[] = [APP_MARKER, AGENT_MARKER, '.brimlet', 'AGENTS.md', '.claude'];

/** Where an app's pages stand on the design board. */
export const PAGES_MANIFEST = 'design/pages.json';

/** Patterns for git as one for names. To git, none of them goes past a slash. */
const asExpression = (patterns: readonly string[]) =>
  patterns
    .map((pattern) => pattern.replaceAll('.', '\\.').replaceAll('[!', '[^/').replaceAll('*', '[^/]*'))
    .join('|');

const NOT_SOURCE = new RegExp(
  `^(${asExpression(['.git', ...BESIDE_CODE, ...NEVER_BUNDLE].map((pattern) => pattern.replace(/\/$/, '')))})$`,
);

const NEVER_BUNDLED = new RegExp(`(^|/)(${asExpression(NEVER_BUNDLE)})$`);

const SECRET = new RegExp(`(^|/)(${asExpression(SECRETS)})$`);

export const isSecretFile = (path: string): boolean => SECRET.test(path.replaceAll('\\', '/'));

/** Whether a path below an app's folder is none of its code, as git has it by the same patterns. That of a folder ends in "/". */
export const isNeverBundled = (path: string): boolean => NEVER_BUNDLED.test(path);

/**
 * Whether only Brimlet itself writes a file: its notes, and the copies of what the cloud keeps. What agents read there can be
 * changed by anybody, and an app's analyses are the work of whoever saves them.
 */
export const isWrittenByBrimlet = (path: string): boolean =>
  /(^|\/)\.brimlet(-(app|agent|project)$|\/(?!workflows\/))/.test(path);

/** Whether any of a folder's entries is code. */
export const isAppSource = (names: readonly string[]): boolean =>
  names.some((name) => !NOT_SOURCE.test(name));

/** Whether a folder holds an app's code. Without any, there is nothing to start, publish or work on. */
export function hasAppSource(folder: string): boolean {
  try {
    return isAppSource(readdirSync(folder));
  } catch {
    return false;
  }
}
