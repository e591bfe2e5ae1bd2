import { createHash } from 'node:crypto';
import { cpSync, existsSync, readdirSync, renameSync, rmSync, statSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { compileModulesAhead } from './compile-ahead.mjs';
import { oneAtATime } from './one-at-a-time.mjs';
import { releaseSettings } from './release-settings.mjs';
import { failureOf, root, run } from './run.mjs';

/** Everything that the pages are made of. */
const SOURCES = [
  'src',
  'common',
  'public',
  'next.config.ts',
  'postcss.config.mjs',
  'tsconfig.json',
  'package-lock.json',
  'scripts/tools/compile-ahead.mjs',
  'scripts/tools/release-settings.mjs',
];
const BUILDS = 'dist/pages';
/** How many builds stay: apps that run for long load parts of theirs late. */
const KEPT = 20;

function fingerprint() {
  const hash = createHash('sha256');
  const add = (path) => {
    const full = join(root, path);
    const stat = statSync(full, { throwIfNoEntry: false });
    if (!stat) return;
    if (stat.isDirectory()) {
      for (const name of readdirSync(full).sort()) add(`${path}/${name}`);
    } else if (!/\.test\.tsx?$/.test(path)) {
      hash.update(`${path}\0${stat.size}\0${stat.mtimeMs}\0`);
    }
  };
  SOURCES.forEach(add);
  // The build writes these into the pages.
  const settings = Object.entries(process.env).filter(([name]) => name.startsWith('NEXT_PUBLIC_'));
  hash.update(JSON.stringify([settings.sort(), releaseSettings()]));
  return hash.digest('hex').slice(0, 12);
}

/**
 * Builds the pages for production unless that was done for the very same sources, and answers the
 * folder they are served from. Each build has its own, so that a running app keeps the pages it
 * started with. A folder named in BRIMLET_PAGES is taken as it is.
 */
export async function buildPages() {
  const given = process.env.BRIMLET_PAGES;
  if (given) return given;
  const folder = `${BUILDS}/${fingerprint()}`;
  if (!existsSync(join(root, folder))) {
    await oneAtATime(async (lock) => {
      if (!existsSync(join(root, folder))) await build(join(root, folder), lock);
    });
  }
  const now = new Date();
  utimesSync(join(root, folder), now, now);
  forgetOldBuilds();
  return folder;
}

async function build(target, lock) {
  console.log('Building the pages. This happens after every change to them.');
  // Always in the same place, where the framework finds what it remembers of the last build.
  const { BRIMLET_PAGES_DIST, ...env } = process.env;
  const next = ['node_modules/next/dist/bin/next', 'build'];
  const { code, output } = await run(process.execPath, next, {
    env: { ...env, NODE_ENV: 'production' },
    quiet: true,
    lock,
  });
  if (code !== 0) throw failureOf(output, 'The pages could not be built.');
  // The standalone server brings its code along, but not what browsers fetch from it.
  const built = join(root, '.next');
  const standalone = join(built, 'standalone');
  cpSync(join(built, 'static'), join(standalone, '.next/static'), { recursive: true });
  await compileModulesAhead(join(standalone, '.next/static/chunks'));
  if (existsSync(join(root, 'public'))) {
    cpSync(join(root, 'public'), join(standalone, 'public'), { recursive: true });
  }
  const unfinished = `${target}.unfinished`;
  rmSync(unfinished, { recursive: true, force: true });
  cpSync(standalone, unfinished, { recursive: true, verbatimSymlinks: true });
  renameSync(unfinished, target);
}

function forgetOldBuilds() {
  const builds = readdirSync(join(root, BUILDS)).map((name) => join(root, BUILDS, name));
  const used = (folder) => statSync(folder, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  for (const folder of builds.sort((a, b) => used(b) - used(a)).slice(KEPT)) {
    rmSync(folder, { recursive: true, force: true });
  }
}
