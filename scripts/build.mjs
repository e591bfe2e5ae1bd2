/*
 * Builds the process code, then the pages, and prints where the pages lie.
 */
import { buildPages } from './tools/page-build.mjs';
import { buildProcess } from './tools/process-build.mjs';
import { main } from './tools/run.mjs';

await main(async () => {
  await buildProcess();
  console.log(`Built dist/main, dist/cloud and the pages in ${await buildPages()}.`);
});
