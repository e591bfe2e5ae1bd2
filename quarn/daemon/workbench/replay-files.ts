import { readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { Replay } from '@/common/apps/agent-reply';
import { readAppFile } from './app-file';
import { REPLAYS_DIR, readReplay } from './channel-sim';

const MAX_REPLAYS = 50;

/** The text of a replay's file. The id comes from outside, and names one file of the folder whatever it says. */
export function loadReplay(folder: string, id: string): Promise<string | undefined> {
  return readAppFile(folder, join(REPLAYS_DIR, `${basename(id)}.json`));
}

export async function listReplays(folder: string): Promise<Replay[]> {
  const names = await readdir(join(folder, REPLAYS_DIR)).catch(() => []);
  const replays: Replay[] = [];
  for (const name of names.filter((one) => one.endsWith('.json'))) {
    const id = name.slice(0, -'.json'.length);
    const replay = readReplay(id, await loadReplay(folder, id));
    if (replay) replays.push(replay);
    if (replays.length === MAX_REPLAYS) break;
  }
  return replays.sort((one, other) => one.id.localeCompare(other.id));
}
