import type { VerifyCheck } from '@/common/apps/verify-result';
import { recordOf } from '@/common/daemon/json.pure';
import { isAppSource } from '@/quarn/daemon/apps/app-source';
import { withVersion } from '@/quarn/daemon/shipping/earlier-version';
import { gitDo } from '@/quarn/daemon/shipping/repository';
import { filesNow, isTouched, turnsIn } from '@/quarn/daemon/shipping/turn-record';
import { brimletFile } from '@/system/home-paths';
import { readJsonFile, updateJsonFile } from '@/system/json-file';

interface Failure {
  /** The folder of the app that it is about. */
  app: string;
  check: VerifyCheck;
}

/** What a turn began with. */
interface Beginning {
  folder: string;
  version: string;
  app: string;
}

type FailingIn<T> = (copy: string, failure: T) => Promise<boolean>;

/**
 * Which failures of an app no agent has brought about: the check failed before the turn as well, and either somebody has broken it
 * since the last agent was here, or it never held. In an app that agents have made the latter is their fault, too; and what they
 * broke stays one until it is mended.
 */
export async function failedBefore<T extends Failure>(
  { folder, version: begin, app }: Beginning,
  failures: readonly T[],
  isFailingIn: FailingIn<T>,
  signal: AbortSignal,
): Promise<T[]> {
  const now = await filesNow(folder);
  const code = now && (await codeAt(app, now));
  // The next turn begins here.
  if (code) for (const failure of failures) known.set(keyOf(failure, code), true);

  const files = await gitDo(folder, ['rev-parse', `${begin}^{tree}`]);
  const turns = (await turnsIn(folder)).filter(({ start }) => start !== files);
  const origin = await originOf(app, [...turns.flatMap(({ start, end }) => [start, end]), files]);
  const last = turns.at(-1)?.end;
  if (!origin || (origin.isOfAgents && last && !(await isTouched(folder, last, files)))) return [];

  const failingAt = (version: string, among: readonly T[]) =>
    failingOf(folder, version, among, isFailingIn, signal);
  const older = await failingAt(files, failures);
  const leftSo = last ? await failingAt(last, older) : older;
  const passed = await readJsonFile(file());
  const mayBeFirst = leftSo.filter(
    (each) => !origin.isOfAgents && !passedIn(passed, app).includes(idOf(each)),
  );
  const neverHeld = await failingAt(origin.version, mayBeFirst);
  return older.filter((failure) => !leftSo.includes(failure) || neverHeld.includes(failure));
}

/**
 * The first version in which the app had code, of those that turns began and ended with by turns. It is the work of agents if a turn
 * ended with it, and was brought along if one began with it.
 */
async function originOf(app: string, versions: readonly string[]) {
  let [from, to] = [0, versions.length];
  while (from < to) {
    const middle = Math.floor((from + to) / 2);
    if (await codeAt(app, versions[middle]!)) to = middle;
    else from = middle + 1;
  }
  const version = versions[from];
  return version && { version, isOfAgents: from % 2 === 1 };
}

/** By app, the checks that have ever passed there: from then on they are expected to. */
const file = () => brimletFile('passed-checks.json');

const passedIn = (stored: unknown, app: string): unknown[] => {
  const checks = recordOf(stored)[app];
  return Array.isArray(checks) ? checks : [];
};

/** Checks of an app's code have their rule for a command, which several can share. */
const idOf = ({ check: { name, command } }: Failure) => `${name}: ${command}`;

export async function notePassed(ran: readonly Failure[]): Promise<void> {
  const add = (stored: unknown) => {
    const known = { ...recordOf(stored) };
    for (const each of ran)
      if (each.check.ok) known[each.app] = [...new Set([...passedIn(known, each.app), idOf(each)])];
    return known;
  };
  // Costs no more than a fault that isn't told when it can't be written.
  if (ran.some(({ check }) => check.ok)) await updateJsonFile(file(), add).catch(() => {});
}

/**
 * What an app's code was at a version, in a text that is the same for the same code; empty where there was none. What new folders
 * begin with, such as a readme, is none.
 */
async function codeAt(app: string, version: string): Promise<string> {
  const entries = (await gitDo(app, ['ls-tree', version])).split('\n');
  const isCode = (name: string) => !/^\.|\.md$/i.test(name) && isAppSource([name]);
  return entries.filter((entry) => entry && isCode(entry.slice(entry.indexOf('\t') + 1))).join('\n');
}

/** How checks fared, by the code that they were run on. */
const known = new Map<string, boolean>();
const keyOf = (failure: Failure, code: string) => JSON.stringify([failure.app, code, idOf(failure)]);

async function failingOf<T extends Failure>(
  folder: string,
  version: string,
  failures: readonly T[],
  isFailingIn: FailingIn<T>,
  signal: AbortSignal,
): Promise<T[]> {
  const [failure] = failures;
  if (!failure) return [];
  const code = await codeAt(failure.app, version);
  const open = failures.filter((failure) => !known.has(keyOf(failure, code)));
  const installed = open.some(({ check }) => check.kind !== 'static');
  if (open.length > 0)
    await withVersion(folder, version, { installed }, async (copy) => {
      for (const failure of open) {
        const isFailing = await isFailingIn(copy, failure);
        // What a stop broke off has found nothing.
        signal.throwIfAborted();
        known.set(keyOf(failure, code), isFailing);
      }
    });
  return failures.filter((failure) => known.get(keyOf(failure, code)));
}
