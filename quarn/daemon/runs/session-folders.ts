import { recordOf, textOf } from '@/common/daemon/json.pure';
import { brimletFile } from '@/system/home-paths';
import { readJsonFile, updateJsonFile } from '@/system/json-file';

/** The folder in which each agent's session was begun. Sessions are kept on this computer, and so is this. */
const file = () => brimletFile('session-folders.json');
const SESSIONS_KEPT = 1_000;

export const noteSessionFolder = (sessionId: string, folder: string): Promise<unknown> =>
  updateJsonFile(file(), (stored) => {
    const { [sessionId]: begunIn = folder, ...others } = recordOf(stored);
    return Object.fromEntries([...Object.entries(others).slice(1 - SESSIONS_KEPT), [sessionId, begunIn]]);
  });

export async function wasBegunElsewhere(sessionId: string, folder: string): Promise<boolean> {
  const begunIn = textOf(recordOf(await readJsonFile(file()))[sessionId]);
  return begunIn !== undefined && begunIn !== folder;
}
