import { createHash } from 'node:crypto';
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { Obstacle, root, run } from './run.mjs';

/** Everything that the pages are made of. */
const SOURCES = [
  'src',
  'common',
  'public',
  'next.config.ts',
  'postcss.config.mjs',
  'tsconfig.json',
  'package-lock.json',
];
const BUILDS = 'dist/pages';
const KEPT_MS = 60 * 60_000;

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
  return hash.digest('hex').slice(0, 12);
}

/**
 * Builds the pages for production unless that was done for the very same sources, and answers the
 * folder. Each build has its own, so that a running app keeps the pages it started with.
 */
export async function buildPages() {
  const folder = `${BUILDS}/${fingerprint()}`;
  const done = join(root, folder, 'complete');
  const unlock = existsSync(done) ? () => {} : await lock();
  try {
    if (!existsSync(done)) await build(folder, done);
  } finally {
    unlock();
  }
  const now = new Date();
  utimesSync(done, now, now);
  forgetOldBuilds(done);
  return folder;
}

async function build(folder, done) {
  console.log('Building the pages. This happens after every change to them.');
  const env = { ...process.env, NODE_ENV: 'production', BRIMLET_PAGES_DIST: folder };
  const { code, output } = await run(process.execPath, ['node_modules/next/dist/bin/next', 'build'], {
    env,
    quiet: true,
  });
  if (code !== 0) throw new Obstacle(`${output}\nThe pages could not be built. The lines above say why.`);
  // The standalone server brings its code along, but not what browsers fetch from it.
  const standalone = join(root, folder, 'standalone');
  cpSync(join(root, folder, 'static'), join(standalone, folder, 'static'), { recursive: true });
  if (existsSync(join(root, 'public')))
    cpSync(join(root, 'public'), join(standalone, 'public'), { recursive: true });
  writeFileSync(done, '');
}

/** One build at a time: each takes all cores. */
async function lock() {
  const path = join(root, 'node_modules/.cache/pages.lock');
  mkdirSync(join(path, '..'), { recursive: true });
  for (;;) {
    try {
      writeFileSync(path, String(process.pid), { flag: 'wx' });
      return () => rmSync(path, { force: true });
    } catch {
      if (!running(path)) rmSync(path, { force: true });
      else await sleep(200);
    }
  }
}

/** Whether the process that a lock names still runs. */
function running(path) {
  try {
    process.kill(Number(readFileSync(path, 'utf8')), 0);
    return true;
  } catch (error) {
    return error.code === 'EPERM';
  }
}

function forgetOldBuilds(current) {
  for (const name of readdirSync(join(root, BUILDS))) {
    const done = join(root, BUILDS, name, 'complete');
    const used = statSync(done, { throwIfNoEntry: false })?.mtimeMs;
    if (done !== current && used && Date.now() - used > KEPT_MS) {
      rmSync(join(root, BUILDS, name), { recursive: true, force: true });
    }
  }
}
