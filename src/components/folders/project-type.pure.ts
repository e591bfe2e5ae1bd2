/*
 * Sorts a folder into mobile, web, backend or unknown by names alone, without reading a file. The
 * kinds are tried in that order and the first that fits wins. The order matters because the lists
 * overlap in effect: `package.json` is backend by itself, but web beside a folder such as `app`.
 */
import type { ProjectType } from './collab-store';

const WEB_CONFIGS = [
  'next.config.js',
  'next.config.ts',
  'next.config.mjs',
  'vite.config.js',
  'vite.config.ts',
  'vite.config.mjs',
  'nuxt.config.js',
  'nuxt.config.ts',
  'angular.json',
  'svelte.config.js',
  'svelte.config.ts',
  'astro.config.mjs',
  'remix.config.js',
  'gatsby-config.js',
  'gatsby-config.ts',
];
/**
 * Too common to prove anything alone, so these count only together with `package.json`.
 */
const WEB_FOLDERS = ['public', 'pages', 'app', 'components'];
const BACKEND_FILES = [
  'go.mod',
  'Cargo.toml',
  'main.go',
  'manage.py',
  'pyproject.toml',
  'requirements.txt',
  'Gemfile',
  'pom.xml',
  'build.gradle',
  'Dockerfile',
  'package.json',
];

/** What kind of project a folder holds, by the names in it at any depth. */
export function detectProjectType(names: ReadonlySet<string>): ProjectType {
  const any = (wanted: readonly string[]) => wanted.some((name) => names.has(name));
  // `android` or `ios` alone isn't enough; the search then goes on to the web names.
  if (names.has('pubspec.yaml') || (names.has('android') && names.has('ios'))) return 'mobile';
  if (any(WEB_CONFIGS) || (names.has('package.json') && any(WEB_FOLDERS))) return 'web';
  return any(BACKEND_FILES) ? 'backend' : 'unknown';
}
