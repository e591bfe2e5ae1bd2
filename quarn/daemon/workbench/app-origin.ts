import { isAppSource } from '@/quarn/daemon/apps/app-source';
import { gitDo } from '@/quarn/daemon/shipping/repository';
import { isTouched, turnsIn } from '@/quarn/daemon/shipping/turn-record';
import { isRestorePoint } from '@/quarn/daemon/shipping/undo';
import { appsRoot } from '@/system/home-paths';
import { isInside } from '@/system/safe-path';

/** Where the code of an app comes from: what somebody has brought along isn't judged as what agents have made. */

/** What a turn began with. */
export interface Beginning {
  folder: string;
  version: string;
  app: string;
}

/** Whether neither agents nor Brimlet have made the app that a turn began with. */
export async function isBrought(app: string, version: string): Promise<boolean> {
  const { origin } = await historyOf({ folder: app, version, app });
  return origin ? !origin.isOurs : false;
}

/** The files that a turn began with, those that the one before it left, and where the app comes from. */
export async function historyOf({ folder, version, app }: Beginning) {
  const files = await gitDo(folder, ['rev-parse', `${version}^{tree}`]);
  const turns = (await turnsIn(folder)).filter(({ start }) => start !== files);
  const origin = await originOf(app, [...turns.flatMap(({ start, end }) => [start, end]), files]);
  return { files, last: turns.at(-1)?.end, origin };
}

/**
 * The first version in which the app had code, of those that turns began and ended with by turns. Agents have made it if a turn
 * ended with it. If one began with it, it was brought along, or is what new apps start with.
 */
async function originOf(app: string, versions: readonly string[]) {
  let [from, to] = [0, versions.length];
  while (from < to) {
    const middle = Math.floor((from + to) / 2);
    if (await codeAt(app, versions[middle]!)) to = middle;
    else from = middle + 1;
  }
  const version = versions[from];
  return version && { version, isOurs: from % 2 === 1 || (await isStarter(app, version)) };
}

/** In a folder that Brimlet has made, the history begins with what new apps start with, unless that was somebody's own code. */
async function isStarter(app: string, version: string): Promise<boolean> {
  if (!isInside(appsRoot(), app)) return false;
  const [first = '', subject = ''] = (
    await gitDo(app, ['log', '--max-parents=0', '-1', '--format=%H%x00%s', 'HEAD'])
  ).split('\0');
  return !isRestorePoint(subject) && !(await isTouched(app, first, version));
}

/**
 * What an app's code was at a version, in a text that is the same for the same code; empty where there was none. What new folders
 * begin with, such as a readme, is none.
 */
export async function codeAt(app: string, version: string): Promise<string> {
  const entries = (await gitDo(app, ['ls-tree', version])).split('\n');
  const isCode = (name: string) => !/^\.|\.md$/i.test(name) && isAppSource([name]);
  return entries.filter((entry) => entry && isCode(entry.slice(entry.indexOf('\t') + 1))).join('\n');
}
