import { commonPlaces } from './common-places.pure';

/**
 * What two people made of the same list, in one. Entries that only one of them changed are as that one left them; of an
 * entry that both rewrote, both versions stay, and `clashes` says so. Entries are the same whose text is.
 */
export function joinLists<T>(
  base: readonly T[],
  mine: readonly T[],
  theirs: readonly T[],
  textOf: (entry: T) => string,
): { joined: T[]; clashes: boolean } {
  const was = base.map(textOf);
  const own = changesTo(was, mine, textOf);
  const other = changesTo(was, theirs, textOf);
  const joined = Array.from({ length: base.length + 1 }, (_, at) => {
    const written = own.added[at] ?? [];
    const known = new Set(written.map(textOf));
    const further = (other.added[at] ?? []).filter((entry) => !known.has(textOf(entry)));
    const kept = other.kept.get(at);
    return [...further, ...written, ...(kept !== undefined && own.kept.has(at) ? [theirs[kept]!] : [])];
  }).flat();
  return { joined, clashes: was.some((_, at) => !own.kept.has(at) && !other.kept.has(at)) };
}

/** Where the entries of the base are now, and what was written before each; a changed entry is a new one. */
function changesTo<T>(base: readonly string[], now: readonly T[], textOf: (entry: T) => string) {
  const kept = commonPlaces(base, now.map(textOf));
  const added: T[][] = [];
  let [from, gap] = [0, 0];
  for (const [was, is] of [...kept, [base.length, now.length] as const]) {
    if (is > from) added[gap] = now.slice(from, is);
    from = is + 1;
    gap = was + 1;
  }
  return { kept: new Map(kept), added };
}
