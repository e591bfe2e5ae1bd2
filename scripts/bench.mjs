import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { ensureBrowser } from './tools/browser.mjs';
import { ensurePackages } from './tools/packages.mjs';
import { buildPages } from './tools/page-build.mjs';
import { main, Obstacle, root, run } from './tools/run.mjs';

/**
 * `npm run bench` prints what the app costs: medians, each beside the most it may be.
 *
 * A file in scripts/bench exports one function whose name begins with "measure" and that resolves
 * to a list of figures: {name, value, limit, unit}. `npm run bench daemon` runs that file alone.
 */
await main(async () => {
  await ensurePackages();
  // In a process of its own: the memory that a build takes isn't measured with the rest.
  const { code } = await run(process.execPath, ['scripts/build.mjs']);
  if (code !== 0) throw new Obstacle('The app could not be built. The lines above say why.');
  process.env.DESKTOP_BROWSER = await ensureBrowser();
  process.env.BRIMLET_PAGES = await buildPages();
  const { build } = await import('esbuild');
  const wanted = process.argv.slice(2);
  const files = readdirSync(join(root, 'scripts/bench')).filter(
    (name) => name.endsWith('.ts') && (wanted.length === 0 || wanted.includes(name.replace('.ts', ''))),
  );
  for (const file of files) {
    // As deep as scripts/tools, from where scripts find the project.
    const outfile = join(root, 'dist/bench', file.replace('.ts', '.js'));
    await build({
      absWorkingDir: root,
      entryPoints: [`scripts/bench/${file}`],
      outfile,
      bundle: true,
      platform: 'node',
      format: 'esm',
      packages: 'external',
      logLevel: 'error',
    });
    const module = await import(pathToFileURL(outfile));
    const measure = Object.entries(module).find(([name]) => name.startsWith('measure'))?.[1];
    if (!measure) continue;
    for (const { name, value, limit, unit } of await measure()) {
      const shown = `${Number(value.toPrecision(3))} ${unit}`.trim();
      const verdict = value <= limit ? 'ok' : 'ABOVE ITS LIMIT';
      console.log(`${name.padEnd(64)} ${shown.padStart(12)}   at most ${limit} ${unit}  ${verdict}`);
    }
  }
});
