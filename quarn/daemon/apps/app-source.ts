import { readdirSync } from 'node:fs';
import { AGENT_MARKER, APP_MARKER } from '@/quarn/daemon/server/folder-markers';

/**
 * All names that begin like this, but for those that go on with one of these endings, as patterns for git: its pathspecs know no
 * exceptions.
 */
function beginningWith(start: string, exceptions: readonly string[]): string[] {
  const letters = [
    ...new Set(exceptions.map((ending) => ending[0]).filter((letter) => letter !== undefined)),
  ];
  const others = letters.length > 0 ? `[!${letters.join('')}]*` : '?*';
  const more = letters.flatMap((letter) => {
    const endings = exceptions.filter((ending) => ending.startsWith(letter));
    return beginningWith(
      start + letter,
      endings.map((ending) => ending.slice(1)),
    );
  });
  return [...(exceptions.includes('') ? [] : [start]), start + others, ...more];
}

/** Environment files and all that is made of them, whatever somebody called it. Examples have no values in them. */
export const environmentFiles = (start: string) => beginningWith(start, ['.example', '.sample', '.template']);

export const SECRETS: readonly string[] = [
  // On many computers ".ENV" is the same file.
  ...environmentFiles('.[eE][nN][vV]'),
  '.dev.vars*',
];

/**
 * What lies in an app's folder without being its code, as git names it: what is installed or built from it, and the
 * secrets of this computer. None of it is ever committed, sent, or touched when other code comes in.
 */
export const NEVER_BUNDLE: readonly string[] = [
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
  '*.log',
  '.DS_Store',
  // Other branches that an agent works on at the same time, and what it may do on this computer without asking.
  '.claude/worktrees/',
  '.claude/settings.local.json',
];

/** What getting an app's folder ready leaves in it, also when its code could not be fetched. */
const OWN_FILES: readonly string[] = ['.git', APP_MARKER, AGENT_MARKER, '.brimlet', 'AGENTS.md', '.claude'];

const NOT_SOURCE = new RegExp(
  `^(${[...OWN_FILES, ...NEVER_BUNDLE]
    .map((pattern) => pattern.replace(/\/$/, '').replace(/[.?]/g, (sign) => (sign === '.' ? '\\.' : '.')))
    .map((pattern) => pattern.replaceAll('[!', '[^').replaceAll('*', '.*'))
    .join('|')})$`,
);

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
