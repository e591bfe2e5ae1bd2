import { isRecord } from '@/common/daemon/json.pure';
import { brimletFile } from '@/system/home-paths';
import { readJsonFile, updateJsonFile } from '@/system/json-file';

/** A dev server that Brimlet started, kept on disk: if the app dies, its next start ends what was left running. */
export interface DevServerRecord {
  webAppId: string;
  pid: number;
  port: number;
  cwd: string;
  startedAt: number;
}

const file = () => brimletFile('dev-servers.json');

export const listRecords = async (): Promise<DevServerRecord[]> => valid(await readJsonFile(file()));

/** One row for each app. This process is never noted: the next start would end the app itself. */
export async function remember(record: DevServerRecord): Promise<void> {
  if (!record.pid || record.pid === process.pid) return;
  await change((rows) => [...rows.filter(({ webAppId }) => webAppId !== record.webAppId), record]);
}

export const forget = (webAppId: string): Promise<void> =>
  change((rows) => rows.filter((row) => row.webAppId !== webAppId));

export interface ReapDeps {
  listeners(port: number): Promise<readonly number[]>;
  kill?(pid: number): void;
  log?(line: string): void;
}

/**
 * Ends what an app that died left running. A number alone proves nothing, it may be another program's by now; nor does a
 * port. Only a process that still holds its port is the one that was noted.
 */
export async function reapOrphans(deps: ReapDeps): Promise<DevServerRecord[]> {
  const { listeners, kill = (pid) => void process.kill(pid, 'SIGTERM'), log = console.log } = deps;
  const rows = await listRecords();
  const stopped: DevServerRecord[] = [];
  for (const row of rows) {
    if (row.pid === process.pid || !(await listeners(row.port)).includes(row.pid)) continue;
    try {
      kill(row.pid);
      stopped.push(row);
    } catch {
      // Gone meanwhile, or another user's.
    }
  }
  if (rows.length > 0) await change(() => []);
  if (stopped.length > 0) {
    log(`[Brimlet Code] Stopped ${stopped.length} dev server(s) left running by a previous session.`);
  }
  return stopped;
}

/** A note that is lost costs a server that is left running; a failure here would cost the start. */
async function change(next: (rows: DevServerRecord[]) => DevServerRecord[]): Promise<void> {
  await updateJsonFile(file(), (rows) => next(valid(rows)), { trailingNewline: true }).catch(() => {});
}

const valid = (rows: unknown): DevServerRecord[] =>
  Array.isArray(rows)
    ? rows.filter(
        (row) =>
          isRecord(row) &&
          typeof row.webAppId === 'string' &&
          Number.isInteger(row.pid) &&
          Number.isInteger(row.port),
      )
    : [];
