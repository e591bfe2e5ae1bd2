import { join } from 'node:path';
import { isRecord, recordOf } from '@/common/daemon/json.pure';
import { daemonPorts } from '@/quarn/daemon/server/ports';
import { brimletDir } from '@/system/home-paths';
import { readJsonFile, updateJsonFile } from '@/system/json-file';

type Fields = Record<string, unknown>;

export const appDataPath = (name: string) => join(daemonPorts().userDataPath ?? brimletDir(), 'quarn', name);

/** What this computer remembers of each app, in a file that its owner alone may read. */
export const appDataFile = (name: string) => ({
  async read(appId: string): Promise<Fields> {
    const all = recordOf(await readJsonFile(appDataPath(name)));
    return Object.hasOwn(all, appId) ? recordOf(all[appId]) : {};
  },
  async change(appId: string, change: (entry: Fields) => Fields): Promise<void> {
    const update = (current: unknown) => {
      const all = isRecord(current) ? current : {};
      return { ...all, [appId]: change(Object.hasOwn(all, appId) ? recordOf(all[appId]) : {}) };
    };
    await updateJsonFile(appDataPath(name), update, { mode: 0o600 });
  },
});
