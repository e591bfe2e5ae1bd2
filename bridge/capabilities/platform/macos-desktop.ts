import { isRecord, recordOf } from '@/common/daemon/json.pure';
import { isCliAvailable, runCliJson } from './cli-runner';

/** A tool that some have installed on their Mac: it sees and moves what is on the screen. */
const PEEKABOO = 'peekaboo';

let available: Promise<boolean> | undefined;

/** Asked once; a tool installed since then is found after the next start. */
export function isPeekabooAvailable(): Promise<boolean> {
  available ??= process.platform === 'darwin' ? isCliAvailable(PEEKABOO) : Promise.resolve(false);
  return available;
}

/** The running applications as the tool describes them. */
export async function peekabooListApps(): Promise<Record<string, unknown>[]> {
  const answer = recordOf(await runCliJson(PEEKABOO, { args: ['app', 'list', '--json'], timeout: 15_000 }));
  const { apps } = recordOf(answer.data);
  return Array.isArray(apps) ? apps.filter(isRecord) : [];
}
