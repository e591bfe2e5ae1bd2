/*
 * Starts a headless Chromium with the test extension loaded from a temporary folder. The folder
 * gets a copy of the service worker, a manifest written for this run and the browser's profile, so
 * runs share nothing. The caller gets the browser context and has to call `end`, which closes it
 * and removes the folder.
 */
import { copyFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type BrowserContext, chromium } from 'playwright-core';
import { listChromiumExecutables } from '@/bridge/capabilities/browser/chromium-browsers';
import { PATIENCE_MS } from '@/test/patience';

/** A browser as its owner has it: with the extension in it, which looks for the app at the two ports. */
export async function startOwnersBrowser(
  ports: readonly number[],
): Promise<{ context: BrowserContext; end(): Promise<void> }> {
  const folder = mkdtempSync(join(tmpdir(), 'owners-browser-'));
  copyFileSync(join(import.meta.dirname, 'background.js'), join(folder, 'background.js'));
  // The description carries the ports to the service worker, which splits it at the comma: [4001,
  // 4002] becomes "4001,4002", the socket's port first and the token's second.
  const manifest = {
    manifest_version: 3,
    name: 'Extension',
    version: '1.2.3',
    description: ports.join(),
    permissions: ['tabs', 'debugger'],
    background: { service_worker: 'background.js' },
  };
  writeFileSync(join(folder, 'manifest.json'), JSON.stringify(manifest));
  const context = await chromium.launchPersistentContext(join(folder, 'profile'), {
    executablePath: listChromiumExecutables()[0]!.executablePath,
    headless: true,
    chromiumSandbox: process.getuid?.() !== 0,
    ignoreDefaultArgs: ['--disable-extensions'],
    args: [
      `--load-extension=${folder}`,
      `--disable-extensions-except=${folder}`,
      '--disable-features=DisableLoadExtensionCommandLineSwitch',
    ],
  });
  context.setDefaultTimeout(PATIENCE_MS);
  return {
    context,
    async end() {
      // The browser has its profile in the folder, so it closes before that is removed.
      await context.close();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
