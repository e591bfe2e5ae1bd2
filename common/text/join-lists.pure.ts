import { bestPairs, commonPlaces } from './common-places.pure';

/**
 * What two people made of the same list, in one. Entries that only one of them changed are as that one left them, and
 * what the other wrote before or after them stays there; of an entry that both rewrote, both versions stay, and
 * `clashes` says so. Entries are the same whose text is.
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
  const joined = own.flatMap(({ before, kept, changed }, at) => {
    const their = other[at]!;
    const known = new Set([...before, ...changed].map(textOf));
    const isNew = (entry: T) => !known.has(textOf(entry));
    const written = [their.before.filter(isNew), before];
    // What stands beside a rewritten entry may be the rest of it: a paragraph that was split stays together.
    const isRewritten = (place?: Place<T>) => Boolean(place?.changed.length);
    if (isRewritten(own[at - 1]) || (isRewritten(their) && !isRewritten(other[at - 1]))) written.reverse();
    return [
      ...written.flat(),
      ...(kept.length > 0 ? their.kept : []),
      ...their.changed.filter(isNew),
      ...changed,
    ];
  });
  const isLost = ({ kept }: Place<T>) => kept.length === 0;
  return { joined, clashes: was.some((_, at) => isLost(own[at]!) && isLost(other[at]!)) };
}

/** What has become of an entry of the base. One that was removed is neither kept nor changed. */
interface Place<T> {
  /** What was written before it. */
  before: readonly T[];
  kept: readonly T[];
  changed: readonly T[];
}

/** By the places of the base, and one more for its end. */
function changesTo<T>(base: readonly string[], now: readonly T[], textOf: (entry: T) => string): Place<T>[] {
  const texts = now.map(textOf);
  const places = Array.from(
    { length: base.length + 1 },
    (): Place<T> => ({ before: [], kept: [], changed: [] }),
  );
  let [from, gap] = [0, 0];
  for (const [was, is] of successors(base, texts)) {
    places[gap]!.before = now.slice(from, is);
    places[was]![base[was] === texts[is] ? 'kept' : 'changed'] = now.slice(is, is + 1);
    [from, gap] = [is + 1, was + 1];
  }
  return places;
}

/** Which entry has become which: those that stay, between them the most alike, and at last the ends of both lists. */
function successors(base: readonly string[], now: readonly string[]): [number, number][] {
  let [was, is] = [0, 0];
  return [...commonPlaces(base, now), [base.length, now.length] as [number, number]].flatMap((next) => {
    const [firstWas, firstIs] = [was, is];
    const changed = mostAlike(base.slice(was, next[0]), now.slice(is, next[1]));
    [was, is] = [next[0] + 1, next[1] + 1];
    return [...changed.map(([i, j]): [number, number] => [firstWas + i, firstIs + j]), next];
  });
}

/** Comparing the words of more pairs than this would take a while. */
const MOST_COMPARED = 50_000;

function mostAlike(a: readonly string[], b: readonly string[]): [number, number][] {
  if (a.length * b.length > MOST_COMPARED) return bestPairs(a.length, b.length, () => 1);
  const [wordsOfA, wordsOfB] = [a.map(wordsOf), b.map(wordsOf)];
  return bestPairs(a.length, b.length, (i, j) => {
    const [one, other] = [wordsOfA[i]!, wordsOfB[j]!];
    const shared = [...one].filter((word) => other.has(word)).length / Math.max(one.size, other.size);
    // Squared, since a few words are common to all. Where none is, the order decides.
    return 1 + Math.round(1_000 * shared ** 2);
  });
}

const wordsOf = (text: string) => new Set(text.split(/[^\p{L}\p{N}]+/u));
