import { join } from 'node:path';
import { isRecord, recordOf } from '@/common/daemon/json.pure';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import { readJsonFile, updateJsonFile } from '@/system/json-file';

type Fields = Record<string, unknown>;
/** Whoever remembers something of an app is told where. */
export type WithDataFolder = Pick<DaemonParts, 'dataFolder'>;

/** What this computer remembers of each app, in a file that its owner alone may read. */
export const appDataFile = (name: string) => ({
  async read({ dataFolder }: WithDataFolder, appId: string): Promise<Fields> {
    const all = recordOf(await readJsonFile(join(dataFolder, name)));
    return Object.hasOwn(all, appId) ? recordOf(all[appId]) : {};
  },
  async change(
    { dataFolder }: WithDataFolder,
    appId: string,
    change: (entry: Fields) => Fields,
  ): Promise<void> {
    const update = (current: unknown) => {
      const all = isRecord(current) ? current : {};
      return { ...all, [appId]: change(Object.hasOwn(all, appId) ? recordOf(all[appId]) : {}) };
    };
    await updateJsonFile(join(dataFolder, name), update, { mode: 0o600 });
  },
});
