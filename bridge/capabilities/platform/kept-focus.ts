import { setTimeout as sleep } from 'node:timers/promises';
import { windowSystem } from './desktop-automation';
import type { DesktopWindow } from './desktop-types';

const PATIENCE_MS = 3_000;

const windowInFront = async (): Promise<DesktopWindow | undefined> =>
  (await (await windowSystem()).list()).find(({ active }) => active);

/** What was in front before the first of the questions that wait now: of the others, these are in front. */
let before: { window: Promise<DesktopWindow | undefined>; questions: number } | undefined;

/**
 * Asks the owner about a call that types or clicks. The question takes the focus, wherever it is answered. The second value
 * gives it back to the window that the call was meant for, or fails.
 */
export async function keepFocus<T>(
  ask: () => Promise<T>,
): Promise<[answer: T, giveBack: () => Promise<void>]> {
  // Where windows can't be told, the call itself says why.
  before ??= { window: windowInFront().catch(() => undefined), questions: 0 };
  const mine = before;
  mine.questions += 1;
  try {
    const window = await mine.window;
    return [await ask(), () => giveBack(window)];
  } finally {
    mine.questions -= 1;
    if (mine.questions === 0 && before === mine) before = undefined;
  }
}

async function giveBack(window: DesktopWindow | undefined): Promise<void> {
  const isBack = async () => (await windowInFront())?.id === window?.id;
  if (await isBack()) return;
  if (window) await (await windowSystem()).change(window, { focus: true });
  for (const until = Date.now() + PATIENCE_MS; Date.now() < until; await sleep(50)) {
    if (await isBack()) return;
  }
  const name = window ? `"${window.title}"` : 'What was in front';
  throw new Error(
    `${name} didn't come back to the front after the owner's answer, so nothing was done. Bring it there, then try again.`,
  );
}
