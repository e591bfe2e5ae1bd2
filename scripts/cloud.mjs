import { ensurePackages } from './tools/packages.mjs';
import { main, root } from './tools/run.mjs';

/** `npm run cloud`: the local cloud alone, in this process. */
await main(async () => {
  await ensurePackages();
  const { buildProcess } = await import('./tools/process-build.mjs');
  await buildProcess();
  await import(`${root}/dist/cloud/index.js`);
});
