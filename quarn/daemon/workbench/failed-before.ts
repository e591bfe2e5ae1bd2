import type { VerifyCheck } from '@/common/apps/verify-result';
import { recordOf } from '@/common/daemon/json.pure';
import { withVersion } from '@/quarn/daemon/shipping/earlier-version';
import { filesNow, isTouched } from '@/quarn/daemon/shipping/turn-record';
import { brimletFile } from '@/system/home-paths';
import { readJsonFile, updateJsonFile } from '@/system/json-file';

import { type Beginning, codeAt, historyOf } from './app-origin';

interface Failure {
  /** The folder of the app that it is about. */
  app: string;
  check: VerifyCheck;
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

  const { files, last, origin } = await historyOf({ folder, version: begin, app });
  if (!origin || (origin.isOurs && !(last && (await isTouched(folder, last, files))))) return [];

  const failingAt = (version: string, among: readonly T[]) =>
    failingOf(folder, version, among, isFailingIn, signal);
  const older = await failingAt(files, failures);
  const leftSo = last ? await failingAt(last, older) : older;
  const passed = await readJsonFile(file());
  const mayBeFirst = leftSo.filter((each) => !origin.isOurs && !passedIn(passed, app).includes(idOf(each)));
  const neverHeld = await failingAt(origin.version, mayBeFirst);
  return older.filter((failure) => !leftSo.includes(failure) || neverHeld.includes(failure));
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
