import { existsSync, mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { releaseSettings } from './release-settings.mjs';
import { root } from './run.mjs';

const inRoot = (...path) => join(root, ...path);

/**
 * Packages that load files of their own by path, and large ones that only some desktops need. All others are bundled,
 * which starts twice as fast.
 */
const UNBUNDLED = [
  'electron',
  'next',
  'sharp',
  'libsql',
  '@lydell/node-pty',
  'playwright-core',
  '@jitsi/robotjs',
  'x11',
];
/** What older packages expect around them, which this module format lacks. */
const SURROUNDINGS = `import { createRequire as requireFrom } from 'node:module';
const require = requireFrom(import.meta.url);
const { filename: __filename, dirname: __dirname } = import.meta;`;

const common = {
  absWorkingDir: root,
  bundle: true,
  platform: 'node',
  target: 'node20',
  external: UNBUNDLED,
  sourcemap: 'linked',
  logLevel: 'error',
  write: false,
};

/** A release reads none of its settings from the computer that it runs on. */
const settingsAsText = () =>
  Object.fromEntries(
    Object.entries(releaseSettings()).map(([name, value]) => [`process.env.${name}`, JSON.stringify(value)]),
  );

/**
 * Bundles everything that runs outside the pages: the desktop process for Electron and once more
 * for the browser that stands in for it, the script that every window starts with, the local cloud.
 */
export async function buildProcess() {
  const { build, stop } = await import('esbuild');
  const esm = { ...common, format: 'esm', banner: { js: SURROUNDINGS } };
  const jobs = [
    { ...esm, entryPoints: ['main/index.ts'], outfile: 'dist/main/index.js', define: settingsAsText() },
    {
      ...esm,
      entryPoints: ['main/index.ts'],
      outfile: 'dist/main/in-browser.js',
      alias: { electron: inRoot('stand-ins/desktop/index.ts') },
    },
    {
      ...common,
      format: 'cjs',
      entryPoints: ['main/preload.ts'],
      outfile: 'dist/main/preload.cjs',
      sourcemap: false,
    },
    // The command-line tool runs on its own, wherever it is installed.
    {
      ...common,
      format: 'cjs',
      entryPoints: ['cli/index.ts'],
      outfile: 'resources/brimlet-cli/index.js',
      sourcemap: false,
    },
    { ...esm, entryPoints: ['stand-ins/cloud/main.ts'], outfile: 'dist/cloud/index.js' },
  ].filter(({ entryPoints }) => entryPoints.every((entry) => existsSync(inRoot(entry))));
  const built = await Promise.all(jobs.map((job) => build(job)));
  await stop();
  for (const { path, contents } of built.flatMap(({ outputFiles }) => outputFiles)) {
    mkdirSync(dirname(path), { recursive: true });
    // In one step, for an app that starts from here at this moment.
    const next = `${path}.${process.pid}`;
    writeFileSync(next, contents);
    renameSync(next, path);
  }
}
