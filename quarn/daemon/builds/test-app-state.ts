import { textOf } from '@/common/daemon/json.pure';
import { appDataFile } from './app-data-file';

/** The app that somebody has on their phone stays there when Brimlet is closed: so does what is known of it. */
const file = appDataFile('mobile-test-app-state.json');

export interface TestAppState {
  /** The Expo account that the owner chose for it. */
  account?: string;
  installUrl?: string;
  builtAt?: string;
  builtRuntime?: string;
}

export async function getTestAppState(appId: string): Promise<TestAppState> {
  const { account, installUrl, builtAt, builtRuntime } = await file.read(appId);
  return {
    account: textOf(account),
    installUrl: textOf(installUrl),
    builtAt: textOf(builtAt),
    builtRuntime: textOf(builtRuntime),
  };
}

export const recordAccount = (appId: string, account: string) =>
  file.change(appId, (known) => ({ ...known, account }));

export const recordDevClientBuild = (appId: string, installUrl: string, builtRuntime: string | null) =>
  file.change(appId, (known) => ({
    ...known,
    installUrl,
    builtAt: new Date().toISOString(),
    ...(builtRuntime && { builtRuntime }),
  }));
