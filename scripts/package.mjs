import { ensurePackages } from './tools/packages.mjs';
import { requireReleaseSettings } from './tools/release-settings.mjs';
import { main, run } from './tools/run.mjs';

/** `npm run package`: installers for this system, which know where the world outside is. */
await main(async () => {
  requireReleaseSettings();
  await ensurePackages();
  const builder = ['node_modules/electron-builder/cli.js', '--config', 'electron-builder.config.mjs'];
  const env = { ...process.env, BRIMLET_RELEASE: '1' };
  const { code } = await run(process.execPath, [...builder, ...process.argv.slice(2)], { env });
  process.exitCode = code;
});
