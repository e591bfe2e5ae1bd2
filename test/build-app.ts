/*
 * Gets the browser ready, builds the app's process and pages, and passes on the pages' build
 * result through the environment.
 */
import { ensureBrowser } from '@/scripts/tools/browser.mjs';
import { buildPages } from '@/scripts/tools/page-build.mjs';
import { buildProcess } from '@/scripts/tools/process-build.mjs';

/** Builds once what all journeys start. */
export default async function buildApp() {
  await ensureBrowser();
  await buildProcess();
  process.env.BRIMLET_PAGES = await buildPages();
}
