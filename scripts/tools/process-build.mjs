import { mkdirSync, readdirSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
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

/**
 * The desktop process loads in parts: the first window waits for the first one only. An app that runs from here may ask
 * for another much later, so the parts of earlier builds stay for a while.
 */
const inParts = (name) => ({
  outdir: 'dist/main',
  splitting: true,
  entryNames: name,
  chunkNames: `${name}-part-[hash]`,
});
const KEPT_MS = 7 * 24 * 3600_000;

/** As Electron does: all is ready once the program's own first statements are done. */
const IN_BROWSER = `import { app } from 'electron';
await import('./main/index.ts');
app.launch();`;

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
    { ...esm, ...inParts('index'), entryPoints: ['main/index.ts'], define: settingsAsText() },
    {
      ...esm,
      ...inParts('in-browser'),
      stdin: { contents: IN_BROWSER, resolveDir: root },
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
  ];
  const built = await Promise.all(jobs.map((job) => build(job)));
  await stop();
  const files = built.flatMap(({ outputFiles }) => outputFiles);
  const isPart = ({ path }) => path.includes('-part-');
  // What an entry asks for is there before it.
  for (const { path, contents } of files.toSorted((a, b) => isPart(b) - isPart(a))) {
    mkdirSync(dirname(path), { recursive: true });
    // In one step, for an app that starts from here at this moment.
    const next = `${path}.${process.pid}`;
    writeFileSync(next, contents);
    renameSync(next, path);
  }
  for (const name of readdirSync(inRoot('dist/main'))) {
    const path = inRoot('dist/main', name);
    const age = Date.now() - (statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0);
    if (age > KEPT_MS) rmSync(path, { force: true });
  }
}
