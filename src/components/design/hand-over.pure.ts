/*
 * Matches pages with hand-over records and words how long ago a hand-over was. `handOversOf` needs
 * its files newest first, and a page without a match gets no entry in the map.
 */
import type { DesignPage } from '@/common/design/design-records';
import { toSlashes } from '@/common/files/path-text.pure';
import { readTime } from '@/common/text/relative-time.pure';

/** The last time that an agent handed a page over as finished. */
export interface HandOver {
  at: string;
  note: string;
}

export interface HandedFile extends HandOver {
  path: string | null;
}

/** `files` come newest first. */
export function handOversOf(
  pages: readonly DesignPage[],
  files: readonly HandedFile[],
): ReadonlyMap<string, HandOver> {
  const found = new Map<string, HandOver>();
  for (const page of pages) {
    const path = toSlashes(page.path);
    // `find` stops at the first match, so the order of `files` decides which record wins.
    const file = files.find((one) => one.path && (toSlashes(one.path) === path || one.path === page.file));
    if (file) found.set(page.id, file);
  }
  return found;
}

const MINUTE = 60_000;
const UNITS = [
  ['minute', MINUTE, 60 * MINUTE],
  ['hour', 60 * MINUTE, 24 * 60 * MINUTE],
  ['day', 24 * 60 * MINUTE, Number.POSITIVE_INFINITY],
] as const;

export function handedOverAgo(at: string, now: number): string {
  const time = readTime(at);
  if (Number.isNaN(time)) return 'Handed over by the team';
  const passed = now - time;
  // A time still ahead gives a negative difference and ends here too.
  if (passed < MINUTE) return 'Handed over just now';
  const [unit, length] = UNITS.find(([, , end]) => passed < end)!;
  // 90 minutes falls under hours: 1.5 rounds to "2 hours".
  const count = Math.max(1, Math.round(passed / length));
  return `Handed over ${count} ${unit}${count === 1 ? '' : 's'} ago`;
}
