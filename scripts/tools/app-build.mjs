import { ensureBrowser } from './browser.mjs';
import { buildPages } from './page-build.mjs';
import { buildProcess } from './process-build.mjs';

/** Builds the app for all that start it from here, which learn from the environment what it consists of. */
export default async function buildApp() {
  process.env.DESKTOP_BROWSER = await ensureBrowser();
  await buildProcess();
  process.env.BRIMLET_PAGES = await buildPages();
}
