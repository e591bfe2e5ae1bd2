import { join } from 'node:path';
import { cleanupBridgeIPC, getBridgeClient, setupBridgeIPC } from '@/bridge/bridge-ipc';
import { configManager } from './config-manager';
import { app } from './desktop';
import { createMainWindow, registerMainWindowChannels } from './main-window';
import type { QuitStep } from './quit';

/**
 * Brings the services up once the application is ready. Each step stands alone: one that fails is
 * logged, and the app still comes up. Channels are registered before the first page can ask.
 */
export async function startServices(localhostUrl: string): Promise<void> {
  await step('Configuration', () => configManager.loadConfig());
  await step('Window channels', registerMainWindowChannels);
  await step('Cloud bridge', () =>
    setupBridgeIPC(configManager.cached!.bridge, {
      configManager,
      logPath: join(app.getPath('userData'), activityLogName()),
    }),
  );
  await step('Main window', () => createMainWindow(localhostUrl));
}

/** What is taken down again, in this order. */
export function quitSteps(): QuitStep[] {
  return [
    { name: 'Cloud bridge', run: () => getBridgeClient()?.destroy() },
    { name: 'Bridge channels', run: cleanupBridgeIPC },
  ];
}

async function step(name: string, start: () => unknown): Promise<void> {
  try {
    await start();
  } catch (error) {
    console.error(`[Brimlet] ${name} did not start:`, error);
  }
}

function activityLogName(): string {
  return process.env.NODE_ENV === 'development' ? 'bridge-activity.development.json' : 'bridge-activity.json';
}
