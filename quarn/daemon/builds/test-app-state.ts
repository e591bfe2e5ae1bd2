import type { Platform } from '@/common/apps/builds';
import { textOf } from '@/common/daemon/json.pure';
import { appDataFile, type WithDataFolder } from './app-data-file';

/** The app that somebody has on their phone stays there when Brimlet is closed: so does what is known of it. */
const file = appDataFile('mobile-test-app-state.json');

export interface TestAppState {
  /** The Expo account that the owner chose for it. */
  account?: string;
  installUrl?: string;
  platform?: Platform;
  builtAt?: string;
  builtRuntime?: string;
}

export async function getTestAppState(daemon: WithDataFolder, appId: string): Promise<TestAppState> {
  const { account, installUrl, platform, builtAt, builtRuntime } = await file.read(daemon, appId);
  return {
    account: textOf(account),
    installUrl: textOf(installUrl),
    platform: platform === 'ios' || platform === 'android' ? platform : undefined,
    builtAt: textOf(builtAt),
    builtRuntime: textOf(builtRuntime),
  };
}

export const recordAccount = (daemon: WithDataFolder, appId: string, account: string) =>
  file.change(daemon, appId, (known) => ({ ...known, account }));

export const recordDevClientBuild = (
  daemon: WithDataFolder,
  appId: string,
  {
    installUrl,
    platform,
    builtRuntime,
  }: { installUrl: string; platform: string; builtRuntime: string | null },
) =>
  file.change(daemon, appId, (known) => ({
    ...known,
    installUrl,
    platform,
    builtAt: new Date().toISOString(),
    ...(builtRuntime && { builtRuntime }),
  }));
